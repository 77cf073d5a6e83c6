import { expect, test } from 'vitest'
import { approvalLevelName } from './review'

test.each([
  [0, '核查人'],
  [1, '省级审批人'],
  [3, '县级审批人'],
  [4, ''],
  ['1', ''],
  [undefined, ''],
])('approval level %j is called "%s"', (SHJB, name) => expect(approvalLevelName(SHJB)).toBe(name))
