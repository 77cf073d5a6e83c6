import { expect, it, vi } from 'vitest'
import { createMergedTileStore } from './storedTiles'

it('an enlarged tile of a lower zoom level is shown only if no stored map set has the requested tile', async () => {
  const exact = new Blob(['exact'])
  const stored = new Map([
    ['a/vec/5/0003/0003_0021.png', new Blob()],
    ['b/vec/5/0003/0003_0021.png', exact],
    ['a/vec/4/0001/0001_0010.png', new Blob(['coarser'])],
  ])
  const read = vi.fn(async (path: string) => stored.get(path) as never)
  const tiles = createMergedTileStore({ read }, ['a/vec', 'b/vec'])
  expect(await tiles.read('5/0003/0021')).toBe(exact)

  const cut = vi.fn(async () => ({ close: () => undefined }))
  const canvas = {
    getContext: () => ({ drawImage: () => undefined }),
    toBlob: (done: (b: string) => void) => done('part'),
  }
  vi.stubGlobal('createImageBitmap', cut)
  vi.stubGlobal('document', { createElement: () => canvas })
  expect(await tiles.read('6/0007/0042')).toBe('part')
  // The requested tile covers the lower left quarter of the tile that is one zoom level lower.
  expect(cut).toHaveBeenCalledWith(exact, 0, 128, 128, 128)
  expect(await tiles.read('2/0001/0001')).toBeUndefined()
})
