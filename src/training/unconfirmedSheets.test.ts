/*
 * Checks how a marking sheet saved on the server is compared with the marks on the phone: first
 * whether an own attempt produced it, then which message the user gets if the marks differ.
 */
import { expect, test } from 'vitest'
import type { MarkingSheet } from '@/common/training/assumedTraining'
import { differentMarksMessage, isSavedByOwnAttempt } from './unconfirmedSheets'

const items = [
  { id: 'tool', text: '', points: 15, veto: 0 },
  { id: 'order', text: '', points: 10, veto: 0 },
]
const sheet = { items, score: 75, missed: ['tool', 'order'], seconds: 90 } as unknown as MarkingSheet

test.each([
  ['the same marks', { missed: ['tool', 'order'], seconds: 90 }, true],
  ['the same marks, ticked in another order', { missed: ['order', 'tool'], seconds: 90 }, true],
  ['other marks', { missed: ['tool'], seconds: 90 }, false],
  ['the marks of a colleague who took longer', { missed: ['tool', 'order'], seconds: 91 }, false],
])('a saved sheet with %s: is it from an own attempt? %o -> %s', (_, attempt, isOwn) => {
  // The first attempt never matches the sheet, so `true` shows that a match with a later attempt
  // is enough.
  const attempts = [{ missed: [], seconds: 60 }, attempt]
  expect(isSavedByOwnAttempt(attempts, sheet)).toBe(isOwn)
  // Some servers return numbers as text.
  expect(isSavedByOwnAttempt(attempts, { ...sheet, seconds: '90' as unknown as number })).toBe(isOwn)
})

test('the message about different marks contains both scores', () => {
  expect(differentMarksMessage('已提交', '何静', ['order', 'tool'], sheet)).toBe('')
  // Only `tool` is missed on the phone: 100 - 15 = 85, against 75 on the server.
  expect(differentMarksMessage('已提交', '何静', ['tool'], sheet)).toMatch(/得分75分.*85分无效/)
})
