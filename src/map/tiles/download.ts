/* Fills a set of the phone's tile store, one tile after the other. What is there already is not fetched again. */
import type { Files } from '@/platform/types'
import type { Bounds } from './layers'
import { countTiles, storedName, storedRow, tileRequest, tileWalk, type ServedKind, type StoredKind } from './walk'

export interface Run {
  files: Pick<Files, 'list' | 'read' | 'write'>
  /** Folder of the set. */
  root: string
  bounds: Bounds
  first: number
  last: number
  server: string
  key: string
  /** What is asked for as base tiles and as labels. */
  kinds: Record<StoredKind, ServedKind>
  isStopped: () => boolean
  onProgress: (progress: Progress) => void
}
export interface Progress {
  /** Whole percent, half of them for each kind; it grows with the levels. */
  percent: number
  done: number
  all: number
  missing: number
}

const PATIENCE = 30_000

async function fetched(url: string): Promise<Blob | undefined> {
  try {
    const reply = await fetch(url, { signal: AbortSignal.timeout(PATIENCE) })
    const isImage = reply.ok && reply.headers.get('content-type')?.startsWith('image/')
    return isImage ? await reply.blob() : undefined
  } catch {
    return undefined
  }
}

/** Rejects when the phone cannot store a tile; a tile that the service does not give is only counted. */
export async function downloadSet(run: Run): Promise<Progress> {
  const { files, bounds, first, last } = run
  const progress: Progress = { percent: 0, done: 0, all: 2 * countTiles(bounds, first, last), missing: 0 }
  const tell = () => run.onProgress({ ...progress })
  tell()
  for (const [phase, kind] of (['vec', 'cva'] as const).entries()) {
    let folder = ''
    let there = new Set<string>()
    let level = first
    const passed = (z: number) => {
      progress.percent = phase * 50 + Math.floor((z > last ? 100 : Math.floor((z / (last + 1)) * 100)) / 2)
    }
    for (const tile of tileWalk(bounds, first, last)) {
      if (run.isStopped()) return progress
      if (tile.z !== level) passed((level = tile.z))
      const into = `${run.root}/${kind}/${storedRow(tile)}`
      if (into !== folder) there = new Set(await files.list((folder = into)))
      const path = `${into}/${storedName(tile)}`
      // An app that was closed while it stored a tile leaves an empty file.
      if (!there.has(storedName(tile)) || !(await files.read(path))?.size) {
        const image = await fetched(tileRequest(run.server, run.kinds[kind], tile, run.key))
        if (image) await files.write(path, image)
        else progress.missing++
      }
      progress.done++
      tell()
    }
    passed(last + 1)
    tell()
  }
  return progress
}
