import sqlite3InitModule from '@sqlite.org/sqlite-wasm'
import type { Database } from '../../src/platform/types'
import { median, type Measure } from './bench'

declare const database: Database

const count = 10_000

async function shippedFile(): Promise<Buffer> {
  const sqlite3 = await sqlite3InitModule()
  const db = new sqlite3.oo1.DB(':memory:')
  db.exec('create table whole (x); insert into whole values (1)')
  const file = sqlite3.capi.sqlite3_js_db_export(db.pointer!)
  db.close()
  return Buffer.from(file)
}

const rows: Measure = async ({ server, open, report }) => {
  const file = await shippedFile()
  server.on('GET', '/tests/harness/shipped.db', () => ({ raw: file }))
  const { page } = await open()
  await page.goto(`${server.origin}/tests/harness/data.html`)
  await page.waitForFunction(() => 'database' in window)
  await page.evaluate(() => database.run({ sql: 'create table big (id integer primary key, name text, place text)' }))
  const insert = await page.evaluate(async (count) => {
    const statements = Array.from({ length: count }, (_, i) => ({
      sql: 'insert into big (name, place) values (?, ?)',
      values: [`滑坡${i}`, `四川省成都市都江堰市${i % 50}村`],
    }))
    const start = performance.now()
    const ran = await database.batch(statements)
    if (!ran.ok) throw new Error(ran.error)
    return performance.now() - start
  }, count)
  report('10,000 local rows inserted in one batch', insert, 'ms')

  const next = await median(5, () =>
    page.evaluate(async (count) => {
      const start = performance.now()
      for (let from = 0; from < count; from += 500) {
        const ran = await database.run({ sql: 'select * from big order by name limit 10 offset ?', values: [from] })
        if (!ran.ok || ran.rows.length !== 10) throw new Error('a page is missing')
      }
      return (performance.now() - start) / (count / 500)
    }, count),
  )
  report('one page of ten out of them, sorted', next, 'ms')
}

export default rows
