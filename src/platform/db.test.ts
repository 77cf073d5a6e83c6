import sqlite3InitModule from '@sqlite.org/sqlite-wasm'
import { beforeEach, describe, expect, it } from 'vitest'
import { isIntact, openDatabaseCopyInMemory, rebuildDatabase, fileFailureOf } from './db.engine'
import { openMemoryDatabase } from './db.memory'
import type { Database, SqlResult, Row } from './types'

const rows = (r: SqlResult): Row[] => {
  if (!r.ok) throw new Error(r.error)
  return r.rows
}

describe('statements', () => {
  let db: Database
  beforeEach(async () => {
    db = await openMemoryDatabase()
    await db.run({ sql: 'create table t (id integer primary key, name varchar(255) unique)' })
  })

  it('a value with quotes and SQL is stored unchanged, and a statement returns the number of changed rows', async () => {
    const name = `it's "x"; drop table t; --`
    expect(await db.run({ sql: 'insert into t (name) values (?)', values: [name] })).toMatchObject({ changes: 1 })
    expect(rows(await db.run({ sql: 'select name from t where name = ?', values: [name] }))).toEqual([{ name }])
    expect(await db.run({ sql: 'update t set name = 1 where id = 99' })).toMatchObject({ ok: true, changes: 0 })
  })

  it('if one statement of a batch fails, the other statements of the batch are undone', async () => {
    const insert = (name: string) => ({ sql: 'insert into t (name) values (?)', values: [name] })
    expect(await db.batch([insert('a'), insert('b'), insert('a')])).toMatchObject({ ok: false })
    expect(rows(await db.run({ sql: 'select * from t' }))).toEqual([])
    expect(await db.batch([insert('a'), insert('b')])).toMatchObject({ ok: true, changes: 2 })
  })

  it('a statement that leaves a transaction open is refused', async () => {
    expect(await db.run({ sql: 'begin' })).toMatchObject({ ok: false })
    expect(await db.batch([{ sql: "insert into t (name) values ('a')" }])).toMatchObject({ ok: true })
  })

  it('if a column is added to a table, a query that has run before also returns the new column', async () => {
    const select = { sql: 'select * from t' }
    await db.run({ sql: "insert into t (name) values ('a')" })
    await db.run(select)
    await db.run({ sql: 'alter table t add more' })
    expect(rows(await db.run(select))).toEqual([{ id: 1, name: 'a', more: null }])
  })
})

describe('a broken file', async () => {
  const sqlite3 = await sqlite3InitModule()
  const complete = 'select 1 from whole'
  const fileOf = (...sql: string[]) => {
    const db = new sqlite3.oo1.DB(':memory:')
    sql.forEach((s) => db.exec(s))
    const bytes = sqlite3.capi.sqlite3_js_db_export(db.pointer!)
    db.close()
    return bytes
  }
  const shipped = [
    'create table region (code)',
    "insert into region values ('new')",
    'create table work (id integer primary key autoincrement, text)',
    'create table whole (x)',
    'insert into whole values (1)',
  ]
  const fill = `with recursive n(i) as (select 1 union all select i + 1 from n where i < 400)
    insert into work (text) select printf('%0300d', i) from n`
  const used = [...shipped, "update region set code = 'old'", 'create table own (text)', "insert into own values ('x')"]

  it('an `InvalidStateError`, which some browsers throw when the phone is full, is not reported as a broken file', () => {
    expect(fileFailureOf(sqlite3, new DOMException('state had changed', 'InvalidStateError'))).toBe('full')
  })

  it.each([
    ['cut short', (b: Uint8Array) => b.subarray(0, b.length - 12 * 4096 + 100), 250, 399],
    // The rows before and after the unreadable part are rescued.
    ['overwritten in the middle', (b: Uint8Array) => b.slice().fill(7, 20 * 4096, 21 * 4096), 370, 399],
    ['no database at all', () => new Uint8Array(5000).fill(65), 0, 0],
    ['empty', () => new Uint8Array(0), 0, 0],
  ])(
    'a database file that is %s is detected as broken, and its readable rows are rescued',
    (_, harm, atLeast, atMost) => {
      const broken = harm(fileOf(...used, fill))
      const db = broken.length ? openDatabaseCopyInMemory(sqlite3, broken) : undefined
      expect(db ? isIntact(db, complete, true) : false).toBe(false)
      db?.close()

      const made = rebuildDatabase(sqlite3, fileOf(...shipped), broken)
      expect(made.rows).toBeGreaterThanOrEqual(atLeast)
      expect(made.rows).toBeLessThanOrEqual(atMost)
      const fresh = openDatabaseCopyInMemory(sqlite3, made.bytes)
      expect(isIntact(fresh, complete, true)).toBe(true)
      expect(fresh.selectValue('select code from region')).toBe('new')
      if (atLeast) {
        expect(fresh.selectValue('select text from own')).toBe('x')
        expect(Number(fresh.selectValue('select max(cast(text as int) = id) from work'))).toBe(1)
      }
      fresh.close()
    },
  )
})
