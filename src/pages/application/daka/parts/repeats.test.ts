import { expect, it } from 'vitest'
import { repeats } from './repeats'

const at = (LONGITUDE: string, LATITUDE: string) => ({ LOCATION: '银杏街道', LONGITUDE, LATITUDE })
const here = at('103.600000', '31.050000')

it.each([
  ['a second tap', here, '2024-05-01 00:05:00', true],
  // 150 m of it in a narrow valley is what a cheap receiver makes of one place.
  ['nearly the same place', at('103.601500', '31.050000'), '2024-05-01 00:05:00', true],
  ['the next village under the same address', at('103.603000', '31.050000'), '2024-05-01 00:05:00', false],
  ['a quarter of an hour later', here, '2024-05-01 00:16:00', false],
  ['the evening before', here, '2024-04-30 23:58:00', false],
  ['a place that nobody knows', at('', ''), '2024-05-01 00:05:00', false],
])('%s', (_, before, sent, same) => expect(repeats(here, before, sent, new Date('2024-05-01T00:05:30'))).toBe(same))
