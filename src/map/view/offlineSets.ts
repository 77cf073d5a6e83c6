/* Lists and deletes the offline map sets on the phone. Each map set is a folder with map tiles. */
import type { Files } from '@/platform/types'

export const OFFLINE_MAPS_FOLDER = '_doc/offLineMap'
export const listOfflineMapSets = (files: Files): Promise<string[]> => files.list(OFFLINE_MAPS_FOLDER)

/** Deletes a map set. Also returns true if the map set did not exist. */
export const deleteOfflineMapSet = async (files: Files, name: string): Promise<boolean> =>
  (await files.remove(`${OFFLINE_MAPS_FOLDER}/${name}`)) || !(await listOfflineMapSets(files)).includes(name)

/**
 * Returns the position and zoom level of a tile near the middle of a map set; `undefined`: the set has no tiles. Reads
 * them from the file names, because nothing else says which area the set covers.
 */
export async function findMiddleOfMapSet(files: Pick<Files, 'list'>, name: string) {
  const root = `${OFFLINE_MAPS_FOLDER}/${name}/vec`
  const levels = (await files.list(root)).map(Number).sort((a, b) => b - a)
  for (const level of levels) {
    const rows = await files.list(`${root}/${level}`)
    const row = rows[rows.length >> 1]
    const tiles = await files.list(`${root}/${level}/${row}`)
    const [y, x] = tiles[tiles.length >> 1]?.match(/\d+/g)?.map(Number) ?? []
    const span = 360 / 2 ** level
    if (x !== undefined) return { level, at: [(x + 0.5) * span - 180, 90 - (y! + 0.5) * span] }
  }
  return undefined
}
