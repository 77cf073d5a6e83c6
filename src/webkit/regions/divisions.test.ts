import { expect, test } from 'vitest'
import { isInDistrict, levelOf } from './divisions'

test.each([
  ['000000', 0],
  ['510000', 1],
  ['511000', 2],
  ['510110', 3],
] as const)('the level of the administrative division %s is %i', (code, level) => expect(levelOf(code)).toBe(level))

test.each([
  // A user of a city: the counties of this city are in the user's district, other cities are not.
  ['510100', '5101', true],
  ['510181', '5101', true],
  ['510300', '5101', false],
  // A user of a county: only this county and its city are in the user's district.
  ['510100', '510181', true],
  ['510182', '510181', false],
  // A user of a province: no city is in the user's district.
  ['510100', '51', false],
])("division %s is in the user's district %s: %s", (code, district, within) =>
  expect(isInDistrict(code, district)).toBe(within),
)
