import type { MediaPaths } from '@/common/hazard/hazardApi'
import { storedAddress } from '@/common/script/displayAddress'
import type { Tile } from './MediaTiles.vue'

/** Files of a record as the hazard back-end lists them: path, key and extension each. */
export const tilesOf = (paths: MediaPaths | null): Tile[] =>
  (paths ?? []).map((file) => {
    const [, id = '', ext = ''] = file.split(';')
    return { id, src: storedAddress(file), ext: ext.toLowerCase() }
  })
