/* What must outlive the app: drafts, hand-overs, what waits for sending. It lies in the device's database, since
   browsers write their own storage late, and an empty battery then takes the last minute with it. */
import { database } from './db'
import { early, wasMade } from './db.made'
import type { Database, Row, Statement } from './types'

const TABLE: Statement = { sql: 'create table if not exists kept (key text primary key, value text) without rowid' }
const WITH_PREFIX = 'substr(key, 1, length(?1)) = ?1'

/** `first`: holds what is kept until the database is there for the first time; then nobody waits for it. */
export function makeKept(db: Database, first?: typeof early) {
  const ask = async (sql: string, ...values: unknown[]): Promise<Row[] | undefined> => {
    const ran = await db.batch([TABLE, { sql, values }])
    return ran.ok ? ran.rows : undefined
  }
  return {
    async get<T>(key: string): Promise<T | undefined> {
      const waiting = first?.get(key)
      if (waiting !== undefined) return waiting as T
      if (first && !(await wasMade())) return undefined
      const found = await ask('select value from kept where key = ?', key)
      return found?.length ? (JSON.parse(found[0]!.value) as T) : undefined
    },
    /** As JSON. Resolves when it is on the disk; false: it could not be written. Later calls never overtake earlier ones. */
    async set(key: string, value: unknown): Promise<boolean> {
      if (first && !(await wasMade())) first.set(key, value)
      const done = !!(await ask('insert or replace into kept values (?, ?)', key, JSON.stringify(value ?? null)))
      if (done) first?.set(key)
      return done
    },
    async remove(key: string): Promise<boolean> {
      first?.set(key)
      return !!(await ask('delete from kept where key = ?', key))
    },
    keys: async (prefix = ''): Promise<string[]> =>
      (await ask(`select key from kept where ${WITH_PREFIX} order by key`, prefix))?.map(({ key }) => key) ?? [],
    /** All whose keys begin so. */
    clear: async (prefix: string): Promise<boolean> => !!(await ask(`delete from kept where ${WITH_PREFIX}`, prefix)),
  }
}
/** Framed web pages make their own over the database of their bridge. */
export const kept = makeKept(database, early)

/** While somebody types without a pause there is still one write in this time. */
const WRITE_AFTER = 600

/** Keeps under a key what changes with every stroke; `value` gives it, undefined when there is nothing to keep. */
export function keepWriting(key: string, value: () => unknown, on = kept) {
  let timer: ReturnType<typeof setTimeout> | undefined
  /** JSON of what lies there; null: nobody knows. */
  let written: string | undefined | null = null
  let over = false
  async function now(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    const given = value()
    const text = JSON.stringify(given)
    if (over || text === written) return
    written = text
    const done = await (given === undefined ? on.remove(key) : on.set(key, given))
    if (!done) written = null
  }
  return {
    /** Something changed. */
    changed: () => void (timer ??= setTimeout(now, WRITE_AFTER)),
    /** At once: the app may go at any time from here on. Resolves when it is on the disk. */
    now,
    /** It was saved or given up; nothing is kept from here on. */
    drop(): Promise<boolean> {
      over = true
      clearTimeout(timer)
      return on.remove(key)
    },
  }
}
