/*
 * Compares one conversion with a fixed result, to within 0.0000005 degrees or about 5 centimetres.
 */
import { expect, test } from 'vitest'
import { toGcj02 } from './datum'

test('a satellite position in Beijing is converted to the known GCJ-02 position', () => {
  const [longitude, latitude] = toGcj02(116.404, 39.915)
  expect(longitude).toBeCloseTo(116.41024449916938, 6)
  expect(latitude).toBeCloseTo(39.91640428150164, 6)
})
