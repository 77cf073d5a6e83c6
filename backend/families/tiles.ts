/* Map tiles of both services. Each is drawn on request and bears its numbers, so that a wrong tile in a wrong place shows. */
import { crc32, deflateSync } from 'node:zlib'
import { shared } from '../settings'
import type { Answer, Family } from '../types'

/** Rows of five pixels. */
const GLYPHS: Record<string, string> = {
  '0': '01110 10001 10011 10101 11001 10001 01110',
  '1': '00100 01100 00100 00100 00100 00100 01110',
  '2': '01110 10001 00001 00110 01000 10000 11111',
  '3': '11110 00001 00001 01110 00001 00001 11110',
  '4': '00010 00110 01010 10010 11111 00010 00010',
  '5': '11111 10000 11110 00001 00001 10001 01110',
  '6': '00110 01000 10000 11110 10001 10001 01110',
  '7': '11111 00001 00010 00100 01000 01000 01000',
  '8': '01110 10001 10001 01110 10001 10001 01110',
  '9': '01110 10001 10001 01111 00001 00010 01100',
  L: '10000 10000 10000 10000 10000 10000 11111',
  X: '10001 10001 01010 00100 01010 10001 10001',
  Y: '10001 10001 01010 00100 00100 00100 00100',
  ' ': '',
}

type Colour = [red: number, green: number, blue: number, alpha: number]
/** Places in the palette; 0 is the ground. */
const [EDGE, INK] = [1, 2]

export interface Tile {
  z: number
  x: number
  y: number
}

/** Colour of a tile's ground: the last three bits of its numbers can be read from it. */
export const groundOf = ({ z, x, y }: Tile, imagery = false): Colour => {
  const light = imagery ? 70 : 205
  return [light + (x % 8) * 6, light + 6 + (y % 8) * 6, light + (z % 8) * 6, 255]
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const frame = Buffer.alloc(8)
  frame.writeUInt32BE(data.length, 0)
  frame.writeUInt32BE(crc32(body), 4)
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)])
}

function png(edge: number, pixels: Uint8Array, palette: Colour[]): Buffer {
  const header = Buffer.alloc(13)
  header.writeUInt32BE(edge, 0)
  header.writeUInt32BE(edge, 4)
  header.set([8, 3, 0, 0, 0], 8)
  const rows = Buffer.alloc((edge + 1) * edge)
  for (let y = 0; y < edge; y++) rows.set(pixels.subarray(y * edge, (y + 1) * edge), y * (edge + 1) + 1)
  return Buffer.concat([
    Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]),
    chunk('IHDR', header),
    chunk('PLTE', Buffer.from(palette.flatMap((colour) => colour.slice(0, 3)))),
    chunk('tRNS', Buffer.from(palette.map((colour) => colour[3]))),
    chunk('IDAT', deflateSync(rows, { level: 1 })),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

function write(pixels: Uint8Array, edge: number, text: string, left: number, top: number, size: number) {
  Array.from(text).forEach((letter, i) => {
    GLYPHS[letter]!.split(' ').forEach((row, y) =>
      Array.from(row).forEach((bit, x) => {
        if (bit !== '1') return
        const from = (top + y * size) * edge + left + (i * 6 + x) * size
        for (let line = 0; line < size; line++) pixels.fill(INK, from + line * edge, from + line * edge + size)
      }),
    )
  })
}

type Look = 'map' | 'imagery' | 'labels'

/** Labels are transparent and name the tile in its lower half, the map below them in its upper half. */
function draw(tile: Tile, edge: number, look: Look): Answer {
  const pixels = new Uint8Array(edge * edge)
  if (look !== 'labels')
    for (let i = 0; i < edge; i++) {
      pixels[i] = EDGE
      pixels[i * edge] = EDGE
    }
  const text = `L${tile.z} X${tile.x} Y${tile.y}`
  write(
    pixels,
    edge,
    text,
    Math.round((edge - text.length * 12) / 2),
    Math.round(edge * (look === 'labels' ? 0.6 : 0.35)),
    2,
  )
  const ground: Colour = look === 'labels' ? [0, 0, 0, 0] : groundOf(tile, look === 'imagery')
  const ink: Colour =
    look === 'map' ? [150, 160, 172, 255] : look === 'labels' ? [96, 108, 124, 255] : [170, 190, 170, 255]
  return {
    headers: { 'content-type': 'image/png', 'cache-control': 'max-age=86400' },
    raw: png(edge, pixels, [ground, [255, 255, 255, look === 'imagery' ? 60 : 255], ink]),
  }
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
    // The server takes its own numbering only: at least four digits.
    if (!c.query('T') || c.query('X').length < 4 || c.query('Y').length < 4 || !exists(tile, 36)) return missing
    const overlay = c.param.kind.toLowerCase() === 'gis' || c.query('T').endsWith('注记')
    return draw(tile, 512, overlay ? 'labels' : c.query('T').includes('影像') ? 'imagery' : 'map')
  })

  server.on('GET', '/tiles/DataServer', (c) => {
    if (c.query('tk') !== shared.tileKey) return { status: 403, raw: '' }
    const tile = numbers(c.query)
    const kind = c.query('T')
    if (!/^(vec|cva|img|cia)_c$/.test(kind) || !exists(tile, 360)) return missing
    return draw(tile, 256, kind === 'img_c' ? 'imagery' : kind === 'vec_c' ? 'map' : 'labels')
  })

  // The same tiles under their other address, from which phones fetch what they keep.
  server.on('GET', '/tiles/:kind/wmts', (c) => {
    if (c.query('tk') !== shared.tileKey) return { status: 403, raw: '' }
    const tile = { z: number(c.query('TileMatrix')), x: number(c.query('TileCol')), y: number(c.query('TileRow')) }
    const kind = c.query('LAYER')
    if (!/^(vec|cva|img|cia)$/.test(kind) || c.param.kind !== `${kind}_c` || !exists(tile, 360)) return missing
    return draw(tile, 256, kind === 'img' ? 'imagery' : kind === 'vec' ? 'map' : 'labels')
  })
}

export default tiles
