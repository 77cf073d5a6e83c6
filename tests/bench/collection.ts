/*
 * Signs in at the backend, puts the session into the storage of the page, fills the phone database
 * through the app's own `$db`, and then times how long the list takes to open. The order matters:
 * the session must exist before the app starts, and the rows can be inserted only when the app has
 * created `$db`.
 */
import type { App } from 'vue'
import { openSession } from '../../backend/client'
import { demoPassword } from '../../backend/seed/accounts'
import { measureBackUntil, measureMedian, measureTapUntil, type Measure } from './bench'

const count = 10_000

/** Measures the list of hazard points on an offline phone that holds 10,000 of them. */
const collection: Measure = async ({ server, open, report }) => {
  const { page } = await open()
  const session = { ...(await openSession(server.origin, 'diaocha', demoPassword)), isOnline: 2 }
  // An init script runs before the scripts of the page, so the app already finds the session when
  // it starts.
  await page.addInitScript((session) => {
    for (const [key, value] of Object.entries(session)) localStorage.setItem(`app:${key}`, JSON.stringify(value))
  }, session)
  await page.goto(`${server.origin}/#/pages/application/dataCollection/selectXM`)
  const collectButton = page.getByRole('button', { name: '不选项目，直接采集' })
  await collectButton.waitFor()
  await page.waitForFunction(
    () =>
      '$db' in (document.querySelector('#app') as never as { __vue_app__: App }).__vue_app__.config.globalProperties,
  )
  await page.evaluate(
    (count) =>
      new Promise<void>((done, failed) => {
        const { $db } = (document.querySelector('#app') as never as { __vue_app__: App }).__vue_app__.config
          .globalProperties
        const table = 'tbl_hazardbasicinfo_history'
        // The recursive `n` counts from 1 to 10,000, so one statement makes all rows. For example,
        // i = 3 gives the code 510181010003 and the name 滑坡3.
        $db.queryAll(
          `insert into ${table} (GUID, UNIFIEDCODE, DISASTERNAME, DISASTERTYPE, LOCATION, DISASTERLEVEL, CREATETIME, MODIFYTIME)
           with recursive n (i) as (select 1 union all select i + 1 from n where i < ${count})
           select i, 510181010000 + i, '滑坡' || i, '滑坡', '四川省成都市都江堰市' || i % 50 || '村', 'C',
             datetime('2024-01-01', i * 7919 % ${count} || ' minutes'), datetime('2024-01-01', i * 7919 % ${count} || ' minutes')
           from n`,
          [],
          (ok, error) => (ok ? done() : failed(new Error(String(error)))),
        )
      }),
    count,
  )

  const openList = () => measureTapUntil(collectButton, '[role=listitem]')
  // The first opening is not part of the result, so the median covers repeated openings.
  await openList()
  const time = await measureMedian(5, async () => {
    await measureBackUntil(page, '.none')
    // Wait, because the app doesn't open the same page twice within half a second.
    await page.waitForTimeout(600)
    return openList()
  })
  report('collection list: first page out of 10,000 local rows', time, 'ms', 200)
}

export default collection
