/*
 * Runs downloadMapSet against a map in memory and a replaced `fetch`, so neither a phone nor a
 * server is needed. The tests cover resuming, undelivered tiles, progress, stopping and a failing
 * write. Stored tiles and the mock are shared, so they are cleared after each test.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { downloadMapSet, type DownloadProgress, type DownloadJob } from './download'
import { WORLD } from './layers'

const store = new Map<string, Blob>()
const files = {
  // Returns names relative to the folder, because the download compares them with bare file names.
  list: async (folder: string) =>
    [...store.keys()].filter((path) => path.startsWith(`${folder}/`)).map((path) => path.slice(folder.length + 1)),
  read: async (path: string) => store.get(path) as never,
  write: async (path: string, image: Blob) => void store.set(path, image) as never,
}
/**
 * Creates a new response for each call, since the body of a response can be read only once.
 */
const image = () => new Response('x', { headers: { 'content-type': 'image/png' } })
const fetching = vi.fn<(url: string) => Promise<Response>>()
vi.stubGlobal('fetch', fetching)
const run = (more: Partial<DownloadJob> = {}): DownloadJob => ({
  files,
  root: '_doc/offLineMap/vec',
  bounds: WORLD,
  firstLevel: 1,
  lastLevel: 2,
  server: 'http://t',
  key: 'k',
  kinds: { vec: 'vec', cva: 'cva' },
  isStopped: () => false,
  onProgress: () => undefined,
  ...more,
})
afterEach(() => {
  store.clear()
  fetching.mockReset()
})

it('a second download of the same area fetches only the tiles that are missing or empty', async () => {
  fetching.mockImplementation(async (url) =>
    url.includes('TileCol=3')
      ? new Response('{"code":1}', { headers: { 'content-type': 'application/json' } })
      : image(),
  )
  const reported: DownloadProgress[] = []
  const first = await downloadMapSet(run({ onProgress: (progress) => reported.push(progress) }))
  // Level 1 has 2 tiles and level 2 has 4 × 2 = 8, so two layers make 20. Column 3 exists only at
  // level 2, in two rows per layer: 4 missing.
  expect(first).toEqual({ percent: 100, done: 20, all: 20, missing: 4 })
  // Level 2 starts at floor(66 / 2) = 33 percent for the base tiles and at 50 + 33 = 83 for the
  // labels.
  expect([...new Set(reported.map(({ percent }) => percent))]).toEqual([0, 33, 50, 83, 100])
  expect([...store.keys()]).toContain('_doc/offLineMap/vec/vec/2/0001/0001_0002.png')
  expect([...store.keys()]).toContain('_doc/offLineMap/vec/cva/1/0000/0000_0001.png')
  // Make one stored tile empty, like after the app was closed while it stored this tile.
  store.set('_doc/offLineMap/vec/vec/2/0001/0001_0002.png', new Blob())

  fetching.mockReset().mockImplementation(async () => image())
  expect((await downloadMapSet(run())).missing).toBe(0)
  // Four missing tiles and the emptied one are fetched.
  expect(fetching).toHaveBeenCalledTimes(5)
})

it('a download ends early if the user stops it, and fails with an error if the phone is full', async () => {
  fetching.mockImplementation(async () => image())
  // The stop is checked before each tile, so the third tile is still stored.
  const stopped = await downloadMapSet(run({ isStopped: () => fetching.mock.calls.length === 3 }))
  expect([stopped.done, store.size]).toEqual([3, 3])
  // Unlike a failed fetch, a failed write is not caught and ends the download.
  const full = { ...files, write: () => Promise.reject(new Error('full')) }
  await expect(downloadMapSet(run({ files: full, root: 'other' }))).rejects.toThrow('full')
})
