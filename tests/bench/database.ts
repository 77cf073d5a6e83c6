/*
 * Measures the phone database. The browser slows down the page, but not the worker in which the database runs. So a
 * cheap phone takes about four times as long as the results say.
 */
import type { Database } from '../../src/platform/types'
import { measureMedian, type Measure } from './bench'

/**
 * Exists only inside the harness page. The declaration gives types to the functions that
 * `evaluate` runs there.
 */
declare const database: Database

const count = 10_000

const rows: Measure = async ({ server, open, report }) => {
  const { page } = await open()
  await page.goto(`${server.origin}/tests/harness/data.html`)
  await page.waitForFunction(() => 'database' in window)
  await page.evaluate(() => database.ready)
  const insert = await page.evaluate(async (count) => {
    const statements = Array.from({ length: count }, (_, i) => ({
      sql: 'insert into tbl_hazardbasicinfo_history (GUID, DISASTERNAME, LOCATION, MODIFYTIME) values (?, ?, ?, ?)',
      values: [`bench-${i}`, `滑坡${i}`, `四川省成都市都江堰市${i % 50}村`, `2024-05-${10 + (i % 20)} 09:00:00`],
    }))
    // The clock starts after the statements have been built, so the result covers the batch alone.
    const start = performance.now()
    const result = await database.batch(statements)
    if (!result.ok) throw new Error(result.error)
    return performance.now() - start
  }, count)
  report('10,000 local rows inserted (worker at full speed)', insert, 'ms')

  const pageTime = await measureMedian(5, () =>
    page.evaluate(async (count) => {
      const start = performance.now()
      // Reads 20 pages, at the offsets 0, 500 and so on up to 9,500, because a later page can cost
      // more than the first. The sum is divided by 20, and the median is taken of five such
      // averages.
      for (let from = 0; from < count; from += 500) {
        const result = await database.run({
          sql: 'select * from tbl_hazardbasicinfo_history order by MODIFYTIME desc limit 10 offset ?',
          values: [from],
        })
        // The offsets stay below the number of rows, so a full page must come back. A failed or
        // empty query would otherwise count as a fast one.
        if (!result.ok || result.rows.length !== 10) throw new Error('a page is missing')
      }
      return (performance.now() - start) / (count / 500)
    }, count),
  )
  report('one page of ten, sorted (worker at full speed)', pageTime, 'ms')
}

export default rows
