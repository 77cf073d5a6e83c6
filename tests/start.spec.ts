import { expect, test } from './fixture'

test('the app starts and has its settings', async ({ page, app }) => {
  await app.open('pages/login/login')
  await expect(page.locator('#app')).not.toBeEmpty()
  const settings = await page.evaluate(async () => (await fetch('/settings.json')).json())
  expect(settings.cipherKey).toHaveLength(16)
})

test('a signed-in session is in the browser', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/index')
  const user = await page.evaluate(() => JSON.parse(localStorage.getItem('app:userInfo') ?? '{}'))
  expect(user).toMatchObject({ RealName: '陈志强', xzqhcode: '510181' })
})
