/*
 * Checks how the app starts when something is in its way: an unsuitable browser, a lost script, or
 * a session that no longer counts. Obstacles are put in place first, with `addInitScript`,
 * `page.route` or direct writes to localStorage, and then the app is opened and its reaction read
 * from the page. The last tests also use `app.signIn` to begin with a session and `localRows` to
 * put a record into the phone database.
 */
import { expect, test } from './fixture'
import { localRows } from './forms'

test('the app starts, and the server provides its settings', async ({ page, app }) => {
  await app.open('pages/login/login')
  await expect(page.locator('#app')).not.toBeEmpty()
  const settings = await page.evaluate(async () => (await fetch('/settings.json')).json())
  expect(settings.cipherKey).toHaveLength(16)
})

for (const [problem, prepare, message] of [
  ['is too old for the app', () => Reflect.deleteProperty(Array.prototype, 'findLast'), /无法打开.*请更新浏览器/],
  [
    'can store no files for the phone database',
    () => Reflect.deleteProperty(StorageManager.prototype, 'getDirectory'),
    /离线.*请更新浏览器/,
  ],
  [
    'is in private mode',
    () => {
      // This case and the next differ just in the name of the error. The app has to tell them
      // apart by it: 'SecurityError' leads to the advice to leave private browsing,
      // 'InvalidStateError' to the advice to free some space.
      StorageManager.prototype.getDirectory = () => Promise.reject(new DOMException('', 'SecurityError'))
    },
    /离线.*退出隐私浏览/,
  ],
  [
    'has no storage space left',
    () => {
      StorageManager.prototype.getDirectory = () => Promise.reject(new DOMException('', 'InvalidStateError'))
    },
    /离线.*清理空间/,
  ],
  [
    'has opened the app over plain http',
    () => void Object.defineProperty(window, 'isSecureContext', { value: false }),
    /https/,
  ],
] as const)
  test(`in a browser that ${problem}, a message says what the user can do`, async ({ page, app }) => {
    // Playwright sends the source of `prepare` to the browser and runs it before the page's own
    // scripts, so these functions can't use variables of the test.
    await page.addInitScript(prepare)
    await app.open('pages/login/login')
    await expect(page.getByText(message)).toBeVisible()
    // The button for a start that takes too long would not help here.
    await expect(page.getByAltText('重试')).toHaveCount(0)
  })

test('if a script is lost at the start, a button appears after 15 seconds that opens the same page again', async ({
  page,
  app,
}) => {
  const script = /\/assets\/main-[^/]*\.js/
  await page.route(script, (route) => route.abort())
  await app.open('pages/login/phoneLogin')
  const retry = page.getByRole('button', { name: '重试' })
  // Moves all animations of the page to the given time instead of waiting. The button is brought
  // in by an animation, which works even though the script never arrived.
  const waitUntil = (ms: number) =>
    page.evaluate((ms) => document.getAnimations().forEach((animation) => (animation.currentTime = ms)), ms)
  await waitUntil(14_000)
  await expect(page.getByText('正在打开')).toBeVisible()
  await expect(retry).toBeHidden()
  await waitUntil(15_100)
  // Starts listening before the tap; the request could otherwise fail before anybody waits for it.
  const secondStart = page.waitForEvent('requestfailed', (request) => script.test(request.url()))
  await retry.tap()
  await secondStart
  await page.unroute(script)
  // The retry has loaded the page again and its animations began anew, so the time must be moved
  // forward once more.
  await waitUntil(15_100)
  // Taps near the upper left corner, so the button must react there too and not just in its
  // middle.
  await retry.tap({ position: { x: 20, y: 20 } })
  await expect(page.locator('.page[data-route="pages/login/phoneLogin"]')).toBeVisible()
})

test('`app.signIn` of the test fixture stores the name and the region of the user, as a real sign-in does', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open('pages/index')
  const user = await page.evaluate(() => JSON.parse(localStorage.getItem('app:userInfo') ?? '{}'))
  expect(user).toMatchObject({ RealName: '陈志强', xzqhcode: '510181' })
})

// The first token has the shape of a JWT whose payload says `exp: 1000`, that is 1000 seconds
// after the start of 1970, long expired. Offline work has no token at all.
for (const [after, mode, token] of [
  ['an expired session', '1', `x.${btoa('{"exp":1000}')}.x`],
  ['offline work', '2', ''],
] as const)
  test(`after ${after}, the user must sign in again in a new window, but not if the phone restores the app`, async ({
    page,
    app,
  }) => {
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
        // The mode is already valid JSON as plain digits, whereas the token needs `JSON.stringify`
        // to get its quotes.
        localStorage.setItem('app:isOnline', mode)
        localStorage.setItem('app:access_token', JSON.stringify(token))
      },
      [mode, token],
    )
    // The phone closes the app, and later restores the app and this page.
    await page.reload()
    await expect(record).toBeVisible()

    // A new window shares localStorage with the first but starts with its own empty
    // sessionStorage, and there the app must ask for the password.
    const another = await page.context().newPage()
    await another.goto(page.url())
    await expect(another.getByPlaceholder('请输入密码')).toBeVisible()
    // Close the second window before the reload. Only one window at a time can use the phone database, and during the
    // reload the second window might take it over.
    await another.close()
    // The user in the first window can continue to work.
    await page.reload()
    await expect(record).toBeVisible()

    await app.open('pages/user/offlineData/offlineData')
    await expect(password).toBeVisible()
    // Counts once without retrying, so a record that is still in the page next to the form fails
    // the test.
    expect(await record.count()).toBe(0)
    // After the app has asked for a sign-in, the back key must not lead to the earlier pages.
    await page.goBack()
    await expect(page).toHaveURL('about:blank')
    // A further step back lands in the app again, and there too the password is asked for.
    await page.goBack()
    await expect(password).toBeVisible()
  })
