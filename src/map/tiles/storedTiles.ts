/*
 * Combines the map sets on the phone into one map. Replaces a missing tile by an enlarged part of a tile of a lower
 * zoom level.
 */
import type { Files } from '@/platform/types'
import { padTileNumber } from './address'
import { TianDiTu, type TileStore } from './layers'

const EDGE = 256
/** Highest number of zoom levels by which a tile is enlarged. With more levels, the image would be too blurred. */
const MAX_LEVELS_UP = 6

/**
 * Cuts the area of the tile (`x`, `y`) out of a tile of a lower zoom level, and enlarges it. `up` is the difference
 * between the two levels.
 */
async function cropTile(tile: Blob, up: number, x: number, y: number): Promise<Blob | undefined> {
  const size = EDGE / 2 ** up
  const offset = (n: number) => (n % 2 ** up) * size
  const part = await createImageBitmap(tile, offset(x), offset(y), size, size)
  const canvas = Object.assign(document.createElement('canvas'), { width: EDGE, height: EDGE })
  canvas.getContext('2d')!.drawImage(part, 0, 0, EDGE, EDGE)
  part.close()
  return new Promise((done) => canvas.toBlob((made) => done(made ?? undefined)))
}

/**
 * Creates a store that reads tiles from several map sets. `roots`: folders of the sets, with the preferred set first.
 */
export const createMergedTileStore = (files: Pick<Files, 'read'>, roots: string[]): TileStore => ({
  async read(path) {
    const [z, y, x] = path.match(/\d+/g)!.map(Number) as [number, number, number]
    for (let up = 0; up <= Math.min(z - 1, MAX_LEVELS_UP); up++) {
      const [row, column] = [padTileNumber(y >> up), padTileNumber(x >> up)]
      for (const root of roots) {
        const tile = await files.read(`${root}/${z - up}/${row}/${row}_${column}.png`)
        if (tile?.size) return up ? cropTile(tile, up, x, y) : tile
      }
    }
    return undefined
  },
})

/** Creates the layers for stored base tiles and their labels. Their z-index places them below all other layers. */
export const createStoredTileLayers = (files: Pick<Files, 'read'>, sets: string[]) =>
  (['vec', 'cva'] as const).map((kind, i) => {
    const store = createMergedTileStore(
      files,
      sets.map((set) => `${set}/${kind}`),
    )
    const layer = TianDiTu.newLayer('{z}/{y}/{x}', 'storedLayer', store)
    layer.setZIndex(i - 2)
    return layer
  })
