import { expect, test, vi } from 'vitest'
import { placeToShow, placeTyped } from './declarationStore'
import { D_to_DFM, DFM_to_D } from './degrees'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: { mapCenter: [103.6, 31] } }))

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
  ['103.62', '', '', '103.620000'],
  ['', '37', '12', undefined],
  ['103', '75', '0', undefined],
])('%s, %s and %s are typed for %s', (degree, minute, second, decimal) =>
  expect(DFM_to_D({ degree, minute, second }, 180)).toBe(decimal),
)

const BEGIN = { LONGITUDE: '103.600000', LATITUDE: '31.000000' }
const PICKED = { LONGITUDE: '103.512345', LATITUDE: '31.100001' }
const box = (name: string, [degree, minute, second]: number[]) => ({
  [`${name}.degree`]: degree,
  [`${name}.minute`]: minute,
  [`${name}.second`]: second,
})
const boxes = (x: number[], y: number[]) => ({ ...box('orzLongitude', x), ...box('orzLatitude', y) })
const corrected = boxes([103, 30, 0], [31, 15, 0])
test.each([
  ['a point where the map begins', { ...BEGIN, ...corrected }, false, '103.500000'],
  ['one without a place', { LONGITUDE: '', LATITUDE: null, ...corrected }, false, '103.500000'],
  ['one that is known and has a place', { ...PICKED, ...corrected }, false, undefined],
  ['a new one that was picked on the map', { ...PICKED, ...boxes([103, 30, 44], [31, 6, 0]) }, true, undefined],
  ['a new one that was corrected since', { ...PICKED, ...corrected }, true, '103.500000'],
])('typed degrees and the place of %s', (_, record, isNew, LONGITUDE) =>
  expect(placeTyped(record, isNew).LONGITUDE).toBe(LONGITUDE),
)

test.each([
  ['nobody has placed', BEGIN, undefined],
  ['was picked', PICKED, '103.512345'],
  ['has its degrees typed', { ...BEGIN, ...corrected }, '103.500000'],
])('the map shows a new point that %s at %s', (_, record, LONGITUDE) =>
  expect(placeToShow(record, true)?.LONGITUDE).toBe(LONGITUDE),
)
