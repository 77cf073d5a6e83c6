/*
 * Tests the helpers of the map page without a map: the filter of a layer becomes a server query,
 * records become markers, WKT text and stored tracks become points, and two touch points become a
 * direction. The helpers return plain values, so the tests compare results directly.
 */
import { expect, it, vi } from 'vitest'
import type { LayerType } from '@/common/script/mapview'
import type { Marker } from '@/hazard/map/nativeMapTypes'
import { dragDirection } from './drag'
import { layers, createEmptyFilter, toServerQuery, findSortColumn } from './layers'
import { highlightMarker, createMarkers, outlinesFromWkt, parseTrackPoints } from './markers'

// Imports are evaluated before this line, so the stub serves only code that reads storage during
// the tests.
vi.stubGlobal('localStorage', { getItem: () => null })

const area = { PROVINCE: '510000', CITY: '', COUNTY: '' }
it.each<[LayerType, string, object]>([
  [1, 'SURVEYTIME', { txt_Key: '沟', DISASTERTYPE: '滑坡', DISASTERLEVEL: 'A', DANGERLEVEL: 'B', ...area }],
  [2, 'OCCURTIME', { keyword: '沟', DISASTRETYPE: '滑坡', ALARMLEVEL: 4, ...area }],
  [3, 'CREATETIME', { STATIONMH: '沟', LEVEL: '14', ...area }],
  [4, 'MODIFYTIME', { MONITORPOINTNAME: '沟', ...area }],
])('layer %i of the map page sends the region and only its own fields of the filter', (kind, column, query) => {
  // Every menu field has a value, so a field that a layer should not send would appear as an extra
  // key and fail `toEqual`.
  const chosen = { name: '沟', type: '滑坡', alarm: '4', disaster: 'A', danger: 'B', station: '14', sort: 'OCCURTIME' }
  const filter = { ...createEmptyFilter(), ...chosen, province: '510000' }
  expect(toServerQuery(layers[kind], filter)).toEqual(query)
  expect([findSortColumn(layers[kind], filter), findSortColumn(layers[kind], createEmptyFilter())]).toEqual([
    column,
    '',
  ])
})

it('the map has a marker for each record that has a position', () => {
  // A latitude of 0 counts as no position, even with a valid longitude. The id '2' shows that
  // `describe` gets the index of the record, not of the marker.
  const rows = [
    { LONGITUDE: '', LATITUDE: '' },
    { LONGITUDE: 103, LATITUDE: 0 },
    { LONGITUDE: '103.5', LATITUDE: '31', NAME: 'a' },
  ]
  const describeRow = (row: object, index: number) => ({ id: `${index}`, name: 'a', icon: 'x_2.png', corner: 40 })
  expect(createMarkers(rows, describeRow)).toMatchObject([{ id: '2', longitude: 103.5, latitude: 31, title: 'a' }])
})

it('the map highlights only the chosen marker', () => {
  // One normal icon, one already highlighted, and one without `_1.` or `_2.` in its name, which
  // has to stay the same object.
  const icons = ['landslide16_2.png', 'slope16_1.png', 'fw_zh1.png']
  const markers = icons.map((iconPath, n) => ({ id: n ? `${n}` : '0', iconPath })) as Marker[]
  const chosen = highlightMarker(markers, '0')
  expect(chosen.map((m) => m.iconPath)).toEqual(['landslide16_1.png', 'slope16_2.png', 'fw_zh1.png'])
  expect(chosen[2]).toBe(markers[2])
  expect(highlightMarker(chosen, '').map((m) => m.iconPath)).toEqual([
    'landslide16_2.png',
    'slope16_2.png',
    'fw_zh1.png',
  ])
})

it('the map draws a closed line for each ring of an area', () => {
  const ring = '1 2,3 4,5 6'
  const points = (wkt: string) =>
    outlinesFromWkt(wkt).map((l) => l.points.map((p) => `${p.longitude}/${p.latitude}`).join(' '))
  expect(points(`POLYGON((${ring}))`)).toEqual(['1/2 3/4 5/6 1/2'])
  expect(points(`MULTIPOLYGON (((${ring})), ((7 8, 9 10)))`)).toEqual(['1/2 3/4 5/6 1/2', '7/8 9/10 7/8'])
  expect(points('nothing')).toEqual([])
})

it('a stored track that is invalid has no points', () => {
  const point = { latitude: 31, longitude: 103 }
  expect(parseTrackPoints(JSON.stringify([point, { latitude: 0, longitude: 0 }]))).toEqual([point])
  // 'null' and '{}' parse without error but have no `filter`, and '[null]' fails on destructuring.
  // All of these end in the same `catch`.
  for (const none of [undefined, '', 'null', '{}', '[null]', '[']) expect(parseTrackPoints(none), none).toEqual([])
})

// Screen y grows downwards, so -9 is up. Exact diagonals test the limits: -45° still counts as up,
// while 45° is right and 135° is left. A move of 1 pixel each way is under the limit of 2 and
// stays a tap.
it.each([
  [1, 1, undefined],
  [0, -9, 'up'],
  [9, -9, 'up'],
  [0, 9, 'down'],
  [9, 9, 'right'],
  [-9, 9, 'left'],
  [-9, -8, 'left'],
])('a drag by %i pixels to the right and %i pixels down has the direction %s', (x, y, direction) =>
  expect(dragDirection({ x: 100, y: 100 }, { x: 100 + x, y: 100 + y })).toBe(direction),
)
