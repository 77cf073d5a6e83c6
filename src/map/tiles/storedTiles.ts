/* Combines the stored map sets into one map. A missing tile comes from another set, or from a coarser level. */
import type { Files } from '@/platform/types'
import { padTileNumber } from './address'
import { TianDiTu, type TileStore } from './layers'

const EDGE = 256
/** A tile that is stretched over more levels is only a blur of one colour. */
const MOST_LEVELS_UP = 6

/** Cuts out the part of a coarser tile that a finer one would show. `up`: by how many levels the tile is coarser. */
async function partOf(tile: Blob, up: number, x: number, y: number): Promise<Blob | undefined> {
  const size = EDGE / 2 ** up
  const offset = (n: number) => (n % 2 ** up) * size
  const part = await createImageBitmap(tile, offset(x), offset(y), size, size)
  const canvas = Object.assign(document.createElement('canvas'), { width: EDGE, height: EDGE })
  canvas.getContext('2d')!.drawImage(part, 0, 0, EDGE, EDGE)
  part.close()
  return new Promise((done) => canvas.toBlob((made) => done(made ?? undefined)))
}

/** `roots`: folders of the sets for one kind of tile, the preferred set first. */
export const mergedTiles = (files: Pick<Files, 'read'>, roots: string[]): TileStore => ({
  async read(path) {
    const [z, y, x] = path.match(/\d+/g)!.map(Number) as [number, number, number]
    for (let up = 0; up <= Math.min(z - 1, MOST_LEVELS_UP); up++) {
      const [row, column] = [padTileNumber(y >> up), padTileNumber(x >> up)]
      for (const root of roots) {
        const tile = await files.read(`${root}/${z - up}/${row}/${row}_${column}.png`)
        if (tile?.size) return up ? partOf(tile, up, x, y) : tile
      }
    }
    return undefined
  },
})

/** Layers of base tiles and labels, beneath all other layers. */
export const storedLayers = (files: Pick<Files, 'read'>, sets: string[]) =>
  (['vec', 'cva'] as const).map((kind, i) => {
    const store = mergedTiles(
      files,
      sets.map((set) => `${set}/${kind}`),
    )
    const layer = TianDiTu.newLayer('{z}/{y}/{x}', 'storedLayer', store)
    layer.setZIndex(i - 2)
    return layer
  })
