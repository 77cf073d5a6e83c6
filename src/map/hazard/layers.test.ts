import { expect, test } from 'vitest'
import { INITIAL_FILTERS, isPeopleCountInRange, mapLayers } from './layers'

test.each([
  ['', '', 5, true],
  ['5', '', 5, true],
  ['5', '', '4', false],
  ['', '5', 5, true],
  ['', '5', '6', false],
  ['0', '0', 1, false],
  ['5', '9', null, true],
  ['5', '9', '', true],
])(
  'the filter for threatened people from "%s" to "%s" includes a point that threatens %s people: %s',
  (from, to, THREATENPEOPLE, wanted) => {
    expect(isPeopleCountInRange({ THREATENPEOPLE }, from, to)).toBe(wanted)
  },
)

test.each([
  [{}, 'bac'],
  [{ SORD: 'XZQH' }, 'cab'],
  [{ town: '1' }, 'ba'],
])('the filter %j shows the points of the visible area in the order %s', (filter, wanted) => {
  const rows = [
    { id: 'a', COUNTY: '510181', TOWN: '1', SURVEYTIME: '2024-02-01' },
    { id: 'b', COUNTY: '510181', SURVEYTIME: '2024-03-01' },
    { id: 'c', COUNTY: '510182', TOWN: '2', SURVEYTIME: '2024-01-01' },
  ]
  const sifted = mapLayers[1].filterAndSort!(rows, { ...INITIAL_FILTERS, ...filter })
  expect(sifted.map(({ id }) => id).join('')).toBe(wanted)
})
