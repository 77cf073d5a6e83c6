import type { MediaPaths } from '@/common/hazard/hazardApi'
import { systemConfig } from '@/static/config/systemConfig'
import type { Tile } from './MediaTiles.vue'

/** Files of a record as the hazard back-end lists them: path, key and extension each. */
export const tilesOf = (paths: MediaPaths | null): Tile[] =>
  (paths ?? []).map((file) => {
    const [path = '', id = '', ext = ''] = file.split(';')
    return { id, src: systemConfig.baseUrl + path.replace(/^\//, ''), ext: ext.toLowerCase() }
  })
