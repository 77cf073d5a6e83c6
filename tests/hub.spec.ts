import type { Page } from '@playwright/test'
import { applicList, hubRows } from '../src/hazard/hub/tiles'
import { expect, test } from './fixture'

const tabs = (page: Page) => page.locator('.menu-bar button')
const top = (page: Page) => page.locator('.page:not([inert])')

test('everything of the hazard side is three taps away, for those who work there', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/index')
  await expect(tabs(page)).toHaveText(['首页', '培训', '考试', '应用', '我的'])
  await tabs(page).filter({ hasText: '应用' }).click()
  for (const { title, url } of applicList) {
    await page.getByRole('navigation', { name: '应用' }).getByRole('button', { name: title, exact: true }).click()
    await expect(page.locator(`.page[data-route="${url}"]`)).toBeVisible()
    await page.goBack()
  }
  for (const { title, route } of hubRows) {
    await top(page).locator('.rows').getByRole('button', { name: title, exact: true }).click()
    await expect(page.locator(`.page[data-route="${route}"]`)).toBeVisible()
    await page.goBack()
  }
  await top(page)
    .getByRole('button', { name: /成都市.*地质灾害|诱发地质灾害/ })
    .click()
  await expect(page.getByText('成都市自然资源局')).toBeVisible()
  await page.goBack()
  await top(page)
    .getByRole('button', { name: /裂缝计/ })
    .click()
  await expect(page.getByText('橙色预警', { exact: true })).toBeVisible()
})

test('trainees have no such tab; a menu that does not come can be asked for again', async ({ page, app, server }) => {
  await app.signIn('trainee')
  await app.open('pages/index')
  // One call made the test's session, the other is the app's.
  await expect.poll(() => server.calls('MD5Helper').length).toBeGreaterThan(1)
  await expect(tabs(page)).toHaveText(['首页', '培训', '考试', '我的'])

  await app.signIn('field')
  server.fail('GetBusinessMenu', { status: 500, times: 1 })
  await app.open('pages/index')
  await expect.poll(() => server.calls('GetBusinessMenu').length).toBe(1)
  await tabs(page).last().click()
  await expect(tabs(page)).toHaveText(['首页', '培训', '考试', '应用', '我的'])
  server.fail('GetBusinessMenu', { status: 500, times: 2 })
  await app.open('pages/application/application')
  await page.getByRole('button', { name: /应用菜单没有加载出来/ }).click()
  await page.getByRole('button', { name: /应用菜单没有加载出来/ }).click()
  await expect(page.getByRole('button', { name: '灾情上报' })).toBeVisible()
  await page.screenshot({ path: 'test-results/hub.png' })
})

test('whoever looks for his work while the back-ends are down is led to what the phone has', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  // On a new phone nobody knows his menu yet.
  server.fail('GetBusinessMenu', { status: 500 })
  await app.open('pages/index')
  await expect(tabs(page)).toHaveCount(5)
  // Their web server is still there.
  server.fail('/api/', { status: 502, text: '<h1>502 Bad Gateway</h1>' })
  await tabs(page).filter({ hasText: '应用' }).click()
  await page.getByRole('button', { name: '离线继续', exact: true }).click()
  await expect(page.getByRole('navigation', { name: '应用' }).getByRole('button')).toHaveText([
    '地灾数据采集',
    '巡排查',
    '核查',
  ])
})

test('the way to the work does not wait for the dictionaries', async ({ page, app, server }) => {
  await app.signIn('field')
  await app.open('pages/login/login')
  await expect(tabs(page)).toHaveCount(5)
  await page.evaluate(() => localStorage.removeItem('app:dataItem'))
  const before = server.calls('GetBusinessMenu').length
  server.fail('GetBusinessDataItemDic', { delay: 4000 })
  await app.open('pages/index')
  await expect.poll(() => server.calls('GetBusinessMenu').length).toBe(before + 1)
  expect(await page.evaluate(() => localStorage.getItem('app:dataItem'))).toBeNull()
})
