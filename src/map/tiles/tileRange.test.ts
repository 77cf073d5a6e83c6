import { expect, it } from 'vitest'
import { WORLD } from './layers'
import {
  countTiles,
  findLastLevelToOffer,
  getColFromLongitude,
  getRowFromLatitude,
  toStoredTileFileName,
  toStoredRowFolder,
  createTileDownloadUrl,
  tilesIn,
} from './tileRange'

it('`countTiles` returns the number of tiles that `tilesIn` lists', () => {
  expect([...tilesIn(WORLD, 1, 1)].map((t) => `${toStoredRowFolder(t)}/${toStoredTileFileName(t)}`)).toEqual([
    '1/0000/0000_0000.png',
    '1/0000/0000_0001.png',
  ])
  expect([1, 2, 3, 4].map((z) => countTiles(WORLD, z, z))).toEqual([2, 8, 32, 128])
  expect([...tilesIn(WORLD, 1, 4)]).toHaveLength(countTiles(WORLD, 1, 4))
})

it.each([
  { area: 'a valley', bounds: [31.02, 30.98, 103.6, 103.64], firstLevel: 1, lastLevel: 15 },
  { area: 'a city', bounds: [31.44, 30.09, 102.99, 104.9], firstLevel: 1, lastLevel: 13 },
  { area: 'a large province', bounds: [34.32, 26.05, 97.35, 108.55], firstLevel: 1, lastLevel: 10 },
  { area: 'a large province in detail', bounds: [34.32, 26.05, 97.35, 108.55], firstLevel: 14, lastLevel: 14 },
] as const)('$area from level $firstLevel gets levels up to $lastLevel', ({ bounds, firstLevel, lastLevel }) => {
  const [north, south, west, east] = bounds
  expect(findLastLevelToOffer({ north, south, west, east }, firstLevel)).toBe(lastLevel)
})

it('a position on the line between two tiles belongs to the western or northern tile', () => {
  expect([getColFromLongitude(0, 2), getColFromLongitude(180, 3), getColFromLongitude(-180, 3)]).toEqual([1, 7, 0])
  expect([getRowFromLatitude(-90, 3), getRowFromLatitude(90, 3)]).toEqual([3, 0])
})

it('tile numbers are padded to four digits in file names, but not in requests', () => {
  expect(toStoredTileFileName({ z: 12, row: 1000, column: 999 })).toBe('1000_0999.png')
  expect(createTileDownloadUrl('https://t', 'cva', { z: 3, row: 1, column: 6 }, 'key')).toBe(
    'https://t/cva_c/wmts?service=WMTS&request=GetTile&version=1.0.0&LAYER=cva&tileMatrixSet=c&style=default&format=tiles&TileMatrix=3&TileRow=1&TileCol=6&tk=key',
  )
})
