import { expect, test } from 'vitest'
import { code, decimal, digits, phone } from './typed'

test.each([
  [decimal, '12.3.4a', '12.34'],
  [decimal, '12。5', '12.5'],
  [decimal, '１２．５', '12.5'],
  [digits, '１２ 户', '12'],
  [phone, '+86 138-1234-5678', '13812345678'],
  [code, ' 5101 0219 900x', '51010219900x'],
])('%o filters %j to %j', (keep, typed, kept) => expect(keep(typed)).toBe(kept))
