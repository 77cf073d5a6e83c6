import { expect, test } from 'vitest'
import { removeBlanksFromCode, keepDecimal, keepDigits, cleanPhoneNumber } from './inputFilters'

test.each([
  [keepDecimal, '12.3.4a', '12.34'],
  [keepDecimal, '12。5', '12.5'],
  [keepDecimal, '１２．５', '12.5'],
  [keepDigits, '１２ 户', '12'],
  [cleanPhoneNumber, '+86 138-1234-5678', '13812345678'],
  [removeBlanksFromCode, ' 5101 0219 900x', '51010219900x'],
])('the input filter %o turns %j into %j', (keep, typed, kept) => expect(keep(typed)).toBe(kept))
