import 'fake-indexeddb/auto'
import { afterEach, expect, test, vi } from 'vitest'
import { keepWriting, kept } from './kept'

const beside = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => beside.get(key) ?? null,
  setItem: (key: string, text: string) => void beside.set(key, text),
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('values come back as they were, and a prefix names exactly its own', async () => {
  const value = { text: `it's "x"`, list: [1, null], '': '滑坡' }
  await kept.set('draft:1:a', value)
  await kept.set('draft:12:a', 0)
  await kept.set('draft%', '')
  expect([await kept.get('draft:1:a'), await kept.get('draft:12:a'), await kept.get('draft%')]).toEqual([value, 0, ''])
  expect(await kept.keys('draft:1:')).toEqual(['draft:1:a'])
  await kept.clear('draft:1')
  expect(await kept.keys()).toEqual(['draft%'])
  expect(await kept.get('draft:1:a')).toBeUndefined()
})

test('typing without a pause is written all the same; what ended is not written again', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  let text: string | undefined = ''
  const draft = keepWriting('k', () => text)
  for (let n = 0; n < 20; n++) {
    text += n
    draft.changed()
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(await kept.get('k')).toMatch(/^01234567891011121314/)

  text = undefined
  draft.now()
  expect(await kept.get('k')).toBeUndefined()

  text = 'again'
  draft.changed()
  await draft.drop()
  draft.now()
  await vi.advanceTimersByTimeAsync(2000)
  expect(await kept.get('k')).toBeUndefined()
})

test('a short note for which there is no room is found all the same, until its place is written or given up', async () => {
  await kept.set('typed:1:a', 'old')
  const full = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('No room', 'QuotaExceededError')
  })
  const note = keepWriting(
    'typed:1:a',
    () => 'new',
    () => kept.setSpare('typed:1:a', 'new'),
  )
  await note.now()
  kept.setSpare('typed:1:b', 'b')
  kept.setSpare('typed:2:c', 'c')
  expect(await kept.keys('typed:')).toEqual(['typed:1:a', 'typed:1:b', 'typed:2:c'])
  expect(await kept.get('typed:1:a')).toBe('new')

  // The page is left while the next one is refused.
  const last = note.now()
  await note.drop()
  await last
  expect(await kept.keys('typed:')).toEqual(['typed:1:b', 'typed:2:c'])

  full.mockRestore()
  await kept.set('typed:1:b', 'later')
  expect(await kept.get('typed:1:b')).toBe('later')
  await kept.clear('typed:1:')
  expect(await kept.keys('typed:')).toEqual(['typed:2:c'])
})
