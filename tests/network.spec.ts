/* The network comes back while somebody works without it. */
import type { Page } from '@playwright/test'
import { demoPassword } from '../backend/seed/accounts'
import { expect, test } from './fixture'
import { localRows, typeCode } from './forms'

const WAITING = 'pages/user/offlineData/offlineData'
const top = (page: Page) => page.locator('.page:not([inert])')
const question = (page: Page) => page.getByRole('alertdialog')
const networkComes = (page: Page) => page.evaluate(() => void dispatchEvent(new Event('online')))

/** The page that is open goes on as it would after "离线继续". */
async function workOffline(page: Page) {
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await page.reload()
  await localRows(page, 'select 1')
}

/** A new point that has not gone to the server. */
async function collect(page: Page) {
  const columns = 'GUID, UNIFIEDCODE, ISUPLOAD, DATASTATUS'
  for (const table of ['tbl_landslip_history', 'tbl_hazardbasicinfo_history'])
    await localRows(page, `insert into ${table} (${columns}) values ('u1', '510181019001', '1', '1')`)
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

test('it says how much waits on the phone, and leads there', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/application/application')
  await workOffline(page)
  await collect(page)
  await networkComes(page)
  await expect(question(page)).toContainText('还有 1 项')
  // The way to the upload is the plainest answer.
  await expect(question(page).getByRole('button')).toHaveText(['继续离线', '恢复在线', '去上传'])
  await question(page).getByRole('button', { name: '去上传' }).click()
  await expect(page.locator(`.page[data-route="${WAITING}"]`)).toBeVisible()
  await top(page).getByRole('button', { name: '上传', exact: true }).click()
  await expect(top(page).getByText(/共 1 项/)).toBeVisible()
})

test('whoever stays offline is left in peace for a while, also when the phone closes the app, and can go online', async ({
  page,
  app,
  server,
}) => {
  await page.clock.install()
  const looks = () => server.calls('GetLoginUserInfo').length
  /** Nobody tells the app that the network has gone: it has to look. */
  async function flicker() {
    for (const fault of [{ status: 502 }, {}]) {
      server.fail('/api/', fault)
      const before = looks()
      await page.clock.runFor(15_000)
      await expect.poll(looks).toBeGreaterThan(before)
    }
    await page.waitForTimeout(500)
  }
  await app.signIn('field')
  await app.open('pages/application/application')
  await workOffline(page)
  await networkComes(page)
  const stay = () => question(page).getByRole('button', { name: '继续离线' }).click()
  await stay()
  await flicker()
  await expect(question(page)).toHaveCount(0)
  await page.reload()
  await localRows(page, 'select 1')
  await flicker()
  await expect(question(page)).toHaveCount(0)
  await page.clock.fastForward('15:00')
  await stay()
  // The network stays: there is nothing new to ask about.
  await page.clock.fastForward('16:00')
  await page.waitForTimeout(1000)
  await expect(question(page)).toHaveCount(0)
  await top(page).getByRole('button', { name: '恢复在线' }).click()
  await expect(top(page).getByRole('button', { name: '通讯录' })).toBeVisible()
})

test('a trainee is online again without a question', async ({ page, app }) => {
  await app.signIn('trainee')
  await app.open('pages/score/score', { trainTypeId: 'class-1-1' })
  await workOffline(page)
  await networkComes(page)
  await expect.poll(() => page.evaluate(() => localStorage.getItem('app:isOnline'))).toBe('1')
  await expect(question(page)).toHaveCount(0)
})

test('on a very slow line a tap brings one back online, and the upload knows who sends', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(WAITING)
  await collect(page)
  // As after a sign-in without a network.
  await page.evaluate(() => {
    const user = { ...JSON.parse(localStorage.getItem('app:userInfo')!), token: '' }
    localStorage.setItem('app:userInfo', JSON.stringify(user))
  })
  await workOffline(page)
  server.fail('GetLoginUserInfo', { delay: 6000 })
  await top(page).getByRole('button', { name: '上传', exact: true }).click()
  await expect(page.getByText('正在连接服务器...')).toBeVisible()
  await expect(page.getByText('全部上传完成。')).toBeVisible({ timeout: 30_000 })
})

test('whose token ran out meanwhile signs in over his pages, and loses nothing', async ({ page, app, server }) => {
  const SCORE = 'pages/score/score'
  await app.signIn('trainee')
  await app.open(SCORE, { trainTypeId: 'class-1-1' })
  await page.evaluate(() => localStorage.setItem('app:access_token', JSON.stringify(`x.${btoa('{"exp":1000}')}.x`)))
  await workOffline(page)
  const words = top(page).locator('textarea')
  await words.fill('老师讲得很细')
  await words.blur()
  await networkComes(page)
  await question(page).getByRole('button', { name: '去登录' }).click()
  await expect(page.locator('.captcha img')).toBeVisible()
  await top(page).getByRole('button', { name: '忘记密码' }).click()
  await top(page).getByRole('button', { name: '返回' }).click()
  await expect(page.locator('.captcha img')).toBeVisible()
  // The network goes again before he has signed in.
  server.fail('/api/', { silent: true })
  await page.goBack()
  await expect(words).toHaveValue('老师讲得很细')
  const before = server.calls('GetLoginUserInfo').length
  await networkComes(page)
  await expect.poll(() => server.calls('GetLoginUserInfo').length).toBe(before + 1)
  server.fail('/api/', {})
  await networkComes(page)
  await question(page).getByRole('button', { name: '去登录' }).click()
  await top(page).getByPlaceholder('请输入用户名或手机号').fill('xueyuan')
  await top(page).getByPlaceholder('请输入密码').fill(demoPassword)
  await typeCode(page)
  await top(page).getByRole('button', { name: '登录', exact: true }).click()
  await expect(page.locator('.menu-bar button')).toHaveCount(4)
  await page.evaluate((to) => void (location.hash = `#/${to}`), `${SCORE}?trainTypeId=class-1-1`)
  await expect(words).toHaveValue('老师讲得很细')
})

test('a file that was lost at the start comes without another page', async ({ page, app }) => {
  app.expectError(/preload CSS|dynamically imported/)
  await app.signIn('field')
  await page.route('**/assets/afterFirstPage*', (route) => route.abort(), { times: 1 })
  const lost = page.waitForEvent('requestfailed', (asked) => asked.url().includes('afterFirstPage'))
  await app.open(WAITING)
  await lost
  await networkComes(page)
  expect(await localRows(page, 'select 1 as one')).toEqual([{ one: 1 }])
})

test('a list on a map whose network is gone goes on with what the phone has, and back', async ({
  page,
  app,
  server,
}) => {
  const list = page.frameLocator('.webview iframe')
  await app.signIn('field')
  await app.open('pages/index')
  await localRows(page, "insert into tbl_task_assignment (GUID, DISASTERNAME, STATUS) values ('1', '甲坡', '待巡查')")
  server.fail('/api/', { status: 502 })
  await page.evaluate(() => void (location.hash = '#/pages/application/Screen/Screen'))
  await question(page).getByRole('button', { name: '离线继续' }).click()
  await expect(list.getByText('甲坡')).toBeVisible()
  server.fail('/api/', {})
  await networkComes(page)
  await question(page).getByRole('button', { name: '恢复在线' }).click()
  await expect(list.getByText('玉堂街道老鹰岩滑坡')).toBeVisible()
})
