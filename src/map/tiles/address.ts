/* Which tile lies where, and under which address. No map library in here. */

/** The GIS tile server counts rows from the south and states the span of a level-0 tile; the public service counts from the north. */
export type TileGridKind = 'south-west' | 'north-west'
export interface GridSpec {
  kind: TileGridKind
  /** Edge of a tile in pixels. */
  tilesize: number
  /** Degrees spanned by a tile of level 0. */
  zerolevelsize: number
  levels: number
}
export interface TileNumber {
  z: number
  x: number
  /** Counted from the grid's own edge. */
  y: number
}

export const DEFAULT_LEVELS = 19
export const PUBLIC_GRID: GridSpec = {
  kind: 'north-west',
  tilesize: 256,
  zerolevelsize: 360,
  levels: DEFAULT_LEVELS,
}

/** Degrees a pixel, by level. */
export const resolutions = (grid: GridSpec): number[] =>
  Array.from({ length: grid.levels }, (_, z) => grid.zerolevelsize / 2 ** z / grid.tilesize)

export function tileAt(grid: GridSpec, z: number, [longitude, latitude]: [number, number]): TileNumber {
  const span = grid.zerolevelsize / 2 ** z
  const fromEdge = grid.kind === 'south-west' ? latitude + 90 : 90 - latitude
  return { z, x: Math.floor((longitude + 180) / span), y: Math.floor(fromEdge / span) }
}

/** "0007", "0999", "1234" */
export const padded = (n: number) => String(n).padStart(4, '0')

const joined = (url: string, query: string) => url + (url.indexOf('?') > 0 ? '&' : '?') + query

/** Address template of the GIS tile server's data package. */
export function tileServerUrl(url: string, dataserverkey: string): string {
  return numberedUrl(joined(url, `T=${dataserverkey}`))
}
/** The same for an address that names its package already. */
export const numberedUrl = (url: string) => joined(encodeURI(url), 'L={z}&X={x}&Y={y}')

export type PublicKind = 'vec_c' | 'cva_c' | 'img_c' | 'cia_c'
/** Address template of the public service. */
export const publicTileUrl = (url: string, kind: PublicKind | '', tk: string) =>
  joined(url, kind ? `T=${kind}&L={z}&X={x}&Y={y}&tk=${tk}` : 'L={z}&X={x}&Y={y}')

/** Path template of stored tiles: level folder, row folder, row_column. */
export const storedTilePath = (root: string, imageType: string) => `${root}/{z}/{y}/{y}_{x}.${imageType}`

export function fill(template: string, { z, x, y }: TileNumber, numbers: 'padded' | 'plain'): string {
  const text = numbers === 'padded' ? padded : String
  return template.replace('{z}', String(z)).replaceAll('{x}', text(x)).replaceAll('{y}', text(y))
}
