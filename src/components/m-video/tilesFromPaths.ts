import type { MediaPaths } from '@/common/hazard/hazardApi'
import { hazardServerFileUrl } from '@/common/script/fileUrls'
import type { MediaTile } from './MediaTiles.vue'

/** Converts the hazard back-end's list of files to tiles. Each entry is a text of the form "path;key;extension". */
export const tilesFromPaths = (paths: MediaPaths | null): MediaTile[] =>
  (paths ?? []).map((file) => {
    const [, id = '', ext = ''] = file.split(';')
    return { id, src: hazardServerFileUrl(file), ext: ext.toLowerCase() }
  })
