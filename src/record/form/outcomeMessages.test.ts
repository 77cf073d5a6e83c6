import { expect, test } from 'vitest'
import { failureTextAfterLeaving } from './outcomeMessages'
import { outdatedOutcome, refusedOutcome, stoppedOutcome, notSentOutcome } from './store'

test.each([
  ['a colleague has saved first', outdatedOutcome('唐敏已经填写了这条任务。'), '保存失败！唐敏已经填写了这条任务。'],
  ['the save was stopped without a message', stoppedOutcome(''), '保存失败！'],
  ['the server refused the record', refusedOutcome('项目已关闭'), '保存失败！项目已关闭。'],
  ['the server did not respond', notSentOutcome, '保存失败！'],
] as const)('if %s, a user who has left the page reads why the record was not saved', (_, outcome, told) => {
  expect(failureTextAfterLeaving('甲坡', outcome as Parameters<typeof failureTextAfterLeaving>[1])).toContain(
    `“甲坡”${told}`,
  )
})
