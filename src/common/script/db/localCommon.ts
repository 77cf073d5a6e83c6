import { localCalls } from '@/common/uncalled/localCalls'
import { database, configureDatabase } from '@/platform/db'
import { messages } from '@/platform/messages'
import type { Database } from '@/platform/types'
import { db, makeDb } from './db'
import { CREATE_LOCAL_EXTRA_SQL } from './localRecords'
import { indexStatements, tablesExceptUser } from './tableDefinitions'

/**
 * Messages that are open or waiting to be shown. If the phone's storage is full, every statement fails with the same
 * message. The user should see this message only once.
 */
const openMessages = new Set<string>()
async function report(text: string): Promise<void> {
  if (openMessages.has(text)) return
  openMessages.add(text)
  await messages.dialog({ title: '提示', text, cancel: false })
  openMessages.delete(text)
}

/** Sets up the phone database. */
export const localCommon = {
  initDataBase(): void {
    localCommon.coverDataBase()
  },
  /** Installs the shipped database if the phone has none, then adds missing tables and columns. */
  coverDataBase(): void {
    configureDatabase({
      name: `${db.dbname}.db`,
      shippedUrl: `static/res/${db.dbname}.db`,
      completenessQuery: 'select 1 from shipped_complete',
      prepare: localCommon.initDataTable,
      report: (text) => void report(text),
    })
  },
  async initDataTable(base: Database = database): Promise<void> {
    const localDb = makeDb(base)
    // Find out with one query which tables and columns are missing. At nearly every start nothing is missing, so this
    // query replaces hundreds of statements.
    const found = await base.run({
      sql: `select lower(t.name) as name, group_concat(upper(c.name)) as columns
        from sqlite_master t join pragma_table_info(t.name) c where t.type = 'table' group by t.name`,
    })
    const tables = new Map(found.ok ? found.rows.map(({ name, columns }) => [name, columns.split(',')]) : [])
    for (const { name, DTO } of tablesExceptUser) {
      const existing = tables.get(name.toLowerCase())
      // Columns that the app has gained since this phone's tables were created.
      const missing = existing ? Object.keys(DTO).filter((column) => !existing.includes(column.toUpperCase())) : []
      if (existing && !missing.length) continue
      if (!existing) await localDb.initTable(name, DTO, undefined, true)
      const added = missing.map((column) => `ALTER TABLE ${name} ADD ${column} varchar(255)`)
      await base.batch([...added, ...indexStatements(name, DTO)].map((sql) => ({ sql })))
    }
    await base.run({ sql: CREATE_LOCAL_EXTRA_SQL })
  },

  ...localCalls,
}
