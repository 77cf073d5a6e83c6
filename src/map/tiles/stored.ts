/* The phone's sets of tiles as one map: what one set lacks another may have, and a coarser tile is better than none. */
import type { Files } from '@/platform/types'
import { padded } from './address'
import { TianDiTu, type StoredTiles } from './layers'

const EDGE = 256
/** Beyond it a tile is a blur of one colour. */
const MOST_LEVELS_UP = 6

/** The part of a coarser tile that a finer one would show. */
async function partOf(tile: Blob, up: number, x: number, y: number): Promise<Blob | undefined> {
  const size = EDGE / 2 ** up
  const within = (n: number) => (n % 2 ** up) * size
  const part = await createImageBitmap(tile, within(x), within(y), size, size)
  const canvas = Object.assign(document.createElement('canvas'), { width: EDGE, height: EDGE })
  canvas.getContext('2d')!.drawImage(part, 0, 0, EDGE, EDGE)
  part.close()
  return new Promise((done) => canvas.toBlob((made) => done(made ?? undefined)))
}

/** `roots`: the folders that hold the tiles of one kind, the preferred one first. */
export const mergedTiles = (files: Pick<Files, 'read'>, roots: string[]): StoredTiles => ({
  async read(path) {
    const [z, y, x] = path.match(/\d+/g)!.map(Number) as [number, number, number]
    for (let up = 0; up <= Math.min(z - 1, MOST_LEVELS_UP); up++) {
      const [row, column] = [padded(y >> up), padded(x >> up)]
      for (const root of roots) {
        const tile = await files.read(`${root}/${z - up}/${row}/${row}_${column}.png`)
        if (tile?.size) return up ? partOf(tile, up, x, y) : tile
      }
    }
    return undefined
  },
})

/** Base tiles and labels, to lie beneath everything else. */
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
