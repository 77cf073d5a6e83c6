import { expect, test } from 'vitest'
import { isInRange } from './layers'

test.each([
  ['', '', 5, true],
  ['5', '', 5, true],
  ['5', '', '4', false],
  ['', '5', 5, true],
  ['', '5', '6', false],
  ['0', '0', 1, false],
  ['5', '9', null, true],
  ['5', '9', '', true],
])('from "%s" to "%s", %s people: %s', (from, to, THREATENPEOPLE, wanted) => {
  expect(isInRange({ THREATENPEOPLE }, from, to)).toBe(wanted)
})
