/*
 * The phone database in memory, for unit tests:
 * vi.mock('@/platform/db', async () => ({
 *   database: await (await import('@/platform/db.memory')).openMemoryDatabase(),
 * }))
 */
import sqlite3InitModule from '@sqlite.org/sqlite-wasm'
import { SqliteEngine, openDatabaseCopyInMemory } from './db.engine'
import { toBindable } from './db.values'
import type { Database } from './types'

export async function openMemoryDatabase(file?: Uint8Array): Promise<Database> {
  // Turn off the library's own error output, because callers get these errors anyway.
  Object.assign(globalThis, { sqlite3ApiConfig: { warn() {}, error() {} } })
  const sqlite3 = await sqlite3InitModule()
  const engine = new SqliteEngine(
    sqlite3,
    file ? openDatabaseCopyInMemory(sqlite3, file) : new sqlite3.oo1.DB(':memory:'),
  )
  return {
    ready: Promise.resolve(true),
    run: async (s) => engine.run(toBindable(s)),
    batch: async (list) => engine.batch(list.map(toBindable)),
  }
}
