/* Lists the tiles that cover a rectangle, in the order of their download. Uses no map library. */
import { padTileNumber } from './address'
import type { Bounds } from './layers'

export interface TilePosition {
  z: number
  row: number
  column: number
}

// Slightly less than 180 and 90: so a position on the line between two tiles belongs to the western or northern tile.
const EAST = 179.99999999
const NORTH = 89.99999999
const spanOf = (z: number) => 180 / 2 ** (z - 1)
export const getColFromLongitude = (longitude: number, z: number) =>
  Math.floor((Math.abs(-EAST - longitude) % 360) / spanOf(z))
export const getRowFromLatitude = (latitude: number, z: number) =>
  Math.floor((Math.abs(NORTH - latitude) % 180) / spanOf(z))

const rangeOf = ({ north, south, west, east }: Bounds, z: number) => ({
  rows: [getRowFromLatitude(north, z), getRowFromLatitude(south, z)] as const,
  columns: [getColFromLongitude(west, z), getColFromLongitude(east, z)] as const,
})

/** Yields the tiles level by level, in each level from north to south and from west to east. */
export function* tilesIn(bounds: Bounds, first: number, last: number): Generator<TilePosition> {
  for (let z = first; z <= last; z++) {
    const { rows, columns } = rangeOf(bounds, z)
    for (let row = rows[0]; row <= rows[1]; row++)
      for (let column = columns[0]; column <= columns[1]; column++) yield { z, row, column }
  }
}

export function countTiles(bounds: Bounds, first: number, last: number): number {
  let count = 0
  for (let z = first; z <= last; z++) {
    const { rows, columns } = rangeOf(bounds, z)
    count += (rows[1] - rows[0] + 1) * (columns[1] - columns[0] + 1)
  }
  return count
}

/** The highest level that the app offers by itself: it shows villages. */
const MAX_OFFERED_LEVEL = 15
/** Tiles are downloaded one after the other, so more of them would take too long. */
const MAX_OFFERED_TILES = 6000

/**
 * Returns the last level to offer for an area. `firstLevel` stays as it is, so the result is never lower, even if this
 * level alone has too many tiles.
 */
export function findLastLevelToOffer(bounds: Bounds, firstLevel: number): number {
  let level = firstLevel
  // Each position has two tiles: the base tile and the tile with its labels.
  while (level < MAX_OFFERED_LEVEL && 2 * countTiles(bounds, firstLevel, level + 1) <= MAX_OFFERED_TILES) level++
  return level
}

/** Returns the folder for a row of tiles. `toStoredTileFileName` returns the name of the tile's file in this folder. */
export const toStoredRowFolder = ({ z, row }: TilePosition) => `${z}/${padTileNumber(row)}`
export const toStoredTileFileName = ({ row, column }: TilePosition) =>
  `${padTileNumber(row)}_${padTileNumber(column)}.png`

export type StoredLayerName = 'vec' | 'cva'
/** Layers of the public service: plain map (`vec`) or imagery (`img`), each with its labels (`cva`, `cia`). */
export type PublicLayerName = StoredLayerName | 'img' | 'cia'

export function createTileDownloadUrl(
  server: string,
  kind: PublicLayerName,
  { z, row, column }: TilePosition,
  key: string,
): string {
  const query = `?service=WMTS&request=GetTile&version=1.0.0&LAYER=${kind}&tileMatrixSet=c&style=default&format=tiles&TileMatrix=${z}&TileRow=${row}&TileCol=${column}`
  return `${encodeURI(`${server}/${kind}_c/wmts${query}`)}&tk=${key}`
}
