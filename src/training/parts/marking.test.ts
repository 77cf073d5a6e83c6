/*
 * Checks the score without deductions, with some, and with a veto.
 */
import { expect, it } from 'vitest'
import { scoreAfterDeductions } from './marking'

const items = [
  { id: 'a', text: '', points: '20', veto: 0 },
  { id: 'b', text: '', points: 90, veto: '0' },
  { id: 'v', text: '', points: 5, veto: '1' },
]
// Missing a and b gives 100 - 20 - 90 = -10, raised to 0.
it.each([
  [[], 100],
  [['a'], 80],
  [['a', 'b'], 0],
  [['v'], 0],
])('an examinee who misses the items %j gets the score %i', (missed, score) =>
  expect(scoreAfterDeductions(items, missed)).toBe(score),
)
