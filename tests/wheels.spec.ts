/* Whoever lets go of a wheel and taps on has chosen the row in its middle. */
import type { Locator, Page } from '@playwright/test'
import { expect, test } from './fixture'
import { throwWheel, turn } from './forms'

const APP = 'pages/application'
const top = (page: Page) => page.locator('.page:not([inert])')
const wheels = (page: Page) => page.locator('.van-picker-column:visible')
const chosen = (wheel: Locator) => wheel.locator('.van-picker-column__item--selected')
const ok = (page: Page) => page.getByRole('button', { name: '确定' })

test.beforeEach(({ app }) => app.signIn('field'))

test('a date, however soon it is confirmed', async ({ page, app, server }) => {
  const { UNIFIEDCODE } = server.store.rows('HAZARDBASICINFO')[0]!
  await app.open(`${APP}/qcqf/qcqfSB`, { UNIFIEDCODE })
  const row = top(page).locator('[data-field="OCCURTIME"]')
  await row.click()
  const year = await turn(page, wheels(page).first(), -2)
  const month = await turn(page, wheels(page).nth(1), new Date().getMonth() ? -1 : 1)
  await ok(page).tap()
  await expect(row.locator('.value')).toHaveText(new RegExp(`^${year}-${month}-`))
})

test('a date that stood in the middle, however hard the wheel was thrown', async ({ page, app, server }) => {
  const { UNIFIEDCODE } = server.store.rows('HAZARDBASICINFO')[0]!
  await app.open(`${APP}/qcqf/qcqfSB`, { UNIFIEDCODE })
  const row = top(page).locator('[data-field="OCCURTIME"]')
  await row.click()
  const seen = await throwWheel(page, wheels(page).first())
  await ok(page).tap()
  await expect(row.locator('.value')).toHaveText(new RegExp(`^${await seen()}-`))
})

test('an end of a range of dates, though the other end was tapped', async ({ page, app }) => {
  await app.open(`${APP}/noticemessage/noticemessagelist`)
  await page.getByText('请选择时间').click()
  const year = await turn(page, wheels(page).first(), -1)
  await page.getByRole('button', { name: /^结束/ }).tap()
  await expect(page.getByRole('button', { name: /^开始/ })).toContainText(`${year}-`)
})

test('a region, which stands there when its wheels are opened again', async ({ page, app }) => {
  await app.open(`${APP}/qcqf/addQCQFR/addQCQFR`)
  const row = top(page).locator('[data-field~="REGION"]')
  const towns = wheels(page).nth(3)
  await row.click()
  await expect(chosen(towns)).toBeVisible()
  const town = await turn(page, towns, 2)
  await ok(page).tap()
  await expect(row).toContainText(town)
  await expect(ok(page)).toBeHidden()
  // Given up.
  await row.click()
  await expect(chosen(towns)).toHaveText(town)
  await turn(page, towns, 2)
  await page.getByRole('button', { name: '取消' }).tap()
  await expect(ok(page)).toBeHidden()
  await row.click()
  await expect(chosen(towns)).toHaveText(town)
})

for (const [way, close] of [
  ['by its title', (page: Page) => top(page).locator('.van-dropdown-menu__title').first().tap()],
  ['by the key for back', (page: Page) => page.goBack()],
] as const)
  test(`a district of the map, whose menu is closed ${way}`, async ({ page, app, server }) => {
    await app.open('pages/mapview/mapview')
    await top(page).getByRole('button', { name: '请输入您的查询内容' }).click()
    await expect(top(page).getByRole('listitem')).toHaveCount(30)
    const menu = top(page).locator('.van-dropdown-menu__title').first()
    await menu.click()
    const counties = wheels(page).nth(2)
    await expect(chosen(counties)).toHaveText('都江堰市')
    await turn(page, counties, -1)
    await close(page)
    await expect(menu).toHaveText('成都市')
    const query = () => JSON.parse(server.calls('HAZARDBASICINFOApi/PostPageListJson').at(-1)!.body.queryJson)
    await expect.poll(query).toMatchObject({ CITY: '510100', COUNTY: '' })
  })
