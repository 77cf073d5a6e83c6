/* Key-value store for data that must be kept when the phone closes the app, such as drafts and pending uploads. It has
   an IndexedDB database of its own, because the SQLite database opens slowly, and loses what a page writes while it
   closes. */
import { promisifyRequest } from 'idb-keyval'
import { openStore } from './openStore'
import { storage } from './storage'

const store = openStore('work')

/*
 * `newestValues` and `unreadKeys` together tell what IndexedDB has for a key:
 *
 * | in `newestValues` | in `unreadKeys` | IndexedDB has                                                     |
 * | ----------------- | --------------- | ----------------------------------------------------------------- |
 * | no                | no              | the value of an earlier run of the app, or none                   |
 * | yes               | no              | the newest value, unless its write is still running or has failed |
 * | no                | yes             | perhaps a value that nobody has seen                              |
 * | yes               | yes             | the same, because the app did not write the newest value          |
 */
/**
 * The newest value of each key that the app has written or removed since its start; `undefined`: removed. `store` may
 * repeat an old write: it then stores this value. So set the newest value before each write.
 */
const newestValues = new Map<string, string | undefined>()
/**
 * Keys that could not be read. Their values may still be there, and nobody has seen them. So until they are read, only
 * `clear` deletes them, and nothing replaces them.
 */
const unreadKeys = new Set<string>()

async function write(change: (store: IDBObjectStore) => void): Promise<boolean> {
  try {
    await store('readwrite', (entries) => {
      change(entries)
      // Commit explicitly: otherwise the browser drops the write if the page closes now.
      entries.transaction.commit()
      return promisifyRequest(entries.transaction)
    })
    return true
  } catch {
    return false
  }
}
function putNewest(entries: IDBObjectStore, key: string): void {
  const value = newestValues.get(key)
  if (value === undefined) entries.delete(key)
  else entries.put(value, key)
}
/** Stores the newest value of the key. `false`: it could not be written, or it would replace an unread value. */
async function writeNewest(key: string): Promise<boolean> {
  if (unreadKeys.has(key)) {
    const storedKey = await store('readonly', (entries) => promisifyRequest(entries.getKey(key))).catch(() => key)
    if (!storedKey) unreadKeys.delete(key)
    // Don't check `storedKey`: another write may have stored a value meanwhile.
    if (unreadKeys.has(key)) return false
  }
  return write((entries) => putNewest(entries, key))
}
function deleteValue(key: string): Promise<boolean> {
  newestValues.set(key, undefined)
  return writeNewest(key)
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
    let found: string | undefined
    try {
      found = await store('readonly', (entries) => promisifyRequest<string | undefined>(entries.get(key)))
      unreadKeys.delete(key)
    } catch (error) {
      found = newestValues.get(key)
      // Chromium stores a large value in a file. If it has lost this file (`DataError`, `NotReadableError`), the value is
      // gone, and can be replaced.
      if (!newestValues.has(key) && !/^(Data|NotR)/.test(String(error))) unreadKeys.add(key)
    }
    found ??= readSpare()[key]
    return found === undefined ? undefined : (JSON.parse(found) as T)
  },
  /**
   * Stores the value as JSON, and resolves when it is on the disk. `false`: it could not be written. Writes keep the
   * order of the calls.
   */
  async set(key: string, value: unknown): Promise<boolean> {
    const text = JSON.stringify(value ?? null)
    newestValues.set(key, text)
    const done = await writeNewest(key)
    if (done && newestValues.get(key) === text) clearSpare((other) => other === key)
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
    void deleteValue(key)
    return true
  },
  /**
   * Stores a short value, if necessary in the fallback. A photo may have taken the last space, and its path must still
   * be stored.
   */
  async setShort(key: string, value: unknown): Promise<boolean> {
    const text = JSON.stringify(value)
    // If the value was removed or replaced meanwhile, the fallback must not bring it back.
    return (await kept.set(key, value)) || newestValues.get(key) !== text || kept.setSpare(key, value)
  },
  remove(key: string): Promise<boolean> {
    clearSpare((other) => other === key)
    return deleteValue(key)
  },
  async keys(prefix = ''): Promise<string[]> {
    const range = beginningWith(prefix)
    const found = await store('readonly', (entries) => promisifyRequest(entries.getAllKeys(range))).catch(() => [])
    return [...new Set([...(found as string[]), ...Object.keys(readSpare()).filter((key) => key.startsWith(prefix))])]
  },
  /** Removes all keys with this prefix, even those that could not be read. */
  clear(prefix: string): Promise<boolean> {
    clearSpare((key) => key.startsWith(prefix))
    for (const key of newestValues.keys()) if (key.startsWith(prefix)) newestValues.set(key, undefined)
    return write((entries) => {
      entries.delete(beginningWith(prefix))
      // `store` may repeat this deletion. Keep what has been written since.
      for (const key of newestValues.keys()) if (key.startsWith(prefix)) putNewest(entries, key)
    })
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
  /** JSON of the value that was written last; `undefined`: removed. `null`: that has failed, or not begun. */
  let lastText: string | undefined | null = null
  let lastWrite: Promise<boolean> | undefined
  let isRemovedForGood = false
  let isLastWriteFailed = false
  async function writeNow(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    const currentValue = value()
    const text = JSON.stringify(currentValue)
    if (isRemovedForGood || text === lastText) return void (await lastWrite)
    lastText = text
    lastWrite = currentValue === undefined ? kept.remove(key) : kept.set(key, currentValue)
    const isWritten = await lastWrite
    isLastWriteFailed = !isWritten && currentValue !== undefined
    if (isWritten) return
    // The next call writes again, even if the value is still the same.
    lastText = null
    if (currentValue !== undefined && !isRemovedForGood) failed?.()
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
      isRemovedForGood = true
      clearTimeout(timer)
      return kept.remove(key)
    },
  }
}
