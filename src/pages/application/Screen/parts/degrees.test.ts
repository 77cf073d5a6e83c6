import { expect, test, vi } from 'vitest'
import { recordWithMapPosition, positionUpdateFromDegrees } from './declarationPosition'
import { D_to_DFM, DFM_to_D } from './degrees'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: { mapCenter: [103.6, 31] } }))

test.each([
  ['108.325', [108, 19, 30]],
  ['103°37′12″', [103, 37, 12]],
  // Seconds that round to 60 become a full minute.
  [30.9999999, [31, 0, 0]],
  ['103,62', undefined],
  [null, undefined],
])('the position %s is converted to degrees, minutes and seconds: %j', (given, parts) => {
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
])('%s degrees, %s minutes and %s seconds are converted to %s', (degree, minute, second, decimal) =>
  expect(DFM_to_D({ degree, minute, second }, 180)).toBe(decimal),
)

const MAP_CENTRE = { LONGITUDE: '103.600000', LATITUDE: '31.000000' }
const PICKED = { LONGITUDE: '103.512345', LATITUDE: '31.100001' }
const degreesIn = (name: string, [degree, minute, second]: number[]) => ({
  [`${name}.degree`]: degree,
  [`${name}.minute`]: minute,
  [`${name}.second`]: second,
})
const typedDegrees = (x: number[], y: number[]) => ({ ...degreesIn('orzLongitude', x), ...degreesIn('orzLatitude', y) })
const corrected = typedDegrees([103, 30, 0], [31, 15, 0])
test.each([
  ['move a point that still has its initial position', { ...MAP_CENTRE, ...corrected }, false, '103.500000'],
  ['move a point without a position', { LONGITUDE: '', LATITUDE: null, ...corrected }, false, '103.500000'],
  ['do not move a known point that has a position', { ...PICKED, ...corrected }, false, undefined],
  [
    'do not move a new point if the user has picked the same position on the map',
    { ...PICKED, ...typedDegrees([103, 30, 44], [31, 6, 0]) },
    true,
    undefined,
  ],
  [
    'move a new point if the user corrects them after picking the point on the map',
    { ...PICKED, ...corrected },
    true,
    '103.500000',
  ],
])('typed degrees %s', (_, record, isNew, LONGITUDE) =>
  expect(positionUpdateFromDegrees(record, isNew).LONGITUDE).toBe(LONGITUDE),
)

test.each([
  ['only after its initial position was changed', MAP_CENTRE, undefined],
  ['at the position that the user picked', PICKED, '103.512345'],
  ['at the position of its typed degrees', { ...MAP_CENTRE, ...corrected }, '103.500000'],
])('the map shows a new point %s', (_, record, LONGITUDE) =>
  expect(recordWithMapPosition(record, true)?.LONGITUDE).toBe(LONGITUDE),
)
