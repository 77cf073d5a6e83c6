/* Map tiles of both tile services. All tiles show parts of the same sample world. Tiles of the map and of the imagery
   also show their numbers, so that a tile in a wrong place can be recognised. */
import { settings } from '../settings'
import type { MapLook } from '../map/draw'
import type { Answer, Family } from '../types'

interface Tile {
  z: number
  x: number
  y: number
}
/** How a tile service divides the world into tiles. */
interface Grid {
  /** Width of a tile of level 0 in degrees. */
  zerolevelsize: number
  /** Width of a tile in pixels. */
  tilesize: number
  /** Whether the rows of tiles are counted from the south, not from the north. */
  upwards: boolean
}
const SERVER: Grid = { zerolevelsize: 36, tilesize: 512, upwards: true }
export const PUBLIC_SERVICE_GRID: Grid = { zerolevelsize: 360, tilesize: 256, upwards: false }

/** Draws a tile. The drawing code is loaded only when the first tile is requested, because many tests need no tiles. */
async function draw({ z, x, y }: Tile, { zerolevelsize, tilesize, upwards }: Grid, look: MapLook) {
  const { drawMapOfArea } = await import('../map/draw')
  const span = zerolevelsize / 2 ** z
  const area = { west: x * span - 180, south: upwards ? y * span - 90 : 90 - (y + 1) * span, span }
  return drawMapOfArea(area, tilesize, look, look === 'labels' ? '' : `L${z} X${x} Y${y}`)
}

/** Colour of a position on the tile that shows it at level `z`. */
export async function readTileColourAt(
  [longitude, latitude]: [longitude: number, latitude: number],
  z: number,
  { grid = SERVER, look = 'map' }: { grid?: Grid; look?: MapLook } = {},
): Promise<number[]> {
  const span = grid.zerolevelsize / 2 ** z
  const [x, y] = [(longitude + 180) / span, (grid.upwards ? latitude + 90 : 90 - latitude) / span]
  const canvas = await draw({ z, x: Math.floor(x), y: Math.floor(y) }, grid, look)
  const [left, down] = [(x % 1) * grid.tilesize, (y % 1) * grid.tilesize]
  const { data } = canvas.getContext('2d').getImageData(left, grid.upwards ? grid.tilesize - down : down, 1, 1)
  return [...data]
}

/** Cache of drawn tiles, because pages often request the same tiles. */
const drawn = new Map<string, Promise<Answer>>()
function picture(tile: Tile, grid: Grid, look: MapLook): Promise<Answer> {
  const key = [grid.tilesize, look, tile.z, tile.x, tile.y].join()
  let answer = drawn.get(key)
  if (!answer) {
    answer = draw(tile, grid, look).then(async (canvas) => {
      const type = look === 'labels' ? 'image/png' : 'image/jpeg'
      const raw = await (look === 'labels' ? canvas.encode('png') : canvas.encode('jpeg', 90))
      return { headers: { 'content-type': type, 'cache-control': 'max-age=86400' }, raw }
    })
    if (drawn.size >= 500) drawn.delete(drawn.keys().next().value!)
    drawn.set(key, answer)
  }
  return answer
}

const missing: Answer = { status: 404, raw: '' }
const number = (text: string) => (/^\d+$/.test(text) ? Number(text) : NaN)

const tiles: Family = (server) => {
  const numbers = (query: (key: string) => string): Tile => ({
    z: number(query('L')),
    x: number(query('X')),
    y: number(query('Y')),
  })
  const exists = ({ z, x, y }: Tile, span: number) => x < 360 / (span / 2 ** z) && y < 180 / (span / 2 ** z)

  server.on('GET', '/Vorandel.Server/Service/:kind/:page', (c) => {
    const tile = numbers(c.query)
    // Like the real server, accept only numbers with at least four digits.
    if (!c.query('T') || c.query('X').length < 4 || c.query('Y').length < 4 || !exists(tile, 36)) return missing
    const overlay = c.param.kind.toLowerCase() === 'gis' || c.query('T').endsWith('注记')
    return picture(tile, SERVER, overlay ? 'labels' : c.query('T').includes('影像') ? 'imagery' : 'map')
  })

  server.on('GET', '/tiles/DataServer', (c) => {
    if (c.query('tk') !== settings.tileKey) return { status: 403, raw: '' }
    const tile = numbers(c.query)
    const kind = c.query('T')
    if (!/^(vec|cva|img|cia)_c$/.test(kind) || !exists(tile, 360)) return missing
    return picture(tile, PUBLIC_SERVICE_GRID, kind === 'img_c' ? 'imagery' : kind === 'vec_c' ? 'map' : 'labels')
  })

  // Second URL of the same tiles, from which phones download them for offline use.
  server.on('GET', '/tiles/:kind/wmts', (c) => {
    if (c.query('tk') !== settings.tileKey) return { status: 403, raw: '' }
    const tile = { z: number(c.query('TileMatrix')), x: number(c.query('TileCol')), y: number(c.query('TileRow')) }
    const kind = c.query('LAYER')
    if (!/^(vec|cva|img|cia)$/.test(kind) || c.param.kind !== `${kind}_c` || !exists(tile, 360)) return missing
    return picture(tile, PUBLIC_SERVICE_GRID, kind === 'img' ? 'imagery' : kind === 'vec' ? 'map' : 'labels')
  })
}

export default tiles
