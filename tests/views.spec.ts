/*
 * Checks views that show a record inside another page, and the survey pages of the hazard kinds.
 * `showView` opens a test page and calls its global function `show` with the name and the
 * properties of a view, while the survey pages are opened by their route. The tests prepare
 * failures or delays on the server first, then look up a row by its label and compare its value. A
 * view shown again within the same test must recover from the failure of the step before.
 */
import type { Locator, Page } from '@playwright/test'
import type { Row } from '../src/platform/types'
import { expect, test } from './fixture'

/**
 * These declarations produce no code. The functions exist in the browser, where the callbacks of
 * `page.evaluate` run.
 */
declare const show: (name: string, props: object) => void
declare const located: () => unknown

/** Shows a view within the test page. */
async function showView(page: Page, name: string, props: Row) {
  // Later calls stay in the loaded test page, so a test can show several views without a new page
  // load.
  if (!page.url().includes('/tests/harness/')) await page.goto('/tests/harness/views.html')
  // The script of the test page may still be loading. Calling `show` before it is defined would
  // throw an error.
  await page.waitForFunction(() => 'show' in window)
  await page.evaluate(([name, props]) => show(name, props), [name, props] as const)
}
/**
 * The pattern must match the whole label, so 人员 doesn't find the row 人员伤亡情况. The label is inserted
 * unescaped and must not contain characters with a meaning in patterns, such as parentheses.
 */
const row = (page: Page, label: string) =>
  page.locator('dl > div', { has: page.locator('dt', { hasText: new RegExp(`^${label}$`) }) })
const failed = (page: Page) => page.getByRole('button', { name: /点击重试/ })

/** Views that have no page of their own, each with the expected value of one row. */
const embedded: [name: string, props: Row, address: string, label: string, value: string][] = [
  ['LandSlipFormRisk', { sjlyid: 'risk-landslip' }, 'FXDC_LANDSLIP', '人员', '3户12人'],
  ['AvalancheFormRisk', { sjlyid: 'risk-avalanche' }, 'FXDC_AVALANCHE', '填表日期', '2023-06-18'],
  ['DebrisflowFormRisk', { sjlyid: 'risk-debrisflow' }, 'FXDC_DEBRISFLOW', '总分', '90'],
  ['CollapseFromRisk', { sjlyid: 'risk-collapse' }, 'FXDC_COLLAPSE', '校核人', '周伟'],
  ['LandCrackFormRisk', { sjlyid: 'risk-landcrack' }, 'FXDC_LANDCRACK', '人员', '3户12人'],
  ['LandSettlementFormRisk', { sjlyid: 'risk-landsettlement' }, 'FXDC_LANDSETTLEMENT', '居民户数', '3'],
  ['BQBR', { GUID: 'relocation-slope', UNIFIEDCODE: '' }, 'XIAOHAO', '批准核销时间', '2024-05-06'],
  ['ZLGC', { GUID: 'works-slope' }, 'ZHRELATION', '灾害类型', '斜坡'],
  ['DZDC', { GUID: 'survey-slope' }, 'getHXEntity', '批准核销时间', '2024-05-06 10:11:12'],
  ['fastNews', { GUID: 'report-slope' }, 'QUICKREPORT', '人员伤亡情况', '死亡：0 失踪：0 受伤：1'],
]

test('each view that is part of another page shows its record, or the reason for a failure and a button to retry', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  for (const [name, props, address, label, value] of embedded)
    await test.step(name, async () => {
      await showView(page, name, props)
      await expect(row(page, label).locator('dd')).toHaveText(value)
      await expect(failed(page)).toHaveCount(0)

      // The failure applies to one request, so it is used up by the next `showView`. The reason in
      // `Message` must appear in the text of the button.
      server.fail(address, { json: { Success: false, Message: '没有权限', Result: null }, times: 1 })
      await showView(page, name, props)
      await expect(failed(page)).toHaveText('没有权限，点击重试')
      // The label stays in the view even though its value could not be loaded.
      await expect(row(page, label)).toBeAttached()

      // Here the request itself fails. The tap on the button sends a second request, which the
      // server answers normally.
      server.fail(address, { status: 500, times: 1 })
      await showView(page, name, props)
      await failed(page).click()
      await expect(row(page, label).locator('dd')).toHaveText(value)
      await expect(failed(page)).toHaveCount(0)
    })
})

test('if the files of a record fail to load, the view reports the failure instead of an empty list', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  // Only requests for the files of this one owner are aborted, so other file lists can still load.
  await page.route(/GetNodeANDFilebyMark.*belongID=writeoff/, (call) => call.abort())
  // The record is held back until the heading is visible. Its files can therefore fail only after
  // the view is already on the screen.
  const release = server.hold('XIAOHAO')
  await showView(page, 'ZLGC', { GUID: 'works-slope' })
  await expect(page.getByRole('heading', { name: '照片' })).toBeVisible()
  release()
  await expect(page.getByText('附件没有加载出来')).toBeVisible()
  await expect(page.getByText('暂无附件')).toHaveCount(0)
})

const kinds: [directory: string, table: string, label: string, value: string][] = [
  ['avalancheForm', 'AVALANCHE', '损坏房屋', '5户15间'],
  ['debrisflowForm', 'DEBRISFLOW', '危害对象', '居民点,公路'],
  ['collapseFrom', 'COLLAPSE', '重复采动', '两次'],
  ['landSettlementForm', 'LANDSETTLEMENT', '分带', '6度分带'],
  ['landCrackForm', 'LANDCRACK', '监测建议', '定期目视巡查,深部位移监测'],
  ['slopeForm', 'SLOPE', '监测建议', '定期目视巡查,深部位移监测'],
]
test('the survey view of each hazard kind loads its files only when the user opens the section with the files', async ({
  page,
  app,
  server,
}) => {
  // Simulate Chromium up to version 119, which ignores a smooth scroll while another element, like the tabs, scrolls.
  await page.addInitScript(() => {
    // The original function is kept, because the replacement still needs it for scrolls that are
    // not smooth.
    const { scrollIntoView } = Element.prototype
    Element.prototype.scrollIntoView = function (how) {
      if (typeof how !== 'object' || how.behavior !== 'smooth') scrollIntoView.call(this, how)
    }
  })
  await app.signIn('field')
  for (const [directory, table, label, value] of kinds)
    await test.step(directory, async () => {
      const { SJLY, SJLYID, UNIFIEDCODE } = server.store.rows(`DCXM_${table}`)[0]!
      await app.open(`pages/application/AuditList/common/${directory}/${directory}`, {
        sjly: SJLY,
        sjlyid: SJLYID,
        UNIFIEDCODE,
        origin: 'st',
      })
      await expect(row(page, label).first().locator('dd')).toHaveText(value)
      const files = () => server.calls('GetNodeANDFilebyMark').length
      // The recorded calls can include those of earlier kinds. Zero is therefore checked only for
      // the first kind in the table.
      if (table === 'AVALANCHE') expect(files()).toBe(0)
      await page.getByRole('tab', { name: '多媒体' }).click()
      await expect(page.getByRole('tab', { name: '多媒体', selected: true })).toBeVisible()
      // The smooth scroll was ignored, so the page must have reached the section in another way.
      await expect(page.getByRole('heading', { name: '多媒体' })).toBeInViewport()
      await expect.poll(files).toBeGreaterThan(0)
    })
})

test('the tabs of an embedded survey view stay visible below the tabs of the page around the view', async ({
  page,
  app,
  server,
}) => {
  const { UNIFIEDCODE, LONGITUDE, LATITUDE } = server.store.rows('SLOPE')[0]!
  await app.signIn('field')
  await showView(page, 'SlopeFormXQ', { sjly: '4', sjlyid: UNIFIEDCODE, UNIFIEDCODE })
  await expect.poll(() => page.evaluate(() => located())).toEqual({ LONGITUDE, LATITUDE })

  // The tabs of the view are below the tabs of the page, and the section that a tab opens is below both.
  const inner = page.getByRole('tab', { name: '斜坡危害' })
  await inner.click()
  // Rounding removes fractions of a pixel, which would disturb the comparisons.
  const top = (of: Locator) => of.evaluate((el) => Math.round(el.getBoundingClientRect().top))
  const title = page.getByRole('heading', { name: '斜坡危害' })
  // Scrolling takes time, so the distance is measured repeatedly. If the inner tab is at 100, this
  // check and the last one below allow the heading from 141 to 179.
  await expect.poll(async () => (await top(title)) - (await top(inner))).toBeLessThan(80)
  expect(await top(inner)).toBeGreaterThan(await top(page.getByRole('tab', { name: '调查表' })))
  expect(await top(title)).toBeGreaterThan((await top(inner)) + 40)

  // A declared hazard point that has no code yet has no survey either, so the view shows a message.
  await showView(page, 'SlopeFormXQ', { sjly: '2', sjlyid: 'declared' })
  await expect(page.getByText('没有查到记录')).toBeVisible()
})
