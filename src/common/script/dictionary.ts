import type { Dictionary } from '@/common/types'
import { storage } from '@/platform/storage'
import type { Dictionaries } from './userLogin'

const KEY = 'dataItem'

interface StoredReply {
  /** `true` if the dictionaries come from the server. Those from the shipped database lack this field. */
  Success?: boolean
  Result?: Dictionaries
}
let cached: StoredReply | undefined
/** Reads the dictionaries from the storage only once: the text is long, and lists look up a name for every row. */
const storedReply = (): StoredReply => (cached ??= storage.get(KEY) || {})
const storedDictionaries = (): Dictionaries => storedReply().Result ?? {}

export const dictionary: Dictionary = {
  options: (code) => Object.entries(storedDictionaries()[code] ?? {}).map(([key, value]) => ({ key, value })),
  name: (code, key) => storedDictionaries()[code]?.[String(key ?? '')] ?? '',
  names: (code, keys) =>
    String(keys ?? '')
      .split(',')
      .map((key) => dictionary.name(code, key.trim()))
      .filter(Boolean)
      .join(','),
}

/**
 * Whether any dictionary has an entry. If the server refused the request, `lists` contains texts in place of
 * dictionaries.
 */
const hasEntries = (lists: Dictionaries) =>
  Object.values(lists).some((list) => list instanceof Object && Object.keys(list).length)

export const hasDictionaries = () => hasEntries(storedDictionaries())
/** Whether the phone has the server's dictionaries, not only those of the shipped database. */
export const hasServerDictionaries = () => hasDictionaries() && Boolean(storedReply().Success)

/** Stores the dictionaries from a response. Returns `false` if the response has no `Result`. */
export function storeDictionaries(reply: StoredReply | undefined): boolean {
  if (typeof reply?.Result !== 'object' || !reply.Result) return false
  // If all dictionaries in the response are empty, keep the stored ones.
  if (!hasEntries(reply.Result)) return true
  cached = reply
  try {
    storage.set(KEY, reply)
  } catch {
    // Storage is full. The app uses these dictionaries until it closes, and requests them again at the next start.
  }
  return true
}

/**
 * Loads the dictionaries of the shipped database, for a phone that has received none from the server yet. Returns
 * whether the phone has dictionaries now.
 */
export async function loadShippedDictionaries(): Promise<boolean> {
  const { database } = await import('@/platform/db')
  const found = await database.run({
    sql: `SELECT i.F_ITEMCODE AS code, d.F_ITEMVALUE AS value, d.F_ITEMNAME AS name
          FROM BASE_DATAITEM i JOIN BASE_DATAITEMDETAIL d ON d.F_ITEMID = i.F_ITEMID ORDER BY d.rowid`,
  })
  if (!found.ok || !found.rows.length) return false
  const Result: Dictionaries = {}
  for (const { code, value, name } of found.rows) (Result[code] ??= {})[value] = name
  // Don't overwrite the server's dictionaries, which may have arrived meanwhile.
  return hasDictionaries() || storeDictionaries({ Result })
}
