import type { Dictionary } from '@/common/types'
import { storage } from '@/platform/storage'
import type { Dictionaries } from './userLogin'

const KEY = 'dataItem'

interface Kept {
  /** Said by the server only: what lacks it came out of the shipped database. */
  Success?: boolean
  Result?: Dictionaries
}
let known: Kept | undefined
/** Read once: the text is long, and lists ask for a name in every row. */
const kept = (): Kept => (known ??= storage.get(KEY) || {})
const all = (): Dictionaries => kept().Result ?? {}

export const dictionary: Dictionary = {
  options: (code) => Object.entries(all()[code] ?? {}).map(([key, value]) => ({ key, value })),
  name: (code, key) => all()[code]?.[String(key ?? '')] ?? '',
  names: (code, keys) =>
    String(keys ?? '')
      .split(',')
      .map((key) => dictionary.name(code, key.trim()))
      .filter(Boolean)
      .join(','),
}

/** Words of a refusal are no lists. */
const hasEntries = (lists: Dictionaries) =>
  Object.values(lists).some((list) => list instanceof Object && Object.keys(list).length)

export const hasDictionaries = () => hasEntries(all())
/** Those of the shipped database only stand in for the server's. */
export const hasServersDictionaries = () => hasDictionaries() && Boolean(kept().Success)

/** Takes the server's dictionaries as they came. */
export function keepDictionaries(answer: Kept | undefined): boolean {
  if (typeof answer?.Result !== 'object' || !answer.Result) return false
  // An answer without any entry takes nothing away.
  if (!hasEntries(answer.Result)) return true
  known = answer
  try {
    storage.set(KEY, answer)
  } catch {
    // No room: they serve until the app closes, and come again at the next start.
  }
  return true
}

/** Out of the shipped database, for a phone that does not have the server's yet. */
export async function localDictionaries(): Promise<boolean> {
  const { database } = await import('@/platform/db')
  const found = await database.run({
    sql: `SELECT i.F_ITEMCODE AS code, d.F_ITEMVALUE AS value, d.F_ITEMNAME AS name
          FROM BASE_DATAITEM i JOIN BASE_DATAITEMDETAIL d ON d.F_ITEMID = i.F_ITEMID ORDER BY d.rowid`,
  })
  if (!found.ok || !found.rows.length) return false
  const Result: Dictionaries = {}
  for (const { code, value, name } of found.rows) (Result[code] ??= {})[value] = name
  // The server's may have come meanwhile.
  return hasDictionaries() || keepDictionaries({ Result })
}
