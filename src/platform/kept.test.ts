import 'fake-indexeddb/auto'
import { afterEach, expect, test, vi } from 'vitest'
import { keepWriting, kept } from './kept'

afterEach(() => void vi.useRealTimers())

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
