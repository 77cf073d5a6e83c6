import type { Page } from '@playwright/test'
import { expect, test } from './fixture'
import { localRows, typeCode } from './forms'

test.use({ serviceWorkers: 'allow' })

const field = (page: Page, name: string) => page.locator('.page:not([inert])').getByPlaceholder(name)
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const tabs = (page: Page) => page.locator('.menu-bar button')

/** Waits until the service worker has stored the whole build on the phone. */
const waitForInstall = (page: Page) => page.evaluate(async () => void (await navigator.serviceWorker.ready))

test('a user who has signed in online once can sign in offline with the same password', async ({
  page,
  app,
  context,
  server,
}) => {
  test.slow() // the service worker stores the whole build on the phone
  await app.open('pages/login/login')
  await field(page, '请输入用户名或手机号').fill('diaocha')
  await field(page, '请输入密码').fill('demo@2024')
  await typeCode(page)
  await button(page, '登录').click()
  await expect(tabs(page)).toHaveCount(5)
  await waitForInstall(page)
  await expect.poll(() => localRows(page, 'select * from user').catch(() => [])).toHaveLength(1)

  const mode = () => page.evaluate(() => localStorage.getItem('app:isOnline'))
  await context.setOffline(true)
  await app.open('pages/login/login')
  // The token is still valid, so the app opens without a sign-in, but in offline mode.
  await expect(tabs(page)).toHaveCount(5)
  expect(await mode()).toBe('2')
  // If the app restarts on the home page, it chooses its mode again: online if the server responds, otherwise offline.
  await context.setOffline(false)
  await page.reload()
  await expect.poll(mode).toBe('1')
  await context.setOffline(true)
  await page.reload()
  await expect.poll(mode).toBe('2')

  await page.evaluate(() =>
    ['access_token', 'userInfo', 'isOnline', 'dataItem'].forEach((k) => localStorage.removeItem(`app:${k}`)),
  )
  await app.open('pages/login/login')
  await button(page, '离线登录').last().click()
  await field(page, '请输入用户名或手机号').fill('diaocha')
  await field(page, '请输入密码').fill('demo@2025')
  await button(page, '离 线 登 录').click()
  await expect(page.getByText('账户不存在！')).toBeVisible()
  await field(page, '请输入密码').fill('demo@2024')
  await button(page, '离 线 登 录').click()
  await expect(tabs(page)).toHaveCount(5)
  const user = await page.evaluate(() => JSON.parse(localStorage.getItem('app:userInfo')!))
  expect(user).toMatchObject({ userName: 'diaocha', RealName: '陈志强', xzqhcode: '510181' })
  expect(user).not.toHaveProperty('userpwd')
  expect(server.calls('/settings.json').length).toBeGreaterThan(0)
})
