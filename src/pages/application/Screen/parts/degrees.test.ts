import { expect, test } from 'vitest'
import { D_to_DFM, DFM_to_D } from './degrees'

test.each([
  ['108.325', [108, 19, 30]],
  ['103°37′12″', [103, 37, 12]],
  // Seconds that come to 60 are a minute.
  [30.9999999, [31, 0, 0]],
  ['103,62', undefined],
  [null, undefined],
])('a declaration takes %s apart as %j', (given, parts) => {
  const found = D_to_DFM(given, 180)
  expect(found && Object.values(found)).toEqual(parts)
})

test.each([
  ['103', '37', '12', '103.620000'],
  ['１０３', '37.2′', 0, '103.620000'],
  ['103.62', '0', '0', '103.620000'],
  ['103', '37', '', undefined],
  ['103', '75', '0', undefined],
])('%s, %s and %s are typed for %s', (degree, minute, second, decimal) =>
  expect(DFM_to_D({ degree, minute, second }, 180)).toBe(decimal),
)
