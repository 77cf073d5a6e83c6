/* What must outlive the app: drafts, hand-overs, what waits for sending. It has a store of its own, which is there at
   once, and takes what a closing page hands it as well; the database of the records does neither. */
import { createStore, promisifyRequest } from 'idb-keyval'
import { storage } from './storage'

const store = createStore('work', 'kept')

async function write(change: (store: IDBObjectStore) => void): Promise<boolean> {
  try {
    await store('readwrite', (store) => {
      change(store)
      // Without this word the browser forgets it when the page goes now.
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

/** Short notes for which there was no room: `storage` has a little of its own. The store itself goes before it. */
const SPARE = 'spare'
const spare = () => storage.get<Record<string, string>>(SPARE) || {}
function clearSpare(isGone: (key: string) => boolean): void {
  const all = Object.entries(spare())
  const left = all.filter(([key]) => !isGone(key))
  if (left.length < all.length) storage.set(SPARE, Object.fromEntries(left))
}

const beginningWith = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

export const kept = {
  async get<T>(key: string): Promise<T | undefined> {
    const found = (await read<string | undefined>((store) => store.get(key))) ?? spare()[key]
    return found === undefined ? undefined : (JSON.parse(found) as T)
  },
  /** As JSON. Resolves when it is safe; false: it could not be written. Later calls never overtake earlier ones. */
  async set(key: string, value: unknown): Promise<boolean> {
    const done = await write((store) => store.put(JSON.stringify(value ?? null), key))
    if (done) clearSpare((other) => other === key)
    return done
  },
  /** For a short note that `set` had no room for. false: there is none left at all. */
  setSpare(key: string, value: unknown): boolean {
    try {
      storage.set(SPARE, { ...spare(), [key]: JSON.stringify(value) })
    } catch {
      return false
    }
    // What has stayed in its place is older.
    void write((store) => store.delete(key))
    return true
  },
  /** A short note, such as where a file lies: the file itself may have taken the last room. */
  setShort: async (key: string, value: unknown): Promise<boolean> =>
    (await kept.set(key, value)) || kept.setSpare(key, value),
  remove(key: string): Promise<boolean> {
    clearSpare((other) => other === key)
    return write((store) => store.delete(key))
  },
  async keys(prefix = ''): Promise<string[]> {
    const found = (await read((store) => store.getAllKeys(beginningWith(prefix)))) as string[] | undefined
    return [...new Set([...(found ?? []), ...Object.keys(spare()).filter((key) => key.startsWith(prefix))])]
  },
  /** All whose keys begin so. */
  clear(prefix: string): Promise<boolean> {
    clearSpare((key) => key.startsWith(prefix))
    return write((store) => store.delete(beginningWith(prefix)))
  },
}

/** While somebody types without a pause there is still one write in this time. */
const WRITE_AFTER = 600

/**
 * Keeps under a key what changes with every stroke; `value` gives it, undefined when there is nothing to keep. `failed`
 * hears that it could not be written.
 */
export function keepWriting(key: string, value: () => unknown, failed?: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  /** JSON of what lies there; null: nobody knows. */
  let written: string | undefined | null = null
  let over = false
  let refused = false
  async function now(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    const given = value()
    const text = JSON.stringify(given)
    if (over || text === written) return
    written = text
    const done = await (given === undefined ? kept.remove(key) : kept.set(key, given))
    refused = !done && given !== undefined
    if (done) return
    written = null
    if (given !== undefined && !over) failed?.()
  }
  return {
    /** Something changed. */
    changed: () => void (timer ??= setTimeout(now, WRITE_AFTER)),
    /** At once: the app may go at any time from here on. Resolves when it is on the disk. */
    now,
    /** There was no room for the last of it. */
    isRefused: () => refused,
    /** It was saved or given up; nothing is kept from here on. */
    drop(): Promise<boolean> {
      over = true
      clearTimeout(timer)
      return kept.remove(key)
    },
  }
}
