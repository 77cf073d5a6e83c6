import type { MediaPaths } from '@/common/hazard/hazardApi'
import { attachmentAddress } from '@/common/script/displayAddress'
import type { MediaTile } from './MediaTiles.vue'

/** Converts the hazard back-end's list of files to tiles. Each entry is a text with path, key and extension. */
export const tilesFromPaths = (paths: MediaPaths | null): MediaTile[] =>
  (paths ?? []).map((file) => {
    const [, id = '', ext = ''] = file.split(';')
    return { id, src: attachmentAddress(file), ext: ext.toLowerCase() }
  })
