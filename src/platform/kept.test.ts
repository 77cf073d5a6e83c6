import { afterEach, expect, test, vi } from 'vitest'
import { memoryDatabase } from './db.memory'

vi.mock('./db', () => ({ database: undefined }))
const { keepWriting, makeKept } = await import('./kept')
const { early, noteMade } = await import('./db.made')

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('values come back as they were, and a prefix names exactly its own', async () => {
  const kept = makeKept(await memoryDatabase())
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
  vi.useFakeTimers()
  const kept = makeKept(await memoryDatabase())
  let text: string | undefined = ''
  const draft = keepWriting('k', () => text, kept)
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

test('a draft outlives an app that ended before its database was there', async () => {
  const texts = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => void texts.set(key, text),
  })
  const never = { batch: () => new Promise(() => {}) } as unknown as Awaited<ReturnType<typeof memoryDatabase>>
  void makeKept(never, early).set('draft:1', 'typed')

  const kept = makeKept(await memoryDatabase(), early)
  expect(await kept.get('draft:1')).toBe('typed')
  await noteMade()
  expect(await kept.get('draft:1')).toBe('typed')
  await kept.set('draft:1', 'more')
  expect(await kept.get('draft:1')).toBe('more')
  await kept.remove('draft:1')
  expect(await kept.get('draft:1')).toBeUndefined()
})
