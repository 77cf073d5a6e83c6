/* Tests of what the app does when the network returns while the user works offline. */
import type { Page } from '@playwright/test'
import { demoPassword } from '../backend/seed/accounts'
import { expect, test } from './fixture'
import { formOn, localRows, typeCode } from './forms'

const OFFLINE_DATA = 'pages/user/offlineData/offlineData'
const PATROL = 'pages/application/Screen/tabForm/tabForm'
const top = (page: Page) => page.locator('.page:not([inert])')
const question = (page: Page) => page.getByRole('alertdialog')
const reconnect = (page: Page) => page.evaluate(() => void dispatchEvent(new Event('online')))

/** Switches the open page to offline mode, as the button "离线继续" does. */
async function workOffline(page: Page) {
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await page.reload()
  await localRows(page, 'select 1')
}

/** Stores a new hazard point on the phone that is not uploaded yet. */
async function storePendingPoint(page: Page) {
  const columns = 'GUID, UNIFIEDCODE, ISUPLOAD, DATASTATUS'
  for (const table of ['tbl_landslip_history', 'tbl_hazardbasicinfo_history'])
    await localRows(page, `insert into ${table} (${columns}) values ('u1', '510181019001', '1', '1')`)
}

test('if the hazard back-end sends only an error page, the app does not offer to go online', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(OFFLINE_DATA)
  await workOffline(page)
  server.fail('/api/', { status: 502, text: '<h1>502 Bad Gateway</h1>' })
  const before = server.calls('GetLoginUserInfo').length
  // While a dialog asks whether to go online, the app doesn't try to reach the server. So the second request shows that
  // no dialog has opened.
  for (const times of [1, 2])
    await expect(async () => {
      await reconnect(page)
      expect(server.calls('GetLoginUserInfo').length).toBeGreaterThanOrEqual(before + times)
    }).toPass()
  server.fail('/api/', {})
  await reconnect(page)
  await expect(question(page)).toContainText('网络已恢复')
})

test('when the network is back, the app shows the number of pending records and offers to upload them', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open('pages/application/application')
  await workOffline(page)
  await storePendingPoint(page)
  await reconnect(page)
  await expect(question(page)).toContainText('还有 1 项')
  // The upload is the recommended choice, so its button comes last.
  await expect(question(page).getByRole('button')).toHaveText(['继续离线', '恢复在线', '去上传'])
  await question(page).getByRole('button', { name: '去上传' }).click()
  await expect(page.locator(`.page[data-route="${OFFLINE_DATA}"]`)).toBeVisible()
  await top(page).getByRole('button', { name: '上传', exact: true }).click()
  await expect(top(page).getByText(/共 1 项/)).toBeVisible()
})

test('if the user chose to stay offline, the app waits for a while before it offers online mode again', async ({
  page,
  app,
  server,
}) => {
  await page.clock.install()
  const checks = () => server.calls('GetLoginUserInfo').length
  /**
   * Simulates a network failure and its end. The browser reports neither, so the app has to detect both by its own
   * checks.
   */
  async function interruptNetwork() {
    for (const fault of [{ status: 502 }, {}]) {
      server.fail('/api/', fault)
      const before = checks()
      await page.clock.runFor(15_000)
      await expect.poll(checks).toBeGreaterThan(before)
    }
    await page.waitForTimeout(500)
  }
  await app.signIn('field')
  await app.open('pages/application/application')
  await workOffline(page)
  await reconnect(page)
  const stayOffline = () => question(page).getByRole('button', { name: '继续离线' }).click()
  await stayOffline()
  await interruptNetwork()
  await expect(question(page)).toHaveCount(0)
  await page.reload()
  await localRows(page, 'select 1')
  await interruptNetwork()
  await expect(question(page)).toHaveCount(0)
  await page.clock.fastForward('15:00')
  await stayOffline()
  // The network has not failed again, so the app doesn't ask again whether to go online.
  await page.clock.fastForward('16:00')
  await page.waitForTimeout(1000)
  await expect(question(page)).toHaveCount(0)
  await top(page).getByRole('button', { name: '恢复在线' }).click()
  await expect(top(page).getByRole('button', { name: '通讯录' })).toBeVisible()
})

test('when the network is back, the app of a trainee returns to online mode without a question, whatever the browser reports', async ({
  page,
  app,
}) => {
  await page.addInitScript(() => Object.defineProperty(Navigator.prototype, 'onLine', { get: () => false }))
  await app.signIn('trainee')
  await app.open('pages/score/score', { trainTypeId: 'class-1-1' })
  await workOffline(page)
  await reconnect(page)
  await expect.poll(() => page.evaluate(() => localStorage.getItem('app:isOnline'))).toBe('1')
  await expect(question(page)).toHaveCount(0)
})

test('a user who signed in offline can go online and upload with one tap, even on a very slow network', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(OFFLINE_DATA)
  await storePendingPoint(page)
  // Remove the token, because a user who signed in offline has no token.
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

test('a user whose session expired while they were offline must sign in again, and keeps the text that they typed', async ({
  page,
  app,
  server,
}) => {
  const SCORE = 'pages/score/score'
  await app.signIn('trainee')
  await app.open(SCORE, { trainTypeId: 'class-1-1' })
  await page.evaluate(() => localStorage.setItem('app:access_token', JSON.stringify(`x.${btoa('{"exp":1000}')}.x`)))
  await workOffline(page)
  const comment = top(page).locator('textarea')
  await comment.fill('老师讲得很细')
  await comment.blur()
  await reconnect(page)
  await question(page).getByRole('button', { name: '去登录' }).click()
  await expect(page.locator('.captcha img')).toBeVisible()
  await top(page).getByRole('button', { name: '忘记密码' }).click()
  await top(page).getByRole('button', { name: '返回' }).click()
  await expect(page.locator('.captcha img')).toBeVisible()
  // The network fails again before the user has signed in.
  server.fail('/api/', { silent: true })
  await page.goBack()
  await expect(comment).toHaveValue('老师讲得很细')
  const before = server.calls('GetLoginUserInfo').length
  await reconnect(page)
  await expect.poll(() => server.calls('GetLoginUserInfo').length).toBe(before + 1)
  server.fail('/api/', {})
  await reconnect(page)
  await question(page).getByRole('button', { name: '去登录' }).click()
  await top(page).getByPlaceholder('请输入用户名或手机号').fill('xueyuan')
  await top(page).getByPlaceholder('请输入密码').fill(demoPassword)
  await typeCode(page)
  await top(page).getByRole('button', { name: '登录', exact: true }).click()
  await expect(page.locator('.menu-bar button')).toHaveCount(4)
  await page.evaluate((to) => void (location.hash = `#/${to}`), `${SCORE}?trainTypeId=class-1-1`)
  await expect(comment).toHaveValue('老师讲得很细')
})

test('a script that failed to load when the app started is loaded when the network is back', async ({ page, app }) => {
  app.expectError(/preload CSS|dynamically imported/)
  await app.signIn('field')
  await page.route('**/assets/afterFirstPage*', (route) => route.abort(), { times: 1 })
  const failure = page.waitForEvent('requestfailed', (request) => request.url().includes('afterFirstPage'))
  await app.open(OFFLINE_DATA)
  await failure
  await reconnect(page)
  await page.waitForTimeout(1000)
  // Some browsers request the script again only after a reload, and the app reloads when the user opens a page.
  await page.evaluate(() => void (location.hash = '#/pages/application/application'))
  await expect(async () => expect(await localRows(page, 'select 1 as one')).toEqual([{ one: 1 }])).toPass()
})

/** Simulates a browser that requests a script that has failed only after a reload. Returns the number of reloads. */
async function failUntilReload(page: Page, script: string) {
  let starts = 0
  page.on('request', (request) => {
    if (request.isNavigationRequest() && request.frame() === page.mainFrame()) starts++
  })
  await page.route(`**/assets/${script}*.js`, (route) => (starts > 1 ? route.continue() : route.abort()))
  return () => starts - 1
}

for (const [what, script] of [
  ['a script of the app', 'afterFirstPage'],
  ['the script of a page', 'dutylogAdd'],
] as const)
  test(`if the browser requests ${what} again only after a reload, the app reloads when the user opens a page`, async ({
    page,
    app,
  }) => {
    app.expectError(/dynamically imported/)
    await app.signIn('field')
    const reloads = await failUntilReload(page, script)
    await app.open('pages/application/dutylog/dutylogList')
    await expect(page.getByText('值班日志（3）')).toBeVisible()
    if (script === 'afterFirstPage') {
      await reconnect(page)
      await page.waitForTimeout(1000)
    }
    expect(reloads()).toBe(0)
    await top(page).getByRole('button', { name: '新增' }).click()
    if (script === 'dutylogAdd') await top(page).getByRole('button', { name: '重试' }).click()
    await expect(top(page).getByRole('button', { name: '提交' })).toBeVisible()
    expect(reloads()).toBe(1)
    expect(await localRows(page, 'select 1 as one')).toEqual([{ one: 1 }])
  })

test('if the browser requests the script of a tab again only after a reload, "重试" reloads the app, but not while the user opens another tab or takes a photo', async ({
  page,
  app,
  server,
}) => {
  app.expectError(/dynamically imported/)
  await app.signIn('field')
  const reloads = await failUntilReload(page, 'KindSurvey')
  const tasks = server.store.rows('TASK_ASSIGNMENT')
  const { GUID, UNIFIEDCODE } = tasks.find((task) => task.STATUS === '待巡查' && task.DISASTERTYPE === '滑坡')!
  await app.open(PATROL, { type: 'xpc', GUID, UNIFIEDCODE, ZHLX: '滑坡' })
  const form = formOn(page, PATROL)
  const openTab = (name: string) => page.getByRole('tab', { name, exact: true }).click()
  await form.fill('XCINFO', '裂缝加宽')
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  const retry = top(page).getByRole('button', { name: '重试' })
  await openTab('调查表')
  await retry.click()
  await openTab('巡排查记录')
  await page.waitForTimeout(2000)
  expect(reloads()).toBe(0)
  // A slow phone returns a photo seconds after the user has taken it.
  const chooser = page.waitForEvent('filechooser')
  await form.section('多媒体').click()
  await form.form.getByRole('button', { name: '添加文件' }).first().click()
  await page.getByText('从相册选择').click()
  const photo = await chooser
  await openTab('调查表')
  await retry.click()
  await page.waitForTimeout(2000)
  expect(reloads()).toBe(0)
  await photo.setFiles([])
  await retry.click()
  await question(page).getByRole('button', { name: '恢复', exact: true }).click()
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('裂缝加宽')
  await openTab('调查表')
  await expect(form.row('VILLAGE')).toBeVisible()
  expect(reloads()).toBe(1)
})

test('if a page did not load without a network, the user can open it when the network is back, without a reload if the browser requests the script again', async ({
  page,
  app,
}) => {
  app.expectError(/dynamically imported/)
  await app.signIn('field')
  await app.open('pages/application/dutylog/dutylogList')
  await localRows(page, 'select 1')
  const search = top(page).getByRole('searchbox')
  await search.fill('周')
  const filesOfApp = /\/(assets\/.*)?$/
  let requests = 0
  await page.route(filesOfApp, (route) => {
    if (route.request().url().includes('dutylogAdd')) requests++
    return route.abort()
  })
  await top(page).getByRole('button', { name: '新增' }).click()
  const retry = top(page).getByRole('button', { name: '重试' })
  await retry.waitFor()
  const secondFailure = page.waitForEvent('console', (message) => message.text().includes('did not load'))
  await retry.click()
  await secondFailure
  await expect(retry).toBeVisible()
  await page.unroute(filesOfApp)
  await retry.click()
  await expect(top(page).getByRole('button', { name: '提交' })).toBeVisible()
  await page.goBack()
  // Chromium 149 requests the script only once. There the app has to reload, which empties the search.
  await expect(search).toHaveValue(requests > 1 ? '周' : '')
})

test('if the viewer for photos did not load, a photo opens after a few taps, even if the browser requests the script again only after a reload', async ({
  page,
  app,
}) => {
  await app.signIn('trainee')
  const reloads = await failUntilReload(page, 'PreviewLayer')
  await app.open('pages/user/certificate/cardList')
  await page.getByText('已制证').first().click()
  const photo = page.getByAltText('证件图片')
  await photo.click()
  await expect(page.getByText('照片打开失败')).toBeVisible()
  expect(reloads()).toBe(0)
  await photo.click()
  await expect.poll(reloads).toBe(1)
  await photo.click()
  await expect(page.locator('.van-image-preview')).toBeVisible()
})

test('input that was typed just before such a reload is restored', async ({ page, app }) => {
  app.expectError(/dynamically imported/)
  await app.signIn('field')
  const reloads = await failUntilReload(page, 'dutyPeople')
  await app.open('pages/application/dutylog/dutylogList')
  await top(page).getByRole('button', { name: '新增' }).click()
  const form = formOn(page, 'pages/application/dutylog/dutylogAdd')
  await form.fill('WEATHER', '暴雨')
  await form.row('DUTYNAME').click()
  await top(page).getByRole('button', { name: '重试' }).click()
  await top(page)
    .getByText(/^周建军/)
    .click()
  await top(page).getByRole('button', { name: '选择' }).click()
  expect(reloads()).toBe(1)
  await question(page).getByRole('button', { name: '恢复', exact: true }).click()
  await expect(form.row('WEATHER').locator('input')).toHaveValue('暴雨')
})

for (const [when, prepare, next] of [
  [
    'the server no longer responds',
    // The app also requests the start page when the scripts fail. This request gets a response.
    (page: Page) => {
      let requests = 0
      return page.route(new URL('/', page.url()).href, (route) => (requests++ ? undefined : route.continue()))
    },
    'button:text("新增")',
  ],
  ['the user works offline', workOffline, 'button:text("新增")'],
  [
    'the page below may contain input',
    (page: Page) => top(page).getByRole('button', { name: '新增' }).click(),
    '[data-field~="DUTYNAME"]',
  ],
] as const)
  test(`if scripts have failed to load and ${when}, the next page opens without a reload`, async ({ page, app }) => {
    await app.signIn('field')
    await app.open('pages/application/dutylog/dutylogList')
    await prepare(page)
    await expect(top(page).locator(next)).toBeVisible()
    let reloads = 0
    page.on('load', () => reloads++)
    // A script that fails repeatedly causes these events.
    await page.evaluate(() => {
      for (let failures = 0; failures < 2; failures++) dispatchEvent(new Event('vite:preloadError'))
    })
    await page.waitForTimeout(500)
    const open = await page.locator('.page').count()
    await top(page).locator(next).click()
    await expect(page.locator('.page')).toHaveCount(open + 1)
    await expect(top(page).getByLabel('加载中')).toHaveCount(0)
    await page.waitForTimeout(1000)
    expect(reloads).toBe(0)
  })

test('offline, a list on a map shows the records on the phone, and online it shows the records of the server again', async ({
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
  // This test runs without a service worker.
  await expect(question(page)).toContainText('要有网络才能重新打开')
  await question(page).getByRole('button', { name: '离线继续' }).click()
  await expect(list.getByText('甲坡')).toBeVisible()
  server.fail('/api/', {})
  await reconnect(page)
  await question(page).getByRole('button', { name: '恢复在线' }).click()
  await expect(list.getByText('玉堂街道老鹰岩滑坡')).toBeVisible()
})
