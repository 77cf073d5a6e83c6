/* Downloads a set of map tiles to the phone, one after the other. Skips tiles that are already stored. */
import type { Files } from '@/platform/types'
import type { Bounds } from './layers'
import {
  countTiles,
  toStoredTileFileName,
  toStoredRowFolder,
  createTileDownloadUrl,
  tilesIn,
  type PublicLayerName,
  type StoredLayerName,
} from './tileRange'

export interface DownloadJob {
  files: Pick<Files, 'list' | 'read' | 'write'>
  /** Folder of the map set. */
  root: string
  bounds: Bounds
  firstLevel: number
  lastLevel: number
  server: string
  key: string
  /** Layers of the public service to download: one for the base tiles and one for the labels. */
  kinds: Record<StoredLayerName, PublicLayerName>
  isStopped: () => boolean
  onProgress: (progress: DownloadProgress) => void
}
export interface DownloadProgress {
  /**
   * Progress in percent, as a whole number. It changes only when a zoom level is complete. The first half is for the
   * base tiles, the second half for the labels.
   */
  percent: number
  done: number
  all: number
  missing: number
}

const TILE_TIMEOUT_MS = 30_000

async function fetchTile(url: string): Promise<Blob | undefined> {
  try {
    const reply = await fetch(url, { signal: AbortSignal.timeout(TILE_TIMEOUT_MS) })
    const isImage = reply.ok && reply.headers.get('content-type')?.startsWith('image/')
    return isImage ? await reply.blob() : undefined
  } catch {
    return undefined
  }
}

/** Returns the progress in percent when the tiles of all levels below `level` are stored. */
function percentBeforeLevel(kind: StoredLayerName, level: number, lastLevel: number): number {
  const percentOfLayer = Math.floor((level / (lastLevel + 1)) * 100)
  return (kind === 'vec' ? 0 : 50) + Math.floor(percentOfLayer / 2)
}

/**
 * Downloads a map set. Rejects when the phone can't store a tile. If the service does not deliver a tile, counts it as
 * missing and continues.
 */
export async function downloadMapSet(job: DownloadJob): Promise<DownloadProgress> {
  const { files, bounds, firstLevel, lastLevel } = job
  const progress: DownloadProgress = {
    percent: 0,
    done: 0,
    all: 2 * countTiles(bounds, firstLevel, lastLevel),
    missing: 0,
  }
  const reportProgress = () => job.onProgress({ ...progress })
  reportProgress()
  for (const kind of ['vec', 'cva'] as const) {
    let rowFolder = ''
    let storedNames = new Set<string>()
    for (const tile of tilesIn(bounds, firstLevel, lastLevel)) {
      if (job.isStopped()) return progress
      if (tile.z > firstLevel) progress.percent = percentBeforeLevel(kind, tile.z, lastLevel)
      const folder = `${job.root}/${kind}/${toStoredRowFolder(tile)}`
      if (folder !== rowFolder) {
        rowFolder = folder
        storedNames = new Set(await files.list(rowFolder))
      }
      const name = toStoredTileFileName(tile)
      const path = `${rowFolder}/${name}`
      // Download empty files again: such a file remains when the app is closed while it stores a tile.
      const isStored = storedNames.has(name) && Boolean((await files.read(path))?.size)
      if (!isStored) {
        const image = await fetchTile(createTileDownloadUrl(job.server, job.kinds[kind], tile, job.key))
        if (image) await files.write(path, image)
        else progress.missing++
      }
      progress.done++
      reportProgress()
    }
    progress.percent = percentBeforeLevel(kind, lastLevel + 1, lastLevel)
    reportProgress()
  }
  return progress
}
