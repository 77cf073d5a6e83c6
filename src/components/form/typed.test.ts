import { expect, test } from 'vitest'
import { code, decimal, digits, noDate, noNumber, phone } from './typed'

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
  [decimal, '12.3.4a', '12.34'],
  [decimal, '12。5', '12.5'],
  [decimal, '１２．５', '12.5'],
  [digits, '１２ 户', '12'],
  [phone, '+86 138-1234-5678', '13812345678'],
  [code, ' 5101 0219 900x', '51010219900x'],
])('%o keeps of %j: %j', (keep, typed, kept) => expect(keep(typed)).toBe(kept))
