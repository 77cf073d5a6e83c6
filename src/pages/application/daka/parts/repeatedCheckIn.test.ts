import { expect, it } from 'vitest'
import { isRepeatedCheckIn } from './repeatedCheckIn'

const placeAt = (LONGITUDE: string, LATITUDE: string) => ({ LOCATION: '银杏街道', LONGITUDE, LATITUDE })
const firstPlace = placeAt('103.600000', '31.050000')

it.each([
  ['a second tap at the same place is not a new check-in', firstPlace, '2024-05-01 00:05:00', true],
  // In a narrow valley, a cheap receiver reports positions 150 m apart for the same place.
  [
    'a second tap at nearly the same place is not a new check-in',
    placeAt('103.601500', '31.050000'),
    '2024-05-01 00:05:00',
    true,
  ],
  [
    'a tap in the next village with the same address is a new check-in',
    placeAt('103.603000', '31.050000'),
    '2024-05-01 00:05:00',
    false,
  ],
  ['a tap more than ten minutes later is a new check-in', firstPlace, '2024-05-01 00:16:00', false],
  ['a tap after midnight is a new check-in', firstPlace, '2024-04-30 23:58:00', false],
  ['a tap after a check-in without a position is a new check-in', placeAt('', ''), '2024-05-01 00:05:00', false],
])('%s', (_, before, sent, same) =>
  expect(isRepeatedCheckIn(firstPlace, before, sent, new Date('2024-05-01T00:05:30'))).toBe(same),
)
