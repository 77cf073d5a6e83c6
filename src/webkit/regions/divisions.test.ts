import { expect, test } from 'vitest'
import { inDistrict, levelOf } from './divisions'

test.each([
  ['000000', 0],
  ['510000', 1],
  ['511000', 2],
  ['510110', 3],
] as const)('the level of %s is %i', (code, level) => expect(levelOf(code)).toBe(level))

test.each([
  // The user belongs to a city: its counties match, other cities don't.
  ['510100', '5101', true],
  ['510181', '5101', true],
  ['510300', '5101', false],
  // The user belongs to a county: only this county and its city match.
  ['510100', '510181', true],
  ['510182', '510181', false],
  // The user belongs to a province: no city matches.
  ['510100', '51', false],
])("division %s is in the user's district %s: %s", (code, district, within) =>
  expect(inDistrict(code, district)).toBe(within),
)
