import type { MediaPaths } from '@/common/hazard/hazardApi'
import { storedAddress } from '@/common/script/displayAddress'
import type { Tile } from './MediaTiles.vue'

/** Converts the hazard back-end's list of files to tiles. Each entry is a text with path, key and extension. */
export const tilesOf = (paths: MediaPaths | null): Tile[] =>
  (paths ?? []).map((file) => {
    const [, id = '', ext = ''] = file.split(';')
    return { id, src: storedAddress(file), ext: ext.toLowerCase() }
  })
