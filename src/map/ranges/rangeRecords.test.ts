import { describe, expect, it } from 'vitest'
import type { DrawFeature } from '../editor/shapes'
import { parseBoundary, planRecordWrites, findShapesAddedByColleagues, type ShownRecord } from './rangeRecords'

it.each([
  ['', []],
  ['[]', []],
  ['{"a":1}', undefined],
  ['[{"GeoT', undefined],
])('the stored range "%s" is read as a list of shapes, or as undefined if it is damaged', (text, list) =>
  expect(parseBoundary(text)).toEqual(list),
)

describe('what a save writes', () => {
  const shape = (GeoType: string): DrawFeature => ({ GeoType, Coordinates: 'x' })
  const [a, b, fresh, odd] = ['a', 'b', 'fresh', 'odd'].map(shape) as [
    DrawFeature,
    DrawFeature,
    DrawFeature,
    DrawFeature,
  ]
  const record = (key: string, drawn: DrawFeature[], kept: DrawFeature[] = []): ShownRecord => ({
    stored: { key, BOUNDARY: '' },
    drawn,
    kept,
  })
  const first = record('1', [a], [odd])
  const second = record('2', [b])
  const origins = new Map([
    [a, first],
    [b, second],
  ])
  const plan = (shapes: DrawFeature[], records = [first, second]) =>
    planRecordWrites(shapes, (one) => origins.get(one), records).map((write) => [
      write.record?.stored.key,
      ...(JSON.parse(write.BOUNDARY) as DrawFeature[]).map((one) => one.GeoType),
    ])

  it('a save adds new shapes to the first record of the range layer, and keeps unreadable entries of this record', () => {
    expect(plan([b, fresh, a])).toEqual([['1', 'fresh', 'a', 'odd']])
  })
  it('if the user deleted a shape, a save also removes the shape from the record that contained it', () => {
    expect(plan([a])).toEqual([['1', 'a', 'odd'], ['2']])
  })
  it('if a range layer has no record yet, a save creates a record, even if nothing is drawn', () => {
    expect(plan([], [])).toEqual([[undefined]])
  })
})

it('if the server has stored an unconfirmed save, its shapes do not count as shapes of a colleague', () => {
  const shape = (Coordinates: string): DrawFeature => ({ GeoType: 'Polygon', Coordinates })
  const [old, own, theirs] = [shape('1'), shape('2'), shape('3')]
  const records = [{ stored: { key: '1', BOUNDARY: JSON.stringify([old]) }, kept: [], drawn: [old] }]
  const storedNow = [{ key: '1', BOUNDARY: JSON.stringify([old, own, theirs]) }]
  expect(findShapesAddedByColleagues(records, storedNow, [JSON.stringify([old, own])])).toEqual([[theirs]])
})
