import { localCalls } from '@/common/uncalled/localCalls'
import { database, setUpDatabase } from '@/platform/db'
import { messages } from '@/platform/messages'
import type { Database } from '@/platform/types'
import { db, makeDb } from './db'
import { EXTRA } from './localRecords'
import { indexesOf, workTables } from './tableDefinitions'

/** On the screen, or waiting for it: a full phone refuses one statement after the other. */
const told = new Set<string>()
async function report(text: string): Promise<void> {
  if (told.has(text)) return
  told.add(text)
  await messages.dialog({ title: '提示', text, cancel: false })
  told.delete(text)
}

/** Puts the phone's tables in place. */
export const localCommon = {
  initDataBase(): void {
    localCommon.coverDataBase()
  },
  /** The shipped file goes into place when there is none; then come the missing tables and columns. */
  coverDataBase(): void {
    setUpDatabase({
      name: `${db.dbname}.db`,
      shipped: `static/res/${db.dbname}.db`,
      complete: 'select 1 from shipped_complete',
      prepare: localCommon.initDataTable,
      report: (text) => void report(text),
    })
  },
  async initDataTable(base: Database = database): Promise<void> {
    const on = makeDb(base)
    // One question in place of hundreds of statements: at nearly every start all is there.
    const found = await base.run({
      sql: `select lower(t.name) as name, group_concat(upper(c.name)) as columns
        from sqlite_master t join pragma_table_info(t.name) c where t.type = 'table' group by t.name`,
    })
    const tables = new Map(found.ok ? found.rows.map(({ name, columns }) => [name, columns.split(',')]) : [])
    for (const { name, DTO } of workTables) {
      const there = tables.get(name.toLowerCase())
      // A phone that has had the app for long has the columns of its time.
      const missing = there ? Object.keys(DTO).filter((column) => !there.includes(column.toUpperCase())) : []
      if (there && !missing.length) continue
      if (!there) await on.initTable(name, DTO, undefined, true)
      const added = missing.map((column) => `ALTER TABLE ${name} ADD ${column} varchar(255)`)
      await base.batch([...added, ...indexesOf(name, DTO)].map((sql) => ({ sql })))
    }
    await base.run({ sql: EXTRA })
  },

  ...localCalls,
}
