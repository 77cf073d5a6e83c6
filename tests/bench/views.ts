/*
 * Reports the median time to open a landslide record and a collapse record in the read-only view.
 * The test stores a session in localStorage before the page loads, then pushes the route of the
 * record inside the browser and waits until its first value is in the document and one more frame
 * has passed. Each run closes the record again, because the next run detects the opening by the
 * same selector.
 */
import type { Row } from '../../src/platform/types'
import { openSession } from '../../backend/client'
import { demoPassword } from '../../backend/seed/accounts'
import { settings } from '../../backend/settings'
import type { GroundPages } from '../fixture'
import { measureMedian, type Measure } from './bench'

declare const t: { pages: GroundPages }

/** Measures how fast the longest records open: about 170 rows on one page. */
const views: Measure = async ({ server, open, report }) => {
  const { page } = await open()
  const session = await openSession(server.origin, 'diaocha', demoPassword, settings.XYD)
  await page.addInitScript((session) => {
    for (const [name, value] of Object.entries(session)) localStorage.setItem(`app:${name}`, JSON.stringify(value))
  }, session)
  await page.goto(`${server.origin}/tests/harness/survey.html`)
  await page.getByText('列表').waitFor()

  for (const [name, directory, table] of [
    ['landslide', 'landSlipForm', 'LANDSLIP'],
    ['collapse', 'collapseFrom', 'COLLAPSE'],
  ] as const) {
    const record = server.store.rows(`DCXM_${table}`)[0]!
    const query: Row = { sjly: '3', sjlyid: record.F_DCXMID, UNIFIEDCODE: record.UNIFIEDCODE }
    const run = () =>
      page.evaluate(
        async ([route, query]) => {
          const frame = () => new Promise(requestAnimationFrame)
          const start = performance.now()
          t.pages.push(route, query)
          while (!document.querySelector('.record-view dd')) await frame()
          await frame()
          const took = performance.now() - start
          t.pages.back()
          // Without this wait, the next run could find the old record still in the document and
          // stop its clock too early.
          while (document.querySelector('.record-view')) await frame()
          return took
        },
        [`pages/application/AuditList/common/${directory}/${directory}`, query] as const,
      )
    // The first opening is not reported, so that one-time loading does not affect the median.
    await run()
    report(`${name} record opened`, await measureMedian(5, run), 'ms', 400)
  }
}

export default views
