/* Key-value store for data that must be kept when the phone closes the app, such as drafts and pending uploads. It has
   an IndexedDB database of its own, because the SQLite database opens slowly, and loses what a page writes while it
   closes. */
import { createStore, promisifyRequest } from 'idb-keyval'
import { storage } from './storage'

const store = createStore('work', 'kept')

async function write(change: (store: IDBObjectStore) => void): Promise<boolean> {
  try {
    await store('readwrite', (store) => {
      change(store)
      // Commit explicitly: otherwise the browser drops the write if the page closes now.
      store.transaction.commit()
      return promisifyRequest(store.transaction)
    })
    return true
  } catch {
    return false
  }
}
async function read<T>(ask: (store: IDBObjectStore) => IDBRequest<T>): Promise<T | undefined> {
  try {
    return await store('readonly', (store) => promisifyRequest(ask(store)))
  } catch {
    return undefined
  }
}

/**
 * The fallback: an entry of `storage` that holds short values while IndexedDB is full. `storage` has a little space of
 * its own. If IndexedDB has the same key, the value in IndexedDB is used.
 */
const SPARE = 'spare'
const readSpare = () => storage.get<Record<string, string>>(SPARE) || {}
function clearSpare(isGone: (key: string) => boolean): void {
  const all = Object.entries(readSpare())
  const remaining = all.filter(([key]) => !isGone(key))
  if (remaining.length < all.length) storage.set(SPARE, Object.fromEntries(remaining))
}

const beginningWith = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

export const kept = {
  async get<T>(key: string): Promise<T | undefined> {
    const found = (await read<string | undefined>((store) => store.get(key))) ?? readSpare()[key]
    return found === undefined ? undefined : (JSON.parse(found) as T)
  },
  /**
   * Stores the value as JSON, and resolves when it is on the disk. `false`: it could not be written. Writes keep the
   * order of the calls.
   */
  async set(key: string, value: unknown): Promise<boolean> {
    const done = await write((store) => store.put(JSON.stringify(value ?? null), key))
    if (done) clearSpare((other) => other === key)
    return done
  },
  /** Stores a short value in the fallback, after `set` has failed. `false`: the fallback is full too. */
  setSpare(key: string, value: unknown): boolean {
    try {
      storage.set(SPARE, { ...readSpare(), [key]: JSON.stringify(value) })
    } catch {
      return false
    }
    // Delete the older value in IndexedDB. Otherwise `get` would return it in place of the new value.
    void write((store) => store.delete(key))
    return true
  },
  /**
   * Stores a short value, if necessary in the fallback. A photo may have taken the last space, and its path must still
   * be stored.
   */
  setShort: async (key: string, value: unknown): Promise<boolean> =>
    (await kept.set(key, value)) || kept.setSpare(key, value),
  remove(key: string): Promise<boolean> {
    clearSpare((other) => other === key)
    return write((store) => store.delete(key))
  },
  async keys(prefix = ''): Promise<string[]> {
    const found = (await read((store) => store.getAllKeys(beginningWith(prefix)))) as string[] | undefined
    return [...new Set([...(found ?? []), ...Object.keys(readSpare()).filter((key) => key.startsWith(prefix))])]
  },
  /** Removes all keys with this prefix. */
  clear(prefix: string): Promise<boolean> {
    clearSpare((key) => key.startsWith(prefix))
    return write((store) => store.delete(beginningWith(prefix)))
  },
}

/** Delay of a write after the first change. Further changes don't prolong this delay. */
const WRITE_DELAY_MS = 600

/**
 * Returns functions that store a value which changes with every keystroke. `value` returns the current value, or
 * `undefined` when there is nothing to store. `failed` is called when a write fails.
 */
export function createAutosave(key: string, value: () => unknown, failed?: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  /** JSON of the stored value; `null` when the stored value is unknown. */
  let written: string | undefined | null = null
  let isDropped = false
  let isLastWriteFailed = false
  async function writeNow(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    const current = value()
    const text = JSON.stringify(current)
    if (isDropped || text === written) return
    written = text
    const done = await (current === undefined ? kept.remove(key) : kept.set(key, current))
    isLastWriteFailed = !done && current !== undefined
    if (done) return
    written = null
    if (current !== undefined && !isDropped) failed?.()
  }
  return {
    /** Schedules a write after a change. */
    scheduleWrite: () => void (timer ??= setTimeout(writeNow, WRITE_DELAY_MS)),
    /**
     * Writes without the delay. Call this when the app may be about to close. Resolves when the write has succeeded or
     * failed.
     */
    writeNow,
    /** Whether the latest write has failed, usually because the phone is full. */
    hasFailed: () => isLastWriteFailed,
    /** Removes the value after it was saved or discarded, and prevents all further writes. */
    removeForGood(): Promise<boolean> {
      isDropped = true
      clearTimeout(timer)
      return kept.remove(key)
    },
  }
}
