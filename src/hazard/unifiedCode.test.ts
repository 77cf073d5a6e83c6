import { expect, it } from 'vitest'
import { isCompleteCode, findNextFreeSerial, padSerial } from './unifiedCode'

it.each([
  [[], '0001'],
  [['510181010041', '510181010007'], '0042'],
  // A serial with letters is ignored.
  [['51018101000A', '510181010002'], '0003'],
  // An old code with the year 2016 is ignored.
  [['510181012016043', '510181010055'], '0056'],
  // If the highest possible serial is taken, the lowest free serial is used.
  [['510181010001', '510181019999'], '0002'],
  [Array.from({ length: 9999 }, (_, n) => `51018101${padSerial(n + 1)}`), undefined],
])('the code of a new point gets the next free serial', (codes, next) =>
  expect(findNextFreeSerial(codes as string[])).toBe(next),
)

it('a unified code is complete if it has a county, a kind and a serial of four characters', () => {
  expect(padSerial(' 7')).toBe('0007')
  expect(padSerial('A12')).toBe('0A12')
  expect(isCompleteCode('510181010007', '510181')).toBe(true)
  expect(isCompleteCode('51018101007', '510181')).toBe(false)
  expect(isCompleteCode('010007', '')).toBe(false)
})
