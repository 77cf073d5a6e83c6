/*
 * Checks the conversion between stored records and map shapes: a record that is read and written
 * again must give the same JSON text, and unreadable coordinates must give undefined.
 */
import { describe, expect, it } from 'vitest'
import { fromDrawFeature, toDrawFeature } from './drawFeature'
import type { DrawFeature } from './shapes'

const look = { FillColor: 'rgba(255,0,0,0.8)', LineColor: 'rgb(1, 2, 3)', LineWidth: 2 }

/** Reads a stored shape and writes it again. Returns text, so that the tests also compare the order of the keys. */
const readAndWrite = (record: DrawFeature) => JSON.stringify(toDrawFeature(fromDrawFeature(record)!))

describe('stored shapes', () => {
  // Each record lists its keys in the order in which `toDrawFeature` writes them. Undefined fields
  // are dropped, so the circles come back without `FeatureName`, while an empty name stays. The
  // tiny radius passes through `toFixed(12)` as 0.000000500000 and becomes 5e-7 again.
  it.each<[string, DrawFeature]>([
    [
      'polygon',
      {
        FeatureName: '',
        Coordinates: 'POLYGON((114.3 30.6,114.4 30.6,114.4 30.7,114.3 30.6))',
        GeoType: 'Polygon',
        lineType: 'dash',
        ...look,
      },
    ],
    ['circle', { Coordinates: '0.01,114.3,30.6', GeoType: 'Circle', lineType: 'solid', ...look }],
    ['a circle with a tiny radius', { Coordinates: '5e-7,114.3,30.6', GeoType: 'Circle', ...look }],
    [
      'a point with an icon',
      { FeatureName: '甲', Coordinates: 'POINT(114.3 30.6)', GeoType: 'Point', ...look, PointIcon: 'a.png' },
    ],
    [
      'a section line without a fill',
      {
        FeatureName: '',
        Coordinates: 'LINESTRING(1 2,3 4)',
        GeoType: 'LineStringA',
        lineType: 'dash',
        LineColor: '#ff00ff',
        LineWidth: 2,
        ArrowIcon: '',
      },
    ],
    [
      'arrow',
      {
        FeatureName: '',
        Coordinates: 'LINESTRING(1 2,3 4,5 2)',
        GeoType: 'Arrow',
        lineType: 'solid',
        LineColor: '#ffcc33',
        LineWidth: 2,
        ArrowIcon: '/Content/map/arrow.png',
      },
    ],
  ])('a stored shape does not change when it is read and written again: %s', (_, record) =>
    expect(readAndWrite(record)).toBe(JSON.stringify(record)),
  )

  // Broken text makes the WKT reader throw, which is caught; `POINT EMPTY` can be read, but its
  // extent is not finite.
  it.each(['', 'POLYGON((1 2', 'POINT EMPTY', undefined])(
    'if a stored shape has the invalid coordinates "%s", `fromDrawFeature` returns undefined',
    (Coordinates) => {
      expect(fromDrawFeature({ Coordinates, GeoType: 'Polygon' } as DrawFeature)).toBeUndefined()
    },
  )
  // Splitting '0.01,114' leaves y undefined, so the extent contains NaN and is rejected.
  it('if a stored circle has no latitude, `fromDrawFeature` returns undefined', () => {
    expect(fromDrawFeature({ Coordinates: '0.01,114', GeoType: 'Circle' })).toBeUndefined()
  })
})
