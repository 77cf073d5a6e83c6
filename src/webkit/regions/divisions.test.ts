import { expect, test } from 'vitest'
import { inDistrict, levelOf } from './divisions'

test.each([
  ['000000', 0],
  ['510000', 1],
  ['511000', 2],
  ['510110', 3],
] as const)('%s lies %i levels down', (code, level) => expect(levelOf(code)).toBe(level))

test.each([
  // A person of a city: its counties, and no other city.
  ['510100', '5101', true],
  ['510181', '5101', true],
  ['510300', '5101', false],
  // Of a county: its city and itself.
  ['510100', '510181', true],
  ['510182', '510181', false],
  // Of a province: no city is told apart.
  ['510100', '51', false],
])('%s in district %s: %s', (code, district, within) => expect(inDistrict(code, district)).toBe(within))
