import { execSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, join, normalize } from 'node:path'
import { expect, test } from '@playwright/test'
import type { Page } from '@playwright/test'
import sqlite3InitModule from '@sqlite.org/sqlite-wasm'
import type { Database, Row } from '../src/platform/types'

declare const database: Database

let dist = process.env.QELVORA_DIST ?? ''
const types: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.wasm': 'application/wasm',
  '.css': 'text/css',
}

let shipped: Uint8Array
let server: Server
let address: string

test.beforeAll(async ({}, info) => {
  if (!dist) {
    dist = `dist-data-${info.workerIndex}`
    execSync('npx vite build', { env: { ...process.env, QELVORA_HARNESS: '1', QELVORA_DIST: dist }, stdio: 'ignore' })
  }
  const sqlite3 = await sqlite3InitModule()
  const db = new sqlite3.oo1.DB(':memory:')
  db.exec(
    "create table region (code); insert into region values ('510000'); create table whole (x); insert into whole values (1)",
  )
  shipped = sqlite3.capi.sqlite3_js_db_export(db.pointer!)
  db.close()
  server = createServer((q, r) => {
    const path = normalize(decodeURIComponent(q.url!.split('?')[0]))
    if (path.endsWith('shipped.db')) return void r.end(shipped)
    if (path.endsWith('.txt')) return void r.writeHead(200, { 'content-type': 'text/plain' }).end('-')
    try {
      const file = readFileSync(join(dist, path))
      r.writeHead(200, { 'content-type': types[extname(path)] ?? 'application/octet-stream' }).end(file)
    } catch {
      r.writeHead(404).end()
    }
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/tests/harness/data.html`
})
test.afterAll(() => new Promise((done) => server.close(done)))

const run = (page: Page, sql: string, values: unknown[] = []) =>
  page.evaluate(([sql, values]) => database.run({ sql, values }), [sql, values] as const)
const rows = async (page: Page, sql: string): Promise<Row[]> => {
  const ran = await run(page, sql)
  if (!ran.ok) throw new Error(ran.error)
  return ran.rows
}

test('rows outlive a reload, also one in the middle of a batch', async ({ page }) => {
  await page.goto(address)
  // Asked before the set-up is through: the statement waits for it.
  expect(await run(page, 'insert into made (text) values (?)', ['一'])).toMatchObject({ ok: true, changes: 1 })
  expect(await rows(page, 'select code from region')).toEqual([{ code: '510000' }])
  await page.evaluate(() => {
    const insert = { sql: 'insert into made (text) values (?)', values: ['x'.repeat(2000)] }
    void database.batch(Array.from({ length: 20000 }, () => insert))
  })
  await page.reload()
  const [{ n }] = await rows(page, 'select count(*) as n from made')
  expect([1, 20001]).toContain(n)
})

test('ten thousand rows in one batch, then paged', async ({ page }) => {
  await page.goto(address)
  await run(page, 'select 1')
  const seen = await page.evaluate(async () => {
    const columns = Array.from({ length: 60 }, (_, i) => `c${i}`)
    await database.run({ sql: `create table big (id integer primary key, ${columns.join()})` })
    const sql = `insert into big (${columns.join()}) values (${columns.map(() => '?').join()})`
    const made = await database.batch(
      Array.from({ length: 10000 }, (_, n) => ({ sql, values: columns.map((c) => `${c}-${n}`) })),
    )
    const paged = await database.run({ sql: 'select * from big order by id desc limit 10 offset 5000' })
    return [made.ok && made.changes, paged.ok && paged.rows[0].c0]
  })
  expect(seen).toEqual([10000, 'c0-4999'])
})

test('a second window asks first, and the first may come back', async ({ context }) => {
  const first = await context.newPage()
  await first.goto(address)
  await run(first, "insert into made (text) values ('first')")
  const second = await context.newPage()
  await second.goto(address)
  const notice = (page: Page) => page.getByRole('alertdialog', { name: '应用已在其他窗口打开' })
  await expect(notice(second)).toBeVisible()
  expect(await run(first, "insert into made (text) values ('still mine')")).toMatchObject({ ok: true })

  await second.getByRole('button', { name: '在此使用' }).click()
  await expect(notice(first)).toBeVisible()
  await expect(notice(second)).toBeHidden()
  expect(await rows(second, 'select text from made')).toEqual([{ text: 'first' }, { text: 'still mine' }])

  // What the covered window still wants to write waits for its return.
  const late = run(first, "insert into made (text) values ('late')")
  await second.close()
  await expect(notice(first)).toBeHidden()
  expect(await late).toMatchObject({ ok: true })
})

test('a file cut short is rebuilt, its rows and the file itself are kept', async ({ page }) => {
  await page.goto(address)
  await page.evaluate(() =>
    database.batch(
      Array.from({ length: 300 }, (_, n) => ({
        sql: 'insert into made (text) values (?)',
        values: [`${n}-`.repeat(90)],
      })),
    ),
  )
  // Another page of the same address: the worker lets go of the file.
  await page.goto(address.replace('tests/harness/data.html', 'shipped.txt'))
  const cut = await page.evaluate(async () => {
    const root = await navigator.storage.getDirectory()
    const pool = await (await root.getDirectoryHandle('.database')).getDirectoryHandle('.opaque')
    let biggest: FileSystemFileHandle | undefined
    let size = 0
    for await (const handle of (pool as unknown as { values(): AsyncIterable<FileSystemFileHandle> }).values()) {
      const file = await handle.getFile()
      if (file.size > size) [biggest, size] = [handle, file.size]
    }
    const out = await biggest!.createWritable({ keepExistingData: true })
    await out.truncate(size - 30000)
    await out.close()
    return size
  })
  expect(cut).toBeGreaterThan(60000)

  await page.goto(address)
  const [{ n }] = await rows(page, 'select count(*) as n from made')
  expect(n).toBeGreaterThan(100)
  expect(n).toBeLessThan(300)
  await expect(page.locator('#report')).toHaveText(new RegExp(`已损坏.*找回 ${n} 条记录.*_doc/test.broken-\\d+.db`))
})

test('a full disk is told, and what was there stays', async ({ page, context }) => {
  await page.goto(address)
  await run(page, "insert into made (text) values ('kept')")
  const devtools = await context.newCDPSession(page)
  const origin = new URL(address).origin
  await devtools.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 2_000_000 })
  const ran = await run(page, 'insert into made (text) values (zeroblob(9000000))')
  expect(ran).toMatchObject({ ok: false, error: expect.stringContaining('存储空间不足') })
  await expect(page.locator('#report')).toContainText('存储空间不足')
  await devtools.send('Storage.overrideQuotaForOrigin', { origin })
  expect(await rows(page, 'select text from made')).toEqual([{ text: 'kept' }])
  expect(await run(page, "insert into made (text) values ('again')")).toMatchObject({ ok: true })
})
