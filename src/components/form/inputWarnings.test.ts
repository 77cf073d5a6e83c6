import { expect, test } from 'vitest'
import { warnUnlessDate, createDegreesWarning, createNumberWarning } from './inputWarnings'

test.each([
  ['2024-3-5', false],
  ['2024/03/05 08:09:10', false],
  ['', false],
  ['昨天', true],
  ['12', true],
  ['2024-02-30', true],
])('a date field with the text %j shows a warning: %s', (text, doubted) => expect(!!warnUnlessDate(text)).toBe(doubted))

test.each([
  ['12.5', false],
  [' ', false],
  ['30-40', true],
  ['12,5', true],
])('a number field with the text %j shows a warning: %s', (text, doubted) =>
  expect(!!createNumberWarning('')(text)).toBe(doubted),
)

test.each([
  ['31.06', 90, false],
  ['北纬31°3′36″', 90, false],
  ['３１．０６', 90, false],
  ['', 90, false],
  ['103.675571', 90, true],
  ['103.675571', 180, false],
  ['31.06, 103.675571', 180, true],
  // Maps read 0 as "no coordinate".
  ['0', 180, true],
] as const)(
  'a coordinate field with the text %j and a limit of %d degrees shows a warning: %s',
  (text, most, doubted) => expect(!!createDegreesWarning(most)(text)).toBe(doubted),
)
