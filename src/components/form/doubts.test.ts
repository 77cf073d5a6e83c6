import { expect, test } from 'vitest'
import { noDate, noDegrees, noNumber } from './doubts'

test.each([
  ['2024-3-5', false],
  ['2024/03/05 08:09:10', false],
  ['', false],
  ['昨天', true],
  ['12', true],
  ['2024-02-30', true],
])('%j is doubted as a date: %s', (text, doubted) => expect(!!noDate(text)).toBe(doubted))

test.each([
  ['12.5', false],
  [' ', false],
  ['30-40', true],
  ['12,5', true],
])('%j is doubted as a number: %s', (text, doubted) => expect(!!noNumber('')(text)).toBe(doubted))

test.each([
  ['31.06', 90, false],
  ['北纬31°3′36″', 90, false],
  ['３１．０６', 90, false],
  ['', 90, false],
  ['103.675571', 90, true],
  ['103.675571', 180, false],
  ['31.06, 103.675571', 180, true],
  // Where the maps take it for none.
  ['0', 180, true],
] as const)('%j is doubted as degrees up to %d: %s', (text, most, doubted) =>
  expect(!!noDegrees(most)(text)).toBe(doubted),
)
