/* Computes which tile covers a position, and the URL of a tile. This module must not import the map library. */

/** The GIS tile server counts rows from the south, the public service from the north. */
export type TileGridOrigin = 'south-west' | 'north-west'
export interface GridSpec {
  origin: TileGridOrigin
  /** Edge of a tile in pixels. */
  tilesize: number
  /** Degrees that a tile of level 0 spans. */
  zerolevelsize: number
  levels: number
}
export interface TileNumber {
  z: number
  x: number
  /** Row of the tile. The `origin` of the grid says whether rows are counted from the south or from the north. */
  y: number
}

export const DEFAULT_LEVEL_COUNT = 19
export const PUBLIC_GRID: GridSpec = {
  origin: 'north-west',
  tilesize: 256,
  zerolevelsize: 360,
  levels: DEFAULT_LEVEL_COUNT,
}

/** Returns the degrees per pixel of each zoom level. */
export const resolutionsOf = (grid: GridSpec): number[] =>
  Array.from({ length: grid.levels }, (_, z) => grid.zerolevelsize / 2 ** z / grid.tilesize)

export function tileAt(grid: GridSpec, z: number, [longitude, latitude]: [number, number]): TileNumber {
  const span = grid.zerolevelsize / 2 ** z
  const degreesFromEdge = grid.origin === 'south-west' ? latitude + 90 : 90 - latitude
  return { z, x: Math.floor((longitude + 180) / span), y: Math.floor(degreesFromEdge / span) }
}

/** Returns a number with at least four digits: "0007", "0999", "1234". */
export const padTileNumber = (n: number) => String(n).padStart(4, '0')

const withQuery = (url: string, query: string) => url + (url.indexOf('?') > 0 ? '&' : '?') + query

/** Returns the URL template for the tiles of a data package on the GIS tile server. */
export function tileServerUrl(url: string, dataserverkey: string): string {
  return addTilePlaceholders(withQuery(url, `T=${dataserverkey}`))
}
/** Returns the URL template for a `url` that already contains the name of its data package. */
export const addTilePlaceholders = (url: string) => withQuery(encodeURI(url), 'L={z}&X={x}&Y={y}')

export type PublicLayerKey = 'vec_c' | 'cva_c' | 'img_c' | 'cia_c'
/** Returns the URL template for tiles of the public service. */
export const publicTileUrl = (url: string, kind: PublicLayerKey | '', tk: string) =>
  withQuery(url, kind ? `T=${kind}&L={z}&X={x}&Y={y}&tk=${tk}` : 'L={z}&X={x}&Y={y}')

/**
 * Returns the path template of stored tiles: a folder for the level, in it a folder for the row, and files named
 * "row_column".
 */
export const storedTilePathTemplate = (root: string, imageType: string) => `${root}/{z}/{y}/{y}_{x}.${imageType}`

export function fillTileTemplate(template: string, { z, x, y }: TileNumber, numbers: 'padded' | 'plain'): string {
  const text = numbers === 'padded' ? padTileNumber : String
  return template.replace('{z}', String(z)).replaceAll('{x}', text(x)).replaceAll('{y}', text(y))
}
