import { expect, test } from 'vitest'
import { noDate, noNumber } from './typed'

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
