import 'fake-indexeddb/auto'
import { afterEach, expect, test, vi } from 'vitest'
import { createAutosave, kept } from './kept'

const localStorageItems = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => localStorageItems.get(key) ?? null,
  setItem: (key: string, text: string) => void localStorageItems.set(key, text),
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('stored values are read back unchanged, and a prefix selects only the keys that begin with it', async () => {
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

test('input is stored at regular intervals while the user types, but never again after it was dropped', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  let text: string | undefined = ''
  const draft = createAutosave('k', () => text)
  for (let n = 0; n < 20; n++) {
    text += n
    draft.scheduleWrite()
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(await kept.get('k')).toMatch(/^01234567891011121314/)

  text = undefined
  draft.writeNow()
  expect(await kept.get('k')).toBeUndefined()

  text = 'again'
  draft.scheduleWrite()
  await draft.removeForGood()
  draft.writeNow()
  await vi.advanceTimersByTimeAsync(2000)
  expect(await kept.get('k')).toBeUndefined()
})

test('a write of a value that is still being written also waits for the result', async () => {
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('No room', 'QuotaExceededError')
  })
  const draft = createAutosave('full', () => 'text')
  void draft.writeNow()
  await draft.writeNow()
  expect(draft.hasFailed()).toBe(true)
})

test('a short value can be stored even if the phone has no space left', async () => {
  await kept.set('typed:1:a', 'old')
  const failingPut = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('No room', 'QuotaExceededError')
  })
  const note = createAutosave(
    'typed:1:a',
    () => 'new',
    () => kept.setSpare('typed:1:a', 'new'),
  )
  await note.writeNow()
  kept.setSpare('typed:1:b', 'b')
  kept.setSpare('typed:2:c', 'c')
  expect(await kept.keys('typed:')).toEqual(['typed:1:a', 'typed:1:b', 'typed:2:c'])
  expect(await kept.get('typed:1:a')).toBe('new')

  // The page closes and drops the value while another write fails.
  const last = note.writeNow()
  await note.removeForGood()
  await last
  expect(await kept.keys('typed:')).toEqual(['typed:1:b', 'typed:2:c'])

  failingPut.mockRestore()
  await kept.set('typed:1:b', 'later')
  expect(await kept.get('typed:1:b')).toBe('later')
  await kept.clear('typed:1:')
  expect(await kept.keys('typed:')).toEqual(['typed:2:c'])
})

test('a short value that is removed while the phone is too full to store it does not come back', async () => {
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('No room', 'QuotaExceededError')
  })
  const storing = kept.setShort('note', 'new')
  await kept.remove('note')
  await storing
  expect(await kept.get('note')).toBeUndefined()
})

test('a stored value that could not be read is neither replaced nor removed', async () => {
  // Write the values as an earlier run of the app did.
  vi.resetModules()
  const earlier = (await import('./kept')).kept
  await earlier.set('draft:1', 'old')
  const failingGet = vi.spyOn(IDBObjectStore.prototype, 'get').mockImplementation(() => {
    throw new DOMException('No room', 'QuotaExceededError')
  })
  for (const key of ['draft:1', 'draft:2']) expect(await kept.get(key)).toBeUndefined()
  failingGet.mockRestore()

  let text: string | undefined = 'new'
  const draft = createAutosave('draft:1', () => text)
  await draft.writeNow()
  expect(draft.hasFailed()).toBe(true)
  text = undefined
  await draft.writeNow()
  await draft.removeForGood()
  await kept.setShort('draft:1', 'new')
  // Each call begins while the previous one is still running.
  const change = (key: string) => Promise.all([kept.set(key, 'new'), kept.set(key, 'newer'), kept.remove(key)])
  expect(await change('draft:1')).toEqual([false, false, false])
  expect(await change('draft:2')).toEqual([true, true, true])
  expect(await kept.get('draft:1')).toBe('old')

  // The value is known now. The other key never had a value.
  for (const key of ['draft:1', 'draft:2'])
    for (const value of ['new', 'newer']) {
      expect(await kept.set(key, value)).toBe(true)
      expect(await kept.get(key)).toBe(value)
    }
})
