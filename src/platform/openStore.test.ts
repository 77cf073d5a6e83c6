import 'fake-indexeddb/auto'
import { webcrypto } from 'node:crypto'
import { beforeEach, expect, test, vi } from 'vitest'
import type { SecretStore } from './types'

/** The phone's storage. The page and each frame have connections of their own. */
const phone = indexedDB
const frames = new Set<object>()
const createdFrames = vi.fn()
/** Ends the connections of the page and of all frames. */
let lose: () => void
let canConnect: boolean
/** The next transaction, if it does not run, but hangs until it fails. */
let hangingTransaction: IDBTransaction | undefined

function createWindow() {
  let isLost = !canConnect
  const endings = [lose]
  lose = () => {
    isLost = true
    endings.forEach((end) => end())
  }
  const fail = (): never => {
    throw Object.assign(new Error('Connection lost'), { name: 'UnknownError' })
  }
  const open = (name: string) => {
    if (isLost) fail()
    const request = phone.open(name)
    request.addEventListener('success', () => {
      const { result } = request
      const transaction = result.transaction.bind(result)
      result.transaction = (...given) => {
        if (isLost) fail()
        const hanging = hangingTransaction
        hangingTransaction = undefined
        return hanging ?? transaction(...given)
      }
    })
    return request
  }
  return { indexedDB: { open } }
}

let kept: typeof import('./kept').kept
let secret: SecretStore
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  vi.resetModules()
  frames.clear()
  createdFrames.mockClear()
  canConnect = true
  lose = () => {}
  vi.stubGlobal('crypto', webcrypto)
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} })
  vi.stubGlobal('indexedDB', createWindow().indexedDB)
  vi.stubGlobal('document', {
    createElement() {
      createdFrames()
      const frame = { contentWindow: createWindow(), remove: () => frames.delete(frame) }
      return frame
    },
    body: { append: (frame: object) => frames.add(frame) },
  })
  ;({ kept } = await import('./kept'))
  ;({ secret } = await import('./secret'))
  await kept.clear('')
})

test('after each loss of the connections, stored values can be read and written', async () => {
  await kept.set('draft:1', 'one')
  await secret.keep('password', 'zhang')
  for (const n of [1, 2, 3]) {
    lose()
    const results = [kept.get('draft:1'), kept.set('draft:2', n), kept.keys(), secret.read(), secret.owner()]
    expect(await Promise.all(results)).toEqual(['one', true, ['draft:1', 'draft:2'], 'password', 'zhang'])
    expect(createdFrames).toHaveBeenCalledTimes(n)
  }
  await vi.runAllTimersAsync()
  expect(frames.size).toBe(1)
})

test('if a new frame fails, too, the next one is created after some seconds', async () => {
  await kept.set('a', 1)
  canConnect = false
  lose()
  for (let n = 0; n < 10; n++) expect(await kept.set('a', 2)).toBe(false)
  expect(createdFrames).toHaveBeenCalledTimes(1)
  canConnect = true
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await kept.get('a')).toBe(1)
})

test('if the phone is full, the connection stays', async () => {
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw Object.assign(new Error('No room'), { name: 'QuotaExceededError' })
  })
  expect(await kept.set('a', 1)).toBe(false)
  expect(put).toHaveBeenCalledTimes(1)
  expect(createdFrames).not.toHaveBeenCalled()
  put.mockRestore()
})

test('a value that the browser has lost can be replaced', async () => {
  await kept.set('draft:1', 'old')
  vi.resetModules()
  ;({ kept } = await import('./kept'))
  const get = vi.spyOn(IDBObjectStore.prototype, 'get').mockImplementation(() => {
    throw Object.assign(new Error('Data lost due to missing file'), { name: 'NotReadableError' })
  })
  expect(await kept.get('draft:1')).toBeUndefined()
  get.mockRestore()
  expect(await kept.set('draft:1', 'new')).toBe(true)
  expect(await kept.get('draft:1')).toBe('new')
})

const newerWrites: [name: string, write: () => Promise<unknown>, stored: [key: string, value: unknown][]][] = [
  ['removed', () => kept.remove('draft:1'), [['draft:0', 0]]],
  [
    'replaced',
    () => kept.set('draft:1', 'new'),
    [
      ['draft:0', 0],
      ['draft:1', 'new'],
    ],
  ],
  ['cleared', () => kept.clear('draft:'), []],
]
/** Lets the next transaction hang. The returned function ends it with an error. */
function hangTransaction(): () => void {
  const transaction = {
    error: Object.assign(new Error('Aborted'), { name: 'AbortError' }),
    commit() {},
    onabort() {},
    objectStore: () => ({ put() {}, delete() {}, transaction }),
  }
  hangingTransaction = transaction as never
  return () => transaction.onabort()
}
const storedValues = async () =>
  Promise.all((await kept.keys('draft:')).map(async (key) => [key, await kept.get(key)] as const))

for (const [name, write, stored] of newerWrites)
  test(`a write that is repeated does not bring back a value that was ${name} meanwhile`, async () => {
    await kept.set('draft:0', 0)
    const fail = hangTransaction()
    const writing = kept.set('draft:1', 'old')
    await vi.advanceTimersByTimeAsync(0)
    lose()
    await write()
    fail()
    await writing
    expect(await storedValues()).toEqual(stored)
  })

test('clearing values, if it is repeated, keeps a value that was written meanwhile', async () => {
  await kept.set('draft:0', 0)
  await kept.set('draft:1', 'old')
  const fail = hangTransaction()
  const clearing = kept.clear('draft:')
  await vi.advanceTimersByTimeAsync(0)
  lose()
  await kept.set('draft:1', 'new')
  fail()
  expect(await clearing).toBe(true)
  expect(await storedValues()).toEqual([['draft:1', 'new']])
})
