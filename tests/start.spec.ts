import { expect, test } from './fixture'
import { localRows } from './forms'

test('the app starts and has its settings', async ({ page, app }) => {
  await app.open('pages/login/login')
  await expect(page.locator('#app')).not.toBeEmpty()
  const settings = await page.evaluate(async () => (await fetch('/settings.json')).json())
  expect(settings.cipherKey).toHaveLength(16)
})

for (const [what, play, told] of [
  ['cannot run the app', () => Reflect.deleteProperty(Array.prototype, 'findLast'), /无法打开.*请更新浏览器/],
  [
    'has no files for the database',
    () => Reflect.deleteProperty(StorageManager.prototype, 'getDirectory'),
    /离线.*请更新浏览器/,
  ],
  [
    'is to remember nothing',
    () => {
      StorageManager.prototype.getDirectory = () => Promise.reject(new DOMException('', 'SecurityError'))
    },
    /离线.*退出隐私浏览/,
  ],
  [
    'has not a byte of room left',
    () => {
      StorageManager.prototype.getDirectory = () => Promise.reject(new DOMException('', 'InvalidStateError'))
    },
    /离线.*清理空间/,
  ],
  ['came by plain http', () => void Object.defineProperty(window, 'isSecureContext', { value: false }), /https/],
] as const)
  test(`a browser that ${what} says what to do`, async ({ page, app }) => {
    await page.addInitScript(play)
    await app.open('pages/login/login')
    await expect(page.getByText(told)).toBeVisible()
  })

test('a signed-in session is in the browser', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/index')
  const user = await page.evaluate(() => JSON.parse(localStorage.getItem('app:userInfo') ?? '{}'))
  expect(user).toMatchObject({ RealName: '陈志强', xzqhcode: '510181' })
})

for (const [after, mode, token] of [
  ['a session that has run out', '1', `x.${btoa('{"exp":1000}')}.x`],
  ['work without a network', '2', ''],
] as const)
  test(`after ${after} the phone's records ask for the password; a closed app comes back`, async ({ page, app }) => {
    const record = page.locator('.page:not([inert])').getByText('新发滑坡')
    const password = page.locator('.page:not([inert])').getByPlaceholder('请输入密码')
    await app.signIn('field')
    await app.open('pages/user/offlineData/offlineData')
    await localRows(
      page,
      `insert into tbl_hazardbasicinfo_history (GUID, DISASTERNAME, UNIFIEDCODE, ISUPLOAD, DISASTERTYPE)
       values ('g1', '新发滑坡', '510181010001', '1', '滑坡')`,
    )
    await page.evaluate(
      ([mode, token]) => {
        localStorage.setItem('app:isOnline', mode)
        localStorage.setItem('app:access_token', JSON.stringify(token))
      },
      [mode, token],
    )
    // The phone had closed the app with this page open.
    await page.reload()
    await expect(record).toBeVisible()

    const another = await page.context().newPage()
    await another.goto(page.url())
    await expect(another.getByPlaceholder('请输入密码')).toBeVisible()
    // The tables are of one window at a time: it might get them during the reload.
    await another.close()
    // Whoever is at work in the first window stays there.
    await page.reload()
    await expect(record).toBeVisible()

    await app.open('pages/user/offlineData/offlineData')
    await expect(password).toBeVisible()
    expect(await record.count()).toBe(0)
    // Neither do the pages from before come back behind it.
    await page.goBack()
    await expect(page).toHaveURL('about:blank')
    await page.goBack()
    await expect(password).toBeVisible()
  })
