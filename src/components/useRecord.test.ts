/*
 * Gives `recordFromHazardReply` the same `Result` with each status, so `Success` alone decides: a
 * refusal yields no record even if the response carries one.
 */
import { expect, test } from 'vitest'
import type { HazardResult } from '@/common/types'
import { NoRecordResult, recordFromHazardReply } from './useRecord'

test.each([
  [{}, true],
  [{ Success: null }, true],
  [{ Success: true }, true],
  [{ Success: false }, false],
])('a hazard-side response with %j contains a record: %s', (status, hasRecord) => {
  const found = recordFromHazardReply({ ...status, Result: { GUID: 'a' } } as HazardResult<{ GUID: string }>)
  expect(found instanceof NoRecordResult).toBe(!hasRecord)
})
