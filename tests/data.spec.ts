/* Tests of the phone database and of the files on the phone. */
import type { Page, Route } from '@playwright/test'
import type { Database, Files, Row, SecretStore } from '../src/platform/types'
import { expect, test } from './fixture'

/**
 * These objects are globals of the test page, not of the test process. They exist only inside
 * functions that run in the browser, such as those given to `page.evaluate`.
 */
declare const database: Database
declare const files: Files
declare const secret: SecretStore
declare const localCommon: (typeof import('../src/common/script/db/localCommon'))['localCommon']

const address = '/tests/harness/data.html'
/**
 * The inner function runs in the browser and can't see variables of the test, so the statement and
 * its values are handed over as an argument. A failed statement comes back as `ok: false` with an
 * error text, which a test can compare.
 */
const run = (page: Page, sql: string, values: unknown[] = []) =>
  page.evaluate(([sql, values]) => database.run({ sql, values }), [sql, values] as const)
/**
 * For queries that have to succeed. It turns a failed result into an exception, so that the test
 * stops with the message of the database.
 */
const rows = async (page: Page, sql: string): Promise<Row[]> => {
  const ran = await run(page, sql)
  if (!ran.ok) throw new Error(ran.error)
  return ran.rows
}
const note = "insert into tbl_hc (HCYJ) values ('一')"
const notes = 'select HCYJ from tbl_hc order by id'

// Naming the `app` fixture makes Playwright set it up before the page opens, although its value
// isn't used here.
test.beforeEach(async ({ page, app: _ }) => void (await page.goto(address)))

test('if a reload interrupts a batch of SQL statements, either all statements of the batch take effect or none', async ({
  page,
}) => {
  // The database is still being set up. The statement has to wait until that is finished.
  expect(await run(page, note)).toMatchObject({ ok: true, changes: 1 })
  // The regions show that the setup has filled the database, and that the early statement didn't
  // go into an empty one.
  const [{ n: regions }] = await rows(page, "select count(*) as n from lr_base_area where F_PARENTID = '510181'")
  expect(regions).toBeGreaterThan(5)
  // `void` leaves the batch unawaited, so `evaluate` returns while it is still running. The 20000
  // rows of 2000 characters are 40 million characters, which gives the reload time to interrupt
  // the batch.
  await page.evaluate(() => {
    const insert = { sql: 'insert into tbl_hc (HCYJ) values (?)', values: ['x'.repeat(2000)] }
    void database.batch(Array.from({ length: 20000 }, () => insert))
  })
  await page.reload()
  const [{ n }] = await rows(page, 'select count(*) as n from tbl_hc')
  // One row was there before. So 1 means that nothing of the batch was stored, and 20001 means
  // that all of it was. A number in between would be a batch that was stored in part.
  expect([1, 20001]).toContain(n)
})

test.describe('right after the app was closed', () => {
  // The test starts a worker that locks a file, like an app that is still closing. The security policy of the page
  // would forbid this worker, so the test turns the policy off.
  test.use({ bypassCSP: true })

  test('if the closed app still locks the database file for a moment, no row is lost after the restart', async ({
    page,
  }) => {
    expect(await run(page, note)).toMatchObject({ ok: true })
    // An init script runs on each load before the scripts of the page, so the competing worker is
    // started before the app asks for its database.
    await page.addInitScript(() => {
      async function hold() {
        const root = await navigator.storage.getDirectory()
        const folder = await (await root.getDirectoryHandle('.database')).getDirectoryHandle('.opaque')
        const file = (await folder.values().next()).value as FileSystemFileHandle
        // For two seconds, the worker takes the file and lets it go again and again. A sync access
        // handle locks its file, so the app can't open the file in the meantime. If the app has
        // the file, the attempt fails, and the worker ignores that and tries again.
        for (const end = Date.now() + 2000; Date.now() < end;)
          await file.createSyncAccessHandle().then(
            (held) => held.close(),
            () => undefined,
          )
      }
      // The function is turned into source text for the worker, so `hold` must not use variables
      // from outside its own body.
      new Worker(URL.createObjectURL(new Blob([`(${hold})()`])))
    })
    // Reload several times, because the result depends on the moment at which the file is unlocked.
    for (let starts = 6; starts; starts--) {
      await page.reload()
      expect(await rows(page, notes)).toEqual([{ HCYJ: '一' }])
    }
  })
})

test('the phone database contains the regions and the code lists', async ({ page }) => {
  // Wraps the callback of `getXZQH` in a promise. The condition is a piece of SQL that begins with
  // "and", and `values` fill its placeholders in order.
  const names = (condition: string, values: string[]) =>
    page.evaluate(
      ([condition, values]) =>
        new Promise<string[]>((done) =>
          localCommon.getXZQH(condition, values, (found) => done(found.map((r) => r.F_AREANAME))),
        ),
      [condition, values] as const,
    )
  // `substr` counts from 1, so this compares the third and later digits. The code 110000 leaves
  // '0000' and is a province, whereas 110100 leaves '0100' and isn't.
  const provinces = await names("and substr(F_AREACODE, 3) = '0000'", [])
  expect([provinces.length, provinces[0]]).toEqual([34, '北京市'])
  // Municipalities such as Beijing need an artificial city, because the user chooses province, city and district.
  expect(await names("and substr(F_AREACODE, 5) = '00' and F_PARENTID = ?", ['110000'])).toEqual(['市辖区'])
  // The code 110100 belongs to the artificial city, so the districts of Beijing are found below it
  // and not directly below 110000.
  expect(await names('and F_PARENTID = ?', ['110100'])).toContain('朝阳区')
  const items = (code: string) =>
    page.evaluate((code) => new Promise((done) => localCommon.getDataItem(code, done)), code)
  expect(await items('DISASTERLEVEL')).toHaveLength(4)
  // An unknown code still has to call back, with an empty list. Otherwise this promise would stay
  // pending until the test times out.
  expect(await items('none')).toEqual([])
})

test('the phone database can store ten thousand rows in one call, and read them page by page', async ({ page }) => {
  const seen = await page.evaluate(async () => {
    const sql = 'insert into tbl_hc (GUID, HCYJ, HCR, LOCATION) values (?, ?, ?, ?)'
    const made = await database.batch(
      Array.from({ length: 10000 }, (_, n) => ({ sql, values: [`${n}`, '同意', `人${n}`, '都江堰市'] })),
    )
    // The newest row comes first and has n = 9999. Skipping 5000 rows leads to n = 4999, so the
    // first row of this page must be '人4999'.
    const paged = await database.run({ sql: 'select * from tbl_hc order by id desc limit 10 offset 5000' })
    return [made.ok && made.changes, paged.ok && paged.rows[0].HCR]
  })
  expect(seen).toEqual([10000, '人4999'])
})

test('if the app is already open in another window, a new window asks the user before it deactivates the first window', async ({
  page: first,
  context,
}) => {
  // Run a statement first, so that this window has the database open before the second window asks
  // for it.
  await run(first, note)
  const second = await context.newPage()
  await second.goto(address)
  const notice = (page: Page) => page.getByRole('alertdialog', { name: '应用已在其他窗口打开' })
  await expect(notice(second)).toBeVisible()
  // As long as the user hasn't answered the question in the second window, the first window keeps
  // the database and can still write.
  expect(await run(first, note.replace('一', '二'))).toMatchObject({ ok: true })

  await second.getByRole('button', { name: '在此使用' }).click()
  await expect(notice(first)).toBeVisible()
  await expect(notice(second)).toBeHidden()
  // The second window must find both rows, including the one that the first window wrote while the
  // question was open.
  expect(await rows(second, notes)).toEqual([{ HCYJ: '一' }, { HCYJ: '二' }])

  // A statement in the inactive window waits until that window is active again.
  const delayed = run(first, note.replace('一', '三'))
  // The delayed statement can't be awaited before this, because it finishes only once the first
  // window is active again. Closing the second window has to be enough for that, without a tap by
  // the user.
  await second.close()
  await expect(notice(first)).toBeHidden()
  expect(await delayed).toMatchObject({ ok: true })
})

for (const harm of ['cut short', 'overwritten in the middle'] as const)
  test(`a database file that was ${harm} is repaired offline and keeps all readable rows`, async ({ page, server }) => {
    // The values have 180 to 360 characters, about 98,000 in all. That is more than the damaged
    // part near the end of the file, so some rows are lost and others stay readable.
    await page.evaluate(() =>
      database.batch(
        Array.from({ length: 300 }, (_, n) => ({
          sql: 'insert into tbl_hc (HCYJ) values (?)',
          values: [`${n}-`.repeat(90)],
        })),
      ),
    )
    // Open a URL of the same server that doesn't start the app, so that nothing locks the file.
    await page.goto('/settings.json')
    await page.evaluate(async (harm) => {
      const root = await navigator.storage.getDirectory()
      const pool = await (await root.getDirectoryHandle('.database')).getDirectoryHandle('.opaque')
      // The database is recognised by its size, as the largest file in the folder.
      let biggest: FileSystemFileHandle | undefined
      let size = 0
      for await (const handle of (pool as unknown as { values(): AsyncIterable<FileSystemFileHandle> }).values()) {
        const file = await handle.getFile()
        if (file.size > size) [biggest, size] = [handle, file.size]
      }
      // Without `keepExistingData`, the file would start out empty, and the test would destroy
      // more than it intends. The changes reach the file only when `close()` has finished.
      const out = await biggest!.createWritable({ keepExistingData: true })
      // Either the last 60000 bytes are removed, or 9000 bytes are overwritten from 50000 to 41000
      // bytes before the end. In the second case the size stays the same, so the size can't reveal
      // the damage.
      if (harm === 'cut short') await out.truncate(size - 60000)
      else await out.write({ type: 'write', position: size - 50000, data: new Uint8Array(9000).fill(7) })
      await out.close()
    }, harm)

    // The initial database can't be downloaded from now on, so the repair has to manage with what
    // is on the phone.
    server.fail('uni_name.db', { silent: true })
    await page.goto(address)
    const count = () => run(page, 'select count(HCYJ) as n from tbl_hc')
    // If the middle of the file is damaged, only a statement that reads this part fails. After the failure, the app
    // repairs the file.
    if (harm !== 'cut short') expect(await count()).toMatchObject({ error: expect.stringContaining('已损坏') })
    // A shortened file must already be repaired when this first statement runs. An overwritten
    // file has been repaired after the failed statement above. `n` becomes `false` if the count
    // fails, and then the comparisons below fail too.
    const counted = await count()
    const n = counted.ok && counted.rows[0].n
    expect(n).toBeGreaterThan(50)
    expect(n).toBeLessThan(300)
    // The number in the message must be the number of rows that can really be read afterwards.
    await expect(page.getByText(`找回 ${n} 条记录`)).toBeVisible()
    const storedFiles = await page.evaluate(() => files.list('_doc'))
    // The damaged file isn't deleted. It stays on the phone under a new name that contains a
    // number.
    expect(storedFiles).toEqual([expect.stringMatching(/^uni_name\.broken-\d+\.db$/)])
    // This row must be there after the repair, although the download of the initial database
    // failed.
    expect(await rows(page, 'select count(*) as n from shipped_complete')).toEqual([{ n: 1 }])
  })

for (const [part, file] of [
  ['initial phone database', 'uni_name.db'],
  ['code of the phone database', 'db.worker'],
] as const)
  test(`if the ${part} fails to download, the next SQL statement downloads it again`, async ({
    page,
    context,
    server,
  }) => {
    // Leave the page that was opened before the test. The failure applies to one request only, and
    // this page must not use it up.
    await page.goto('about:blank')
    server.fail(file, { status: 500, times: 1 })
    // A new context has neither stored files nor a cache, so the app really has to download both
    // files.
    const fresh = await (await context.browser()!.newContext()).newPage()
    await fresh.goto(server.origin + address)
    await expect(fresh.getByText('基础数据下载失败，请检查网络后重试。')).toBeVisible()
    // Repeat until it works, because the first statements may still meet the failed download. No
    // reload is allowed to help here.
    await expect(async () => expect(await run(fresh, note)).toMatchObject({ ok: true })).toPass()
    await fresh.context().close()
  })

test('if the phone database crashes, the app says so, and the next SQL statement works', async ({ page }) => {
  await run(page, note)
  // Replaces the message handler inside the worker, so that the next statement causes an uncaught
  // error there instead of an answer.
  await page.workers()[0]!.evaluate(() => {
    self.onmessage = () => {
      throw new Error('out of memory')
    }
  })
  expect(await run(page, note)).toEqual({ ok: false, error: '本地数据库意外中断，请重试。' })
  // The old worker would throw again at each message, so this statement can succeed only in a new
  // worker.
  expect(await run(page, note)).toMatchObject({ ok: true })
})

test('if the disk is full, the app shows an error message and no stored data are lost', async ({
  page,
  context,
  server: { origin },
}) => {
  await run(page, note)
  const devtools = await context.newCDPSession(page)
  // The limit is 4 MB, and the statement and the file below need 9 MB each. So both have to fail,
  // but in different parts of the app: the first in the database worker, the second in the page.
  await devtools.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 4_000_000 })
  const ran = await run(page, 'insert into tbl_hc (HCYJ) values (zeroblob(9000000))')
  expect(ran).toMatchObject({ ok: false, error: expect.stringContaining('存储空间不足') })
  await expect(page.getByText('存储空间不足')).toBeVisible()
  const full = page.evaluate(() => files.write('_doc/big.bin', new Blob([new Uint8Array(9_000_000)])))
  await expect(full).rejects.toThrow('存储空间不足')
  // Without `quotaSize`, the call removes the limit again. The simulated errors that follow
  // therefore don't depend on the real space.
  await devtools.send('Storage.overrideQuotaForOrigin', { origin })
  // A file that an iPhone has closed fails with the same error. But here the file can still be read.
  await page.workers()[0]!.evaluate(() => {
    const { prototype } = FileSystemSyncAccessHandle
    const { write } = prototype
    // Fails exactly once, because it puts the real `write` back before it throws. The statements
    // at the end of the test need a working `write`.
    prototype.write = () => {
      prototype.write = write
      throw new DOMException('Failed to write to file', 'InvalidStateError')
    }
  })
  expect(await run(page, note)).toMatchObject({ ok: false, error: expect.stringContaining('存储空间不足') })
  // The browser reports this error if the whole disk is full, and not only the space that the app may use.
  const writeToFullDisk = page.evaluate(() => {
    const { prototype } = FileSystemFileHandle
    const { createWritable } = prototype
    prototype.createWritable = () => Promise.reject(new DOMException('state had changed', 'InvalidStateError'))
    // `finally` restores the method whether or not the write fails, so that the next step doesn't
    // meet this simulated error again.
    return files.write('_doc/a.bin', new Blob(['a'])).finally(() => (prototype.createWritable = createWritable))
  })
  await expect(writeToFullDisk).rejects.toThrow('存储空间不足')
  // A full iPhone stores only a part of the file and reports no error.
  const writeOnFullPhone = page.evaluate(() => {
    const { prototype } = FileSystemWritableFileStream
    const { write } = prototype
    // Passes on only the first byte of each blob and reports success. Of the two bytes in 'ab' one
    // is stored, so the app has to notice the loss itself.
    prototype.write = function (data) {
      return write.call(this, (data as Blob).slice(0, 1))
    }
    return files.write('_doc/a.bin', new Blob(['ab'])).finally(() => (prototype.write = write))
  })
  await expect(writeOnFullPhone).rejects.toThrow('存储空间不足')
  // None of the failed writes may leave a file behind, not even an incomplete one.
  expect(await page.evaluate(() => files.list('_doc'))).toEqual([])
  expect(await rows(page, notes)).toEqual([{ HCYJ: '一' }])
  expect(await run(page, note)).toMatchObject({ ok: true })
})

test('in a browser where only a worker can write files, a file is stored completely or not at all', async ({
  page,
  context,
  server: { origin },
}) => {
  const isWhole = await page.evaluate(async () => {
    // Removes the method only in the page, because a worker has its own prototypes. The app then
    // has to write the file through a worker.
    Reflect.deleteProperty(FileSystemFileHandle.prototype, 'createWritable')
    // The bytes repeat every 251 values, and 251 doesn't divide a power of two. If the app writes
    // in blocks of such a size, a swapped or repeated block shows: byte 65536 is 25, not 0 like
    // the first byte.
    const video = new Uint8Array(9_000_000).map((_, index) => index % 251)
    await files.write('_doc/video.mp4', new Blob([video]))
    const storedVideo = new Uint8Array(await (await files.read('_doc/video.mp4'))!.arrayBuffer())
    return storedVideo.length === video.length && storedVideo.every((byte, index) => byte === video[index])
  })
  expect(isWhole).toBe(true)
  const devtools = await context.newCDPSession(page)
  // The stored video takes 9 of these 12 MB, so a file of 40 MB can't fit. Only the video may be
  // listed afterwards, without an incomplete second file.
  await devtools.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 12_000_000 })
  const full = page.evaluate(() => files.write('_doc/big.bin', new Blob([new Uint8Array(40_000_000)])))
  await expect(full).rejects.toThrow('存储空间不足')
  expect(await page.evaluate(() => files.list('_doc'))).toEqual(['video.mp4'])
  await devtools.send('Storage.overrideQuotaForOrigin', { origin })
  expect(await page.evaluate(() => files.write('_doc/a.bin', new Blob(['a'])))).toMatchObject({ size: 1 })
})

/**
 * Makes the workers of the database count their calls to files, so that a test can close the files before any call.
 * `openings`: for each of the next workers, how many calls it can make before the phone closes its files. A test can set
 * `callsUntilClosedAgain`, to close the files a second time.
 */
const countFileCalls = (page: Page, openings: number[] = []) =>
  page.route(/db\.worker/, async (route) => {
    const response = await route.fetch()
    // This function is sent to the worker as source text, so it may use only its parameters and
    // the globals of the worker. `scope` is the worker's `self`, through which tests read and set
    // the counters later.
    const count = (scope: { callsUntilClosed?: number; callsUntilClosedAgain?: number }, callsUntilClosed?: number) => {
      const handles: FileSystemSyncAccessHandle[] = []
      Object.assign(scope, { callsUntilClosed, handles })
      const { createSyncAccessHandle } = FileSystemFileHandle.prototype
      // Remembers each opened handle, because closing the files later has to affect all of them at
      // once, as on the phone.
      FileSystemFileHandle.prototype.createSyncAccessHandle = async function () {
        const handle = await createSyncAccessHandle.call(this)
        handles.push(handle)
        return handle
      }
      const prototype = FileSystemSyncAccessHandle.prototype as unknown as Record<
        string,
        (...given: unknown[]) => unknown
      >
      for (const name of ['read', 'write', 'flush', 'truncate', 'getSize']) {
        const call = prototype[name]!
        prototype[name] = function (...given) {
          // The files are closed before the call goes on, so this very call fails. With a counter
          // of 2, two calls pass and the third one finds 0. Without a second closing, the counter
          // then becomes -1 and goes on falling, so it can't reach 0 again. A negative counter
          // therefore tells a test that the files were closed.
          if (scope.callsUntilClosed === 0) {
            handles.forEach((handle) => handle.close())
            scope.callsUntilClosed = scope.callsUntilClosedAgain ?? 0
            scope.callsUntilClosedAgain = undefined
          }
          if (scope.callsUntilClosed !== undefined) scope.callsUntilClosed--
          return call.apply(this, given)
        }
      }
    }
    // The counting code runs before the code of the worker, so that no file is opened uncounted.
    // If `openings` is empty, the second argument becomes `undefined`, and the files stay open
    // until a test sets the counter.
    await route.fulfill({ response, body: `(${count})(self, ${openings.shift()});${await response.text()}` })
  })

for (const way of ['statement', 'batch'] as const)
  test(`if an iPhone closes the database file at any moment of a ${way}, the changes are stored exactly once`, async ({
    page,
  }) => {
    // The change is repeated once for each call to a file that it makes, which needs more than the
    // usual time.
    test.slow()
    await countFileCalls(page)
    // The route affects only workers that are loaded after it, so a reload is needed. The
    // statement after that makes sure that opening the database isn't counted.
    await page.reload()
    await run(page, note)
    const worker = page.workers().at(-1)!
    const change = (n: number) =>
      page.evaluate(
        ([way, n]) => {
          // A batch consists of two inserts and an update of both new rows, which gives 1 + 1 + 2
          // = 4 changes. The column HCR rises with each update, so a repeated update would show as
          // well.
          const insert = { sql: 'insert into tbl_hc (HCYJ, HCR) values (?, 1)', values: [n] }
          const update = { sql: 'update tbl_hc set HCR = HCR + 1 where HCYJ = ?', values: [n] }
          return way === 'batch' ? database.batch([insert, insert, update]) : database.run(insert)
        },
        [way, n] as const,
      )
    let moments = 0
    // Closes the files before the first call, then before the second, and so on. If a change makes
    // 15 calls, the passes 0 to 14 meet a closed file. In pass 15 the counter ends at 0 and not
    // below, so the loop stops after 16 passes.
    for (let callsLeft = -1; callsLeft < 0; moments++) {
      await worker.evaluate((n) => Object.assign(self, { callsUntilClosed: n }), moments)
      expect(await change(moments), `closed before call ${moments}`).toMatchObject({
        ok: true,
        changes: way === 'batch' ? 4 : 1,
      })
      callsLeft = await worker.evaluate(() => (self as unknown as { callsUntilClosed: number }).callsUntilClosed)
    }
    // If the calls weren't counted, the loop would end after its first pass. This makes sure that
    // many moments were really tried.
    expect(moments).toBeGreaterThan(10)
    // Read the rows after a restart, so that the result comes from the file and not from the
    // memory of the worker.
    await page.reload()
    const stored = 'select HCR, count(*) as number from tbl_hc where HCR > 0 group by HCYJ'
    // Each pass has its own HCYJ and forms one group. A batch leaves two rows with HCR 1 + 1 = 2.
    // A repeated insert would raise `number`, and a repeated update would raise HCR. The first
    // note has no HCR and is left out.
    const expected = way === 'batch' ? { HCR: '2', number: 2 } : { HCR: '1', number: 1 }
    expect(await rows(page, stored)).toEqual(Array(moments).fill(expected))
  })

test('if an iPhone closes the database file a second time while the app repeats a statement, the row is stored exactly once', async ({
  page,
}) => {
  await countFileCalls(page)
  await page.reload()
  await run(page, note)
  const worker = page.workers().at(-1)!
  const insertWithLosses = async (callsUntilClosedAgain: number) => {
    // The counter 0 closes the files before the first call of the statement. The second counter
    // takes over at that moment and already counts the call that fails.
    await worker.evaluate(
      (n) => Object.assign(self, { callsUntilClosed: 0, callsUntilClosedAgain: n }),
      callsUntilClosedAgain,
    )
    expect(await run(page, note)).toMatchObject({ ok: true, changes: 1 })
    return worker.evaluate(() => (self as unknown as { callsUntilClosed: number }).callsUntilClosed)
  }
  // Measures the repetition with a second closing that is too far away to happen. If 970 of 1000
  // calls are left, 30 calls were made, including the failed one. A counter of 30 - 1 = 29 then
  // closes the files again just before the last call.
  const callsOfRepetition = 1000 - (await insertWithLosses(1000))
  // The last calls belong to the commit.
  for (const callsLeft of [1, 2, 3, 4]) await insertWithLosses(callsOfRepetition - callsLeft)
  // One row from the start, one from the measurement and four from the loop make 6. A lost or
  // doubled row would change the number.
  expect(await rows(page, notes)).toHaveLength(6)
})

test('if an iPhone closes the database file while the app opens it, the app opens it again', async ({ page }) => {
  // The route keeps a reference to this array and takes one entry out for each new worker, so
  // entries can still be added before each reload.
  const openings: number[] = []
  await countFileCalls(page, openings)
  // The first opening creates the files, and the other ones open them.
  for (const calls of [0, 12, 30]) {
    openings.push(calls)
    await page.reload()
    expect(await run(page, note), `closed before call ${calls}`).toMatchObject({ ok: true })
  }
  // An empty array shows that each number was used by a worker. Otherwise the passes above might
  // have run without any closed file.
  expect(openings).toEqual([])
  // The app has to open the files again without bothering the user with a dialog.
  await expect(page.getByRole('alertdialog')).toHaveCount(0)
  expect(await rows(page, notes)).toHaveLength(3)
})

test('after an iPhone has closed the database file, the app still recognises a full phone', async ({
  page,
  context,
  server: { origin },
}) => {
  await countFileCalls(page)
  await page.reload()
  await run(page, note)
  await page
    .workers()
    .at(-1)!
    .evaluate(() => Object.assign(self, { callsUntilClosed: 0 }))
  // This statement meets the closed files and succeeds only after they have been opened again. So
  // the check for a full phone below runs on the reopened database.
  expect(await run(page, note)).toMatchObject({ ok: true })
  const devtools = await context.newCDPSession(page)
  await devtools.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 4_000_000 })
  const ran = await run(page, 'insert into tbl_hc (HCYJ) values (zeroblob(9000000))')
  expect(ran).toMatchObject({ ok: false, error: expect.stringContaining('存储空间不足') })
  // One row was stored before the files were closed and one after. The statement that failed for
  // lack of space must not add a row.
  expect(await rows(page, notes)).toHaveLength(2)
})

test('if the phone refuses to open the database file, the app says so in Chinese, and later statements try again', async ({
  page,
}) => {
  // Closes the handles that are open and makes all later attempts to open a file fail in this
  // worker. `handles` is missing if the counting code wasn't loaded into the worker, hence the
  // `?.`.
  const refuse = (scope: { handles?: FileSystemSyncAccessHandle[] }) => {
    scope.handles?.forEach((handle) => handle.close())
    FileSystemFileHandle.prototype.createSyncAccessHandle = () =>
      Promise.reject(new DOMException('The I/O read operation failed.', 'NotReadableError'))
  }
  const message = '本地数据库暂时无法打开，请稍后重试。'
  await countFileCalls(page)
  const refuseInWorker = async (route: Route) => {
    const response = await route.fetch()
    await route.fulfill({ response, body: `(${refuse})(self);${await response.text()}` })
  }
  // Playwright asks the route that was added last first. So the next two workers refuse to open
  // files, and later workers get the counting code again, which records the handles.
  await page.route(/db\.worker/, refuseInWorker, { times: 2 })
  await page.reload()
  await expect(page.getByText(message)).toBeVisible()
  await expect(async () => expect(await run(page, note)).toMatchObject({ ok: true })).toPass()

  // The same happens now to a worker that already has the database open. The function is passed as
  // text together with its call, because `self` exists only in the worker.
  await page.workers().at(-1)!.evaluate(`(${refuse})(self)`)
  expect(await run(page, note)).toEqual({ ok: false, error: message })
  // The patched worker keeps refusing, so this statement needs a new one. The refused statement
  // must not be stored later, which is why there are two rows and not three.
  expect(await run(page, note)).toMatchObject({ ok: true })
  expect(await rows(page, notes)).toHaveLength(2)
})

test('if the browser is too old for the phone database, the message about this appears only once', async ({ page }) => {
  await page.route(/db\.worker/, async (route) => {
    const response = await route.fetch()
    // Makes `close` return a promise, as in older browsers where this method was still
    // asynchronous.
    const old = ({ prototype }: { prototype: FileSystemSyncAccessHandle }) => {
      const { close } = prototype
      prototype.close = async function () {
        close.call(this)
      }
    }
    await route.fulfill({ response, body: `(${old})(FileSystemSyncAccessHandle);${await response.text()}` })
  })
  await page.reload()
  const message = page.getByText('请更新浏览器')
  await expect(message).toBeVisible()
  await page.getByRole('button', { name: '确定' }).click()
  // Moves the clock of the page forward by a minute, so that the message would appear again if the
  // app suppressed it only for a short time. The caller still gets the error.
  await page.evaluate(() => {
    const { now } = Date
    Date.now = () => now() + 60_000
  })
  expect(await run(page, note)).toMatchObject({ ok: false, error: expect.stringContaining('请更新浏览器') })
  await expect(message).toBeHidden()
})

test('the user can choose files, and the app can store, list, upload, download and delete them', async ({
  page,
  server,
}) => {
  const chosen = page.evaluate(() => files.images({ max: 2 }))
  // Start waiting before the tap, because the event could otherwise be missed. The promise
  // `chosen` stays open until the files have been selected.
  const chooser = page.waitForEvent('filechooser')
  await page.getByText('从相册选择').click()
  const picture = (name: string) => ({ name, mimeType: 'image/png', buffer: Buffer.from('png') })
  // Offers three files although two are allowed, and two of them have the same name. The third has
  // to be dropped, and the first two need different paths.
  await (await chooser).setFiles([picture('图.png'), picture('图.png'), picture('c')])
  const [one, two, ...more] = await chosen
  expect(more).toEqual([])
  expect(one).toMatchObject({ name: '图.png', ext: 'png', type: 'image/png', size: 3 })
  expect(two.path).not.toBe(one.path)

  const storedFile = await page.evaluate((f) => files.keep(f, 'media'), one)
  expect(storedFile).toMatchObject({ name: '图.png', path: expect.stringMatching(/^_doc\/media\/.+\.png$/) })
  await page.reload()
  // The kept file survives the reload and contains the three bytes 'png' in Base64. The copy under
  // the first path is gone, because only `keep` stores a file permanently.
  expect(await page.evaluate((path) => files.dataUrl(path), storedFile.path)).toBe('data:image/png;base64,cG5n')
  expect(await page.evaluate((path) => files.dataUrl(path), one.path)).toBe('')
  // `list` returns names without the folder, so the 11 characters of '_doc/media/' are cut off for
  // the comparison.
  expect(await page.evaluate(() => files.list('_doc/media'))).toEqual([storedFile.path.slice(11)])

  const sent = await page.evaluate(
    (f) => files.upload('/api/nothing', f, { Guid: '1' }, { Authorization: 't' }),
    storedFile,
  )
  // A 404 comes back as an ordinary response, so the caller can read the status. The recorded call
  // shows that the form field was sent as well.
  expect(sent?.statusCode).toBe(404)
  expect(server.calls('/api/nothing')[0]).toMatchObject({ method: 'POST', body: { Guid: '1' } })

  const fetched = await page.evaluate(() => files.download('/settings.json', '_doc/download/准考证/a.json'))
  expect(fetched).toMatchObject({ name: 'a.json', size: expect.any(Number) })
  // One address doesn't exist, and the other returns an HTML page instead of a document. Neither
  // may leave a file 'b.pdf' behind, so the folder contains only the earlier download.
  for (const at of ['/none', address])
    expect(await page.evaluate((at) => files.download(at, '_doc/download/b.pdf'), at)).toBeUndefined()
  expect(await page.evaluate(() => files.list('_doc/download'))).toEqual(['准考证'])
  // Some servers declare a drawing as HTML. A firewall may send a page of its own in place of a file.
  const drawings = ['<svg/>', '<?xml version="1.0"?>\n<!-- 平面图 -->\n<!DOCTYPE svg><svg/>', '<kml><Document/></kml>']
  const pages = ['<!DOCTYPE html><p>', '<script>top.location="/login"</script>', '<!-- 拦截 --><META charset=gbk>']
  // All six bodies arrive with the same content type, so the app can tell them apart only by their
  // content. The first three have to be stored and the last three refused.
  for (const body of [...drawings, ...pages]) {
    await page.route('/plan.svg', (route) => route.fulfill({ contentType: 'text/html', body }), { times: 1 })
    const plan = await page.evaluate(() => files.download('/plan.svg', 'tmp/plan.svg'))
    expect(!!plan, body).toBe(drawings.includes(body))
  }

  // These paths leave the permitted folders, name the folder of the database or name a whole top
  // folder. `remove` has to refuse them, because deleting one would destroy more than a single
  // stored file.
  for (const path of ['_doc/../.database', '_doc/media/../../.database', '.database', '_doc', 'tmp\\..\\x'])
    expect(await page.evaluate((path) => files.remove(path), path)).toBe(false)
  expect(await page.evaluate((path) => files.remove(path), storedFile.path)).toBe(true)
  expect(await page.evaluate((path) => files.remove(path), storedFile.path)).toBe(false)
})

test('the app reduces the size of large pictures, and the back key closes the picture viewer', async ({ page }) => {
  const made = await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 4000, height: 3000 })
    const pen = canvas.getContext('2d')!
    for (let i = 0; i < 4000; i++) {
      // The steps spread many coloured rectangles over the picture, so that it has enough detail
      // for a large PNG file.
      pen.fillStyle = `hsl(${(i * 47) % 360} 60% 50%)`
      pen.fillRect((i * 97) % 4000, (i * 61) % 3000, 200, 90)
    }
    const blob = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/png'))
    const file = await files.write('tmp/现场.png', blob!)
    const small = await files.compress(file, 0.7)
    const { width, height } = await createImageBitmap((await files.read(small.path))!)
    // The index counts from 0, so 1 opens the second picture, and the viewer shows '2 / 2'.
    files.preview([small.path, file.path], 1)
    return { small, width, height, before: file.size }
  })
  // The longer side is limited to 2048 pixels. That is a factor of 0.512, so 3000 pixels become
  // 1536. The new format also changes the ending of the name to 'jpg'.
  expect(made).toMatchObject({ width: 2048, height: 1536, small: { name: '现场.jpg', type: 'image/jpeg' } })
  expect(made.small.size).toBeLessThan(made.before)
  await expect(page.getByText('2 / 2')).toBeVisible()
  await page.goBack()
  await expect(page.getByText('2 / 2')).toBeHidden()
})

test('if the app cannot make a thumbnail of a photo, it uses the original photo', async ({ page, server }) => {
  // The app can show a picture from another server, but can't read its data to make a thumbnail.
  await page.route('https://elsewhere.example/**', (route) =>
    route.fulfill({
      headers: { 'content-type': 'image/svg+xml', 'access-control-allow-origin': 'https://another.example' },
      body: '<svg xmlns="http://www.w3.org/2000/svg" width="900" height="9"/>',
    }),
  )
  server.fail('/gone.jpg', { status: 404 })
  server.fail('/odd.jpg', { json: { message: 'no picture' } })
  const given = ['https://elsewhere.example/1.svg', `${server.origin}/gone.jpg`, `${server.origin}/odd.jpg`]
  const small = (address: string) => page.evaluate((address) => files.thumbnail(address), address)
  // Each of the three pictures fails in a different way: the page may not read it, it doesn't
  // exist, or it isn't a picture. The result is the given address each time.
  for (const address of given) expect(await small(address)).toBe(address)
  // A picture that is already small is stored on the phone as well, so that it can be shown offline.
  const drawing = `${server.origin}/static/img/banner.svg`
  const smallPicture = await small(drawing)
  expect(smallPicture).toMatch(/^data:image/)
  // The server can't be reached any more, so the same data must come from the phone.
  await page.context().setOffline(true)
  expect(await small(drawing)).toBe(smallPicture)
})

test('the thumbnail of a photo is upright, and is replaced and deleted together with the photo', async ({ page }) => {
  const seen = await page.evaluate(async () => {
    /**
     * Draws a photo whose left half is black. `turned`: stores it sideways with an Exif tag that says how to turn it,
     * as cameras do.
     */
    const photo = async (colour: string, turned = false, height = 3000) => {
      const canvas = Object.assign(document.createElement('canvas'), { width: 4000, height })
      const pen = canvas.getContext('2d')!
      pen.fillStyle = colour
      pen.fillRect(0, 0, 4000, 3000)
      pen.fillStyle = '#000'
      pen.fillRect(0, 0, 2000, 3000)
      const blob = (await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg')))!
      if (!turned) return blob
      const note = 'ffe1002245786966000049492a00080000000100120103000100000006000000000000000000'
      const bytes = Uint8Array.from(note.match(/../g)!, (two) => parseInt(two, 16))
      // The tag is inserted after the first two bytes, which mark the start of a JPEG file.
      return new Blob([blob.slice(0, 2), bytes, blob.slice(2)], { type: 'image/jpeg' })
    }
    const look = async (path: string) => {
      const image = new Image()
      image.src = await files.thumbnail(path)
      await image.decode()
      const canvas = Object.assign(document.createElement('canvas'), { width: image.width, height: image.height })
      const pen = canvas.getContext('2d')!
      pen.drawImage(image, 0, 0)
      // Looks at a point near the lower right corner, which lies in the coloured half. A sideways
      // photo has to be turned so that its black left half is on top. If it were turned the other
      // way, this point would be black.
      const [red, green] = pen.getImageData(image.width - 9, image.height - 9, 1, 1).data
      // Compares with limits and not with exact values, because JPEG changes colours slightly. The
      // CSS colour green has a green value of only 128.
      return [image.width, image.height, red! > 200 ? 'red' : green! > 100 ? 'green' : 'black']
    }
    const small = async () => {
      let folder = await navigator.storage.getDirectory()
      // A thumbnail is stored under 'small' with the same path as its photo, so this folder shows
      // which thumbnails exist for '_doc/media'.
      for (const name of ['small', '_doc', 'media']) folder = await folder.getDirectoryHandle(name)
      const names: string[] = []
      for await (const name of (folder as unknown as { keys(): AsyncIterable<string> }).keys()) names.push(name)
      return names
    }
    const path = '_doc/media/现场.jpg'
    await files.write(path, await photo('red'))
    const first = await look(path)
    // Writes another photo to the same path. If the old thumbnail were still used, the second
    // result would be red again.
    await files.write(path, await photo('green'))
    const second = await look(path)
    const stored = await small()
    await files.remove(path)
    const turned = await files.write('tmp/立.jpg', await photo('red', true))
    // This photo has 4000 × 1000 pixels. Its shorter side is reduced to 300, a factor of 0.3, so
    // the longer side becomes 1200.
    const wide = await files.write('tmp/全景.jpg', await photo('red', false, 1000))
    return {
      ...{ first, second, stored, gone: await small(), none: await files.thumbnail(path) },
      ...{ turned: await look(turned.path), wide: await look(wide.path) },
    }
  })
  expect(seen).toEqual({
    first: [400, 300, 'red'],
    second: [400, 300, 'green'],
    stored: ['现场.jpg'],
    gone: [],
    none: '',
    turned: [300, 400, 'red'],
    // The shorter side of a thumbnail has 300 pixels, so that the thumbnail is sharp when it fills a square.
    wide: [1200, 300, 'red'],
  })
})

test('the app can still read a stored password after a reload, but its encryption key cannot be exported', async ({
  page,
}) => {
  await page.evaluate(() => secret.keep('密码 demo@2024'))
  await page.reload()
  expect(await page.evaluate(() => secret.read())).toBe('密码 demo@2024')
  const exported = await page.evaluate(async () => {
    const db = await new Promise<IDBDatabase>((done) => {
      // Opens the app's own database in the browser, because `secret` itself gives no access to
      // the key.
      const ask = indexedDB.open('secret')
      ask.onsuccess = () => done(ask.result)
    })
    const key = await new Promise<CryptoKey>((done) => {
      const ask = db.transaction('kept').objectStore('kept').get('key')
      ask.onsuccess = () => done(ask.result)
    })
    // The browser refuses to export a key that was created as not extractable, although the app
    // can still use it to decrypt.
    return crypto.subtle.exportKey('raw', key).then(
      () => 'exported',
      () => 'refused',
    )
  })
  expect(exported).toBe('refused')
  await page.evaluate(() => secret.remove())
  expect(await page.evaluate(() => secret.read())).toBe('')
})
