import { expect, test } from 'vitest'
import { drawMapOfArea, type MapLook } from '../map/draw'
import { readTileColourAt, PUBLIC_SERVICE_GRID } from './tiles'

const isBlue = ([red, , blue]: number[]) => blue! > red! + 40

test('a river is drawn at the same position on different zoom levels and by both tile services', async () => {
  const river: [number, number] = [103.5, 31.2]
  for (const z of [4, 6, 8, 10]) expect(isBlue(await readTileColourAt(river, z)), `level ${z}`).toBe(true)
  expect(isBlue(await readTileColourAt(river, 9, { grid: PUBLIC_SERVICE_GRID }))).toBe(true)
  expect(isBlue(await readTileColourAt([103.53, 31.2], 8))).toBe(false)
})

test.each(['map', 'imagery'] as MapLook[])(
  'neighbouring tiles of the layer "%s" fit together at their edge',
  (look) => {
    const span = 36 / 2 ** 8
    const edge = 512
    const strip = (west: number, column: number) =>
      drawMapOfArea({ west, south: 30.9375, span }, edge, look).getContext('2d').getImageData(column, 0, 1, edge).data
    const [left, right] = [strip(103.5, edge - 1), strip(103.5 + span, 0)]
    // Allow some differences: a line that crosses the edge at an angle is one or two pixels higher or lower on the next
    // tile.
    const breaks = Array.from(left, (value, n) => Math.abs(value - right[n]!) > 25).filter(Boolean)
    expect(breaks.length / left.length).toBeLessThan(0.03)
  },
)

test.each([
  ['Siberia', [100, 68], false],
  ['the Barents Sea', [40, 74], true],
  ['the east of the date line', [-172, 66.5], false],
  ['the south pole', [10, -85], false],
] as const)('the map shows %s in the right place', async (_, at, isSea) => {
  expect(isBlue(await readTileColourAt([...at], 1))).toBe(isSea)
})
