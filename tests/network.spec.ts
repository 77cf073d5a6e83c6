/* The network comes back while somebody works without it. */
import type { Page } from '@playwright/test'
import { expect, test } from './fixture'
import { localRows } from './forms'

const WAITING = 'pages/user/offlineData/offlineData'
const question = (page: Page) => page.getByRole('alertdialog')
const networkComes = (page: Page) => page.evaluate(() => void dispatchEvent(new Event('online')))

/** The page that is open goes on as it would after "离线继续". */
async function workOffline(page: Page) {
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await page.reload()
  await localRows(page, 'select 1')
}

test('it is back when the hazard side answers, not when its web server does', async ({ page, app, server }) => {
  await app.signIn('field')
  await app.open(WAITING)
  await workOffline(page)
  server.fail('/api/', { status: 502, text: '<h1>502 Bad Gateway</h1>' })
  const before = server.calls('GetLoginUserInfo').length
  // It looks a second time only when the first one has led to no question.
  for (const times of [1, 2])
    await expect(async () => {
      await networkComes(page)
      expect(server.calls('GetLoginUserInfo').length).toBeGreaterThanOrEqual(before + times)
    }).toPass()
  server.fail('/api/', {})
  await networkComes(page)
  await expect(question(page)).toContainText('网络已恢复')
})
