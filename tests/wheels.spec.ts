/*
 * Tests of pickers whose wheels are still turning when the user taps a button. The row at which a wheel stops is
 * selected.
 */
import type { Locator, Page } from '@playwright/test'
import { expect, test } from './fixture'
import { throwWheel, turn } from './forms'

const APP = 'pages/application'
/**
 * A page marked inert is skipped, so a field of the same name on such a page can't match.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
/**
 * Columns that are not visible are left out, so first() and nth() count the wheels of the open
 * picker.
 */
const wheels = (page: Page) => page.locator('.van-picker-column:visible')
const chosen = (wheel: Locator) => wheel.locator('.van-picker-column__item--selected')
const ok = (page: Page) => page.getByRole('button', { name: '确定' })

test.beforeEach(({ app }) => app.signIn('field'))

test('the date picker returns the correct date even if the user confirms while its wheels are still turning', async ({
  page,
  app,
  server,
}) => {
  const { UNIFIEDCODE } = server.store.rows('HAZARDBASICINFO')[0]!
  await app.open(`${APP}/qcqf/qcqfSB`, { UNIFIEDCODE })
  const row = top(page).locator('[data-field="OCCURTIME"]')
  await row.click()
  const year = await turn(page, wheels(page).first(), -2)
  // January has no earlier month in its year, so the wheel turns forward then, from 01 to 02.
  // Otherwise it turns back, for example from 06 to 05. The month comes from the browser, because
  // the picker runs there.
  const isJanuary = await page.evaluate(() => new Date().getMonth() === 0)
  const month = await turn(page, wheels(page).nth(1), isJanuary ? 1 : -1)
  // A wait between the turn and this tap would let the wheel stop, and the test would no longer
  // cover a turning wheel.
  await ok(page).tap()
  await expect(row.locator('.value')).toHaveText(new RegExp(`^${year}-${month}-`))
})

test('if the user confirms a date while a wheel is spinning fast, the row in the middle of the wheel is selected', async ({
  page,
  app,
  server,
}) => {
  const { UNIFIEDCODE } = server.store.rows('HAZARDBASICINFO')[0]!
  await app.open(`${APP}/qcqf/qcqfSB`, { UNIFIEDCODE })
  const row = top(page).locator('[data-field="OCCURTIME"]')
  await row.click()
  const seen = await throwWheel(page, wheels(page).first())
  await ok(page).tap()
  // The row isn't known before the tap, so seen() is called afterwards and its result becomes the
  // expected year.
  await expect(row.locator('.value')).toHaveText(new RegExp(`^${await seen()}-`))
})

test('the start of a date range is correct even if the user taps the end date while a wheel is still turning', async ({
  page,
  app,
}) => {
  await app.open(`${APP}/noticemessage/noticemessagelist`)
  await page.getByText('请选择时间').click()
  const year = await turn(page, wheels(page).first(), -1)
  await page.getByRole('button', { name: /^结束/ }).tap()
  await expect(page.getByRole('button', { name: /^开始/ })).toContainText(`${year}-`)
})

test('the region picker returns the correct region even if the user confirms while a wheel is still turning', async ({
  page,
  app,
}) => {
  await app.open(`${APP}/qcqf/addQCQFR/addQCQFR`)
  const row = top(page).locator('[data-field~="REGION"]')
  const towns = wheels(page).nth(3)
  await row.click()
  // The wheels get their rows from the server, so the test turns the town wheel only after the
  // picker allows a confirmation.
  await expect(ok(page)).toBeEnabled()
  const town = await turn(page, towns, 2)
  await ok(page).tap()
  await expect(row).toContainText(town)
  await expect(ok(page)).toBeHidden()
  // The user turns the wheel again, but cancels the picker. The earlier choice stays.
  await row.click()
  await expect(chosen(towns)).toHaveText(town)
  await turn(page, towns, 2)
  await page.getByRole('button', { name: '取消' }).tap()
  // Waiting for the picker to close makes the next tap on the row open it again.
  await expect(ok(page)).toBeHidden()
  await row.click()
  await expect(chosen(towns)).toHaveText(town)
})

for (const [way, close] of [
  ['with a tap on the title', (page: Page) => top(page).locator('.van-dropdown-menu__title').first().tap()],
  ['with the back key', (page: Page) => page.goBack()],
] as const)
  test(`if the user closes the district filter ${way} while its wheel is turning, the filter is applied`, async ({
    page,
    app,
    server,
  }) => {
    await app.open('pages/mapview/mapview')
    await top(page).getByRole('button', { name: '请输入您的查询内容' }).click()
    await expect(top(page).getByRole('listitem')).toHaveCount(30)
    const menu = top(page).locator('.van-dropdown-menu__title').first()
    await menu.click()
    const counties = wheels(page).nth(2)
    await expect(chosen(counties)).toHaveText('都江堰市')
    // One step back from 都江堰市 is the row for the whole city, so the title becomes 成都市 and COUNTY
    // is empty.
    await turn(page, counties, -1)
    await close(page)
    await expect(menu).toHaveText('成都市')
    // The body carries the query as a JSON string of its own, hence the second parse. Polling
    // repeats this with the latest request until the filtered one has arrived.
    const query = () => JSON.parse(server.calls('HAZARDBASICINFOApi/PostPageListJson').at(-1)!.body.queryJson)
    await expect.poll(query).toMatchObject({ CITY: '510100', COUNTY: '' })
  })
