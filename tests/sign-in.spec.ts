/*
 * Plays the sign-in page in a browser against a test server and checks the result from three
 * sides: what the user sees, what localStorage holds and which requests arrived. The usual path is
 * `app.open`, then `signIn`, then a look at the tab bar, whose buttons show that a session is
 * open. Failures are planted with `server.fail` or `page.route` ahead of the step that should meet
 * them, so moving those calls changes what a test proves. Steps of one test share the localStorage
 * entries under `app:`; putting an empty `access_token` there and opening the page again stands
 * for a session that has ended.
 */
import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import type { Page } from '@playwright/test'
import { expect, test } from './fixture'
import { localRows, typeCode } from './forms'
import { testBuildFolder } from './setup'

/**
 * Leaves out pages marked `inert`. Otherwise the same placeholder on a covered page would match
 * too, and Playwright refuses to act on a locator with two matches. A locator is looked up again
 * at each use, so one made here stays valid after a change of page.
 */
const field = (page: Page, name: string) => page.locator('.page:not([inert])').getByPlaceholder(name)
/**
 * Needs `exact`, because names otherwise match by substring and '登录' would also find '手机登录'.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/**
 * Gives an empty string both for a key that is missing and for one that holds an empty JSON text,
 * so a check for '' means "no usable value", not "never written".
 */
const stored = (page: Page, key: string) =>
  page.evaluate((k) => JSON.parse(localStorage.getItem(`app:${k}`) ?? '""'), key)

/** Fills in the sign-in form and submits it. */
async function signIn(page: Page, account = 'xueyuan', password = 'demo@2024', captcha = '1234') {
  // `fill` replaces the old content, so `signIn` can run again on a form that still holds a
  // refused attempt.
  await field(page, '请输入用户名或手机号').fill(account)
  await field(page, '请输入密码').fill(password)
  await typeCode(page, captcha)
  await button(page, '登录').click()
}

/**
 * Serves as the sign of an open session. The count also tells the kind of user: 4 tabs for the
 * trainee, 5 for the field worker, 3 for the examiner.
 */
const tabs = (page: Page) => page.locator('.menu-bar button')

test('a trainee stays signed in after a restart of the app, and their password is never stored as plain text', async ({
  page,
  app,
}) => {
  await app.open('pages/login/login')
  await signIn(page)
  await expect(tabs(page)).toHaveText(['首页', '培训', '考试', '我的'])
  expect(await stored(page, 'userInfo')).toMatchObject({ account: 'xueyuan', user_name: '李晓雨' })
  expect(await stored(page, 'isOnline')).toBe(1)
  // Copies the whole storage into one text, so the password would be found under whatever key it
  // was saved.
  const storage = await page.evaluate(() => JSON.stringify({ ...localStorage }))
  expect(storage).not.toContain('demo@2024')
  // The stored settings must not contain secrets.
  expect(storage).not.toContain('qelvora-demo-key')

  // Opens the sign-in page on purpose: with a stored session the app must go on to the tabs and
  // not ask again.
  await app.open('pages/login/login')
  await expect(tabs(page)).toHaveCount(4)

  // Ends the session but keeps the other entries. The form must then offer account and password
  // again, which shows that the password was kept in some form and the search for plain text did
  // not pass just because nothing was saved.
  await page.evaluate(() => localStorage.setItem('app:access_token', '""'))
  await app.open('pages/login/login')
  await expect(field(page, '请输入用户名或手机号')).toHaveValue('xueyuan')
  await expect(field(page, '请输入密码')).toHaveValue('demo@2024')
})

test('after a field worker has signed in, the phone stores their user data, their region and the option lists', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/login/login')
  await signIn(page, 'diaocha')
  await expect(tabs(page)).toHaveCount(5)
  await expect
    .poll(() => stored(page, 'userInfo'))
    .toMatchObject({ RealName: '陈志强', userName: 'diaocha', role: 'user', xzqhcode: '510181', xzqhname: '都江堰市' })
  // While the entry is missing, `stored` gives '' and `.Success` of that is undefined, so the poll
  // goes on instead of failing with an error.
  await expect.poll(async () => (await stored(page, 'dataItem')).Success).toBe(true)
  // The app must send each request only once, because every request takes time on a slow network.
  for (const call of ['MD5Helper', 'GetLoginUserInfo']) expect(server.calls(call)).toHaveLength(1)
})

test('a user who signs in with an examiner account gets the tabs for examiners', async ({ page, app }) => {
  await app.open('pages/login/login')
  await page.getByLabel('管理员账户').check()
  // The two boxes exclude each other: checking the second must clear the first.
  await page.getByLabel('考评员账户').check()
  await expect(page.getByLabel('管理员账户')).not.toBeChecked()
  await signIn(page, 'kaoping')
  await expect(tabs(page)).toHaveText(['首页', '考评', '我的'])
})

/**
 * `typed` holds the arguments of `signIn` in order: account, password, captcha. Entries left out
 * fall back to the defaults, so ['xueyuan', 'demo@2025'] is sent with the correct captcha. The
 * last case types a single space, which must count as no password.
 */
const refusals: [name: string, typed: string[], message: string][] = [
  ['wrong password', ['xueyuan', 'demo@2025'], '用户名或密码错误'],
  ['wrong captcha', ['xueyuan', 'demo@2024', '99'], '验证码不正确'],
  ['captcha typed in Chinese', ['xueyuan', 'demo@2024', '验证码'], '验证码不正确'],
  ['no password', ['xueyuan', ' '], '请输入密码！'],
]
for (const [name, typed, message] of refusals)
  test(`if a sign-in is refused (${name}), the user sees the reason, and the next attempt works`, async ({
    page,
    app,
  }) => {
    await app.open('pages/login/login')
    await signIn(page, ...typed)
    await expect(page.getByText(message)).toBeVisible()
    // The progress notice has to go away after a refusal too, or it would stay over the form.
    await expect(page.getByText('正在登录...')).toBeHidden()
    // The account stays filled in, and the next attempt works.
    await expect(field(page, '请输入用户名或手机号')).toHaveValue('xueyuan')
    await signIn(page)
    await expect(tabs(page)).toHaveCount(4)
  })

// Each entry pairs the words for the test title with the answer that the server is told to give.
// The HTML page comes with status 200, so the app can't rely on the status alone to recognise a
// failure.
for (const [name, failure] of Object.entries({
  'no response': { silent: true },
  'status 500': { status: 500, json: { code: 500, success: false } },
  'an HTML page': { status: 200, text: '<html><body>Bad gateway</body></html>' },
}))
  test(`if a sign-in gets ${name} from the server, the app shows a message and opens no session`, async ({
    page,
    app,
    server,
  }) => {
    await app.open('pages/login/login')
    await expect(page.locator('.captcha img')).toBeVisible()
    server.fail('/oauth/token', failure)
    await signIn(page)
    await expect(page.getByText('登陆失败')).toBeVisible()
    await expect(page.getByText('正在登录...')).toBeHidden()
    // A failed sign-in must leave no token, because a stored one would let the next start skip the
    // form.
    expect(await stored(page, 'access_token')).toBe('')
  })

test('if a sign-in gets no response, the app offers the offline sign-in', async ({ page, app, server }) => {
  // Filters by text, since other messages on the page may have the role `status` as well.
  const offlineHint = page.getByRole('status').filter({ hasText: '连接不上服务器' })
  await app.open('pages/login/login')
  await expect(page.locator('.captcha img')).toBeVisible()
  await expect(offlineHint).toBeHidden()
  // With `times: 1` just the first sign-in goes unanswered, so the later attempt in this test
  // reaches a working server.
  server.fail('/oauth/token', { silent: true, times: 1 })
  await signIn(page)
  await expect(page.getByText('登陆失败')).toBeVisible()
  await offlineHint.getByRole('button', { name: '离线登录' }).click()
  // The button that submits the offline form has spaces between its characters, which tells it
  // apart from the '离线登录' button that leads there.
  await expect(button(page, '离 线 登 录')).toBeVisible()
  await expect(page.locator('.page:not([inert])').getByPlaceholder('请输入用户名或手机号')).toHaveValue('xueyuan')
  await field(page, '请输入密码').fill('demo@2024')
  await button(page, '离 线 登 录').click()
  // No sign-in has succeeded on this phone so far, so there is nothing to compare the password
  // with. The message must explain that, although account and password are right.
  await expect(page.getByText(/账户不存在！.*还不知道任何人的密码/)).toBeVisible()
  await page.goBack()
  // The server responds again and refuses the password. The app must not report this as a network problem.
  await signIn(page, 'xueyuan', 'demo@2025')
  await expect(page.getByText('用户名或密码错误')).toBeVisible()
  await expect(offlineHint).toBeHidden()

  // Without a server there is no captcha, so only the offline sign-in is possible.
  server.fail('/oauth/captcha', { silent: true })
  await app.open('pages/login/login')
  await expect(offlineHint).toBeVisible()
})

test('if the network fails right after the sign-in page has loaded, the user can sign in when the network is back', async ({
  page,
  app,
}) => {
  // The browser reports this error when it can't preload a file.
  app.expectError(/Unable to preload CSS/)
  const firstBuild = readFileSync(`${testBuildFolder}/index.html`, 'utf8')
  // Lets through the files that index.html names and aborts the rest. The page itself can
  // therefore start, while the parts that are loaded later are missing, as if the connection broke
  // in between.
  await page.route('**/assets/*', (route) =>
    firstBuild.includes(basename(route.request().url())) ? route.continue() : route.abort(),
  )
  await app.open('pages/login/login')
  const startPage = new URL('/', page.url()).href
  // Blocks the start page as well, so a reload can't rescue the app. This must come after
  // `app.open`, which needs that page itself.
  await page.route(startPage, (route) => route.abort())
  await signIn(page, 'diaocha')
  await expect(page.getByText('登陆失败')).toBeVisible()
  await button(page, '立即注册').click()
  await expect(page.getByText('网络异常，请稍后重试')).toBeVisible()
  await page.unroute('**/assets/*')
  await page.unroute(startPage)
  // Some browsers request the missing scripts only after a reload, which empties the form.
  await expect(async () => {
    // The whole sign-in is repeated until the tabs appear. The limit of 5 seconds ends a try that
    // a reload has spoilt, so that `toPass` can fill in the form afresh.
    await signIn(page, 'diaocha')
    await expect(tabs(page)).toHaveCount(5, { timeout: 5000 })
  }).toPass()
  // The phone database also works after the network failure.
  expect(await localRows(page, 'select 1 as one')).toEqual([{ one: 1 }])
})

test('a user with a weak password must change it before they can sign in', async ({ page, app }) => {
  await app.open('pages/login/login')
  await signIn(page, 'ruomima', '123456')
  await expect(page.getByText('密码过于简单，请先修改密码!')).toBeVisible()
  await expect(page).toHaveURL(/Forget/)
  // A token kept here would open the session at the next start, and the user could go round the
  // change of password.
  expect(await stored(page, 'access_token')).toBe('')
})

test("a user who needs a face check can't sign in without this check", async ({ page, app, context }) => {
  // Grants the camera in advance, so no permission prompt holds up the page for the face check.
  await context.grantPermissions(['camera'])
  await app.open('pages/login/login')
  await signIn(page, 'renlian')
  await expect(page).toHaveURL(/identityAuth/)
  await expect(page.getByText('正在登录...')).toBeHidden()
  // A complete sign-in sets this entry to 1, as the first test shows. It must stay empty while the
  // face check is still open.
  expect(await stored(page, 'isOnline')).toBe('')
})

test('if the server requires SMS codes, the sign-in form asks for an SMS code instead of the captcha', async ({
  page,
  app,
  server,
}) => {
  // Set before the page is opened, because the form decides by this parameter which code it asks
  // for.
  server.store.put('parameter', 'key', { key: 'accountLogin.smsCodeEnable', value: 'true' })
  await app.open('pages/login/login')
  await expect(field(page, '请输入手机验证码')).toBeVisible()
  await expect(button(page, '手机登录')).toBeHidden()
  await button(page, '获取验证码').click()
  await expect(page.getByText('请先输入账户密码')).toBeVisible()
  await field(page, '请输入用户名或手机号').fill('xueyuan')
  // The space at the end is not part of the password, and the sign-in below must succeed all the
  // same.
  await field(page, '请输入密码').fill('demo@2024 ')
  // The request for a code fails. The form must not start its countdown.
  server.fail('SMSCodeAccount', { silent: true, times: 1 })
  await button(page, '获取验证码').click()
  await expect(page.getByText('网络异常，请稍后重试')).toBeVisible()
  await button(page, '获取验证码').click()
  await expect(page.getByText('验证码已发送')).toBeVisible()
  // The label shows the seconds left. The pattern accepts 50s to 59s, which leaves the check about
  // ten seconds before it would miss the countdown, and the button must be disabled meanwhile.
  await expect(page.getByRole('button', { name: /^5\ds$/ })).toBeDisabled()
  await field(page, '请输入手机验证码').fill('123456')
  await button(page, '登录').click()
  await expect(tabs(page)).toHaveCount(4)
})

test('a user can sign in with their phone number and an SMS code', async ({ page, app, server }) => {
  await app.open('pages/login/login')
  await button(page, '手机登录').click()
  // Ten digits are one too few, so the form must refuse before it reports a code as sent. The
  // number filled in next has eleven.
  await field(page, '请输入手机号').fill('1380000000')
  await button(page, '获取验证码').click()
  await expect(page.getByText('请先输入正确的手机号')).toBeVisible()
  await field(page, '请输入手机号').fill('13800000001')
  await button(page, '获取验证码').click()
  await expect(page.getByText('验证码已发送')).toBeVisible()
  await field(page, '请输入验证码').fill('123456')
  server.fail('loginPhone', { silent: true, times: 1 })
  await button(page, '登录').click()
  await expect(page.getByText('登陆失败')).toBeVisible()
  // The second click uses the same code again: a request that got no answer must not force the
  // user to ask for a new one.
  await button(page, '登录').click()
  await expect(tabs(page)).toHaveCount(4)
  expect(await stored(page, 'userflag')).toEqual({ phone: '13800000001', flagSelect: true })
})

test('if the server does not know the session of a user any more, the app opens the sign-in page only once', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('trainee')
  const unknownSession = { json: { code: 400, success: false, msg: '用户未登录。' } }
  // Several requests get the refusal, two for the settings and one for the captcha. Each of them
  // could send the user to the sign-in page, and the count of `.page` at the end shows that the
  // pages did not pile up.
  server.fail('getAppBaseConfig', { ...unknownSession, times: 2 })
  server.fail('/oauth/captcha', { ...unknownSession, times: 1 })
  await app.open('pages/login/login')
  await expect(page.getByText('用户未登录，请退出重新登录!')).toBeVisible()
  await expect(field(page, '请输入用户名或手机号')).toBeVisible()
  // The first captcha request was answered with the refusal, so a new picture has to be fetched
  // before the form can be used.
  await button(page, '点击刷新验证码').click()
  await signIn(page)
  await expect(tabs(page)).toHaveCount(4)
  await expect(page.locator('.page')).toHaveCount(1)
})

for (const when of ['before the first start', 'during the sign-in'])
  test(`if the storage of the phone is full ${when}, the sign-in shows a message and opens no session`, async ({
    page,
    app,
    server,
  }) => {
    const fill = () =>
      page.evaluate(() => {
        // Tries sizes from 4,194,304 characters down to 1, each under its own key. With 5,000,000
        // characters free, the first fits and leaves about 805,000; the next two are too large,
        // 524,288 fits, and so on until hardly a character is left. Shifting 1 to the right gives
        // 0 and ends the loop.
        for (let size = 1 << 22; size; size >>= 1)
          try {
            localStorage.setItem(`filler${size}`, 'x'.repeat(size))
          } catch {
            // There is no space for a text of this size, so try half the size.
          }
      })
    if (when === 'before the first start') {
      // The settings file has the same origin as the app, so its page can fill the storage before
      // any code of the app has run.
      await page.goto(`${server.origin}/settings.json`)
      await fill()
    }
    await app.open('pages/login/login')
    await expect(page.locator('.captcha img')).toBeVisible()
    // Fills up what is still free after the start, so the sign-in itself finds no room in either
    // case.
    await fill()
    await signIn(page)
    await expect(page.getByText('手机存储空间不足，请清理后重试')).toBeVisible()
    expect(await stored(page, 'access_token')).toBe('')
  })

test('in a browser that blocks all storage, the app shows a message instead of its pages', async ({ page, app }) => {
  await page.addInitScript(() => {
    const get = () => {
      throw new DOMException('Access is denied for this document.', 'SecurityError')
    }
    // Replaces the properties by getters that throw, since a browser that blocks storage already
    // fails when `window.localStorage` is read, before any call on it. The script runs ahead of
    // the app's own code in the page.
    for (const name of ['localStorage', 'sessionStorage']) Object.defineProperty(window, name, { get })
  })
  await app.open('pages/login/login')
  await expect(page.getByText(/不允许本应用保存数据/)).toBeVisible()
})

test('if a new version was deployed after the app was loaded, a sign-in loads the new version', async ({
  page,
  app,
  server,
}) => {
  app.expectError(/preload CSS|dynamically imported/)
  const firstBuild = readFileSync(`${testBuildFolder}/index.html`, 'utf8')
  // Files that the first index.html does not name answer 404, as they do when a deployment has
  // replaced them.
  await page.route('**/assets/*', (route) =>
    firstBuild.includes(basename(route.request().url())) ? route.continue() : route.fulfill({ status: 404 }),
  )
  await app.open('pages/login/login')
  await expect(page.locator('.captcha img')).toBeVisible()
  // Makes the page of the new version: `assets/main-x.js` becomes `assets/new-main-x.js`, and a
  // meta tag marks the page. The renamed script doesn't exist and gets the 404 from above, so the
  // tag is what proves that the new page was loaded.
  const secondBuild = firstBuild
    .replace(/assets\/(?=main)/, 'assets/new-')
    .replace('<title>', '<meta name="build" /><title>')
  // Added after the app has loaded the first version, so the second one shows up just on a reload.
  await page.route(`${server.origin}/`, (route) => route.fulfill({ contentType: 'text/html', body: secondBuild }))
  await signIn(page, 'diaocha')
  await expect(page.locator('meta[name=build]')).toHaveCount(1)
})

test('the home page opens the tab that is given in the URL, and the user can switch to another tab', async ({
  page,
  app,
}) => {
  await app.signIn('examiner')
  // `data` counts the tabs from 0, so 2 selects '考试', the third one. `Type` decides which set of
  // tabs appears: the account is an examiner's, yet the four tabs of a trainee must be shown.
  await app.open('pages/index', { data: 2, Type: 'xy' })
  await expect(tabs(page)).toHaveText(['首页', '培训', '考试', '我的'])
  await expect(page.getByRole('heading', { name: '考试' })).toBeVisible()
  await tabs(page).filter({ hasText: '培训' }).click()
  await expect(page.getByRole('heading', { name: '培训' })).toBeVisible()
  await expect(tabs(page).filter({ hasText: '培训' })).toHaveAttribute('aria-current', 'page')
})

test('right after a password change, the offline sign-in accepts only the new password', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/login/login')
  await signIn(page)
  await expect(tabs(page)).toHaveCount(4)
  await app.open('pages/user/changepassword')
  await field(page, '请输入原密码').fill('demo@2024')
  // The new password has a space on both sides and its confirmation has none. The form must treat
  // them as equal, and the offline sign-in later accepts the text without spaces.
  await field(page, '请输入新密码').fill(' new@20245 ')
  await field(page, '请输入确认密码').fill('new@20245')
  await button(page, '确定').click()
  await expect(page.getByText('密码修改成功！')).toBeVisible()

  // Makes the server useless for data and for sign-ins, so whatever succeeds from here on was
  // decided on the phone.
  for (const part of ['/api/', '/oauth/']) server.fail(part, { status: 502 })
  // Takes the first match, because the hint about the unreachable server can bring a second button
  // with this name.
  await page.locator('.page:not([inert])').getByRole('button', { name: '离线登录' }).first().click()
  await field(page, '请输入用户名或手机号').fill('xueyuan')
  await field(page, '请输入密码').fill('demo@2024')
  await button(page, '离 线 登 录').click()
  await expect(page.getByText('账户不存在！')).toBeVisible()
  await field(page, '请输入密码').fill('new@20245')
  await button(page, '离 线 登 录').click()
  await expect(tabs(page).first()).toBeVisible()
})

test('the offline sign-in fills in the stored password only for the account to which the password belongs', async ({
  page,
  app,
  server,
}) => {
  const account = field(page, '请输入用户名或手机号')
  const password = field(page, '请输入密码')
  const offline = page.locator('.page:not([inert])').getByRole('button', { name: '离线登录' }).first()
  await app.open('pages/login/login')
  await signIn(page, 'diaocha')
  await expect(tabs(page)).toHaveCount(5)
  // The result isn't used. Waiting for the query makes sure that the phone database answers before
  // the server is cut off.
  await localRows(page, 'select 1')
  await page.evaluate(() => localStorage.setItem('app:access_token', '""'))
  for (const part of ['/api/', '/oauth/']) server.fail(part, { status: 502 })

  // The phone closes the app twice, and the user has to sign in each time.
  for (let time = 0; time < 2; time++) {
    await app.open('pages/login/login')
    await offline.click()
    await expect(account).toHaveValue('diaocha')
    await expect(password).toHaveValue('demo@2024')
    // The password has to get from one page to the next without showing up in the address or in
    // the history state, where the browser would keep it.
    expect(await page.evaluate(() => location.href + JSON.stringify(history.state))).not.toContain('demo@2024')
    await button(page, '离 线 登 录').click()
    await expect(tabs(page).first()).toBeVisible()
  }

  await app.open('pages/login/login')
  await offline.click()
  await expect(password).toHaveValue('demo@2024')
  // Changing the account on the offline form must empty the password that was filled in for the
  // previous one.
  await account.fill('xianji')
  await expect(password).toHaveValue('')
  await page.goBack()
  // This time the other account is typed on the online form first and carried over to the offline
  // form.
  await account.fill('xianji')
  await offline.click()
  await expect(account).toHaveValue('xianji')
  // The field is empty at the start, so the next check would pass at once. The pause gives a
  // password that is filled in late the time to appear and fail the test.
  await page.waitForTimeout(500)
  await expect(password).toHaveValue('')

  // Another user signs in by SMS code.
  for (const part of ['/api/', '/oauth/']) server.fail(part, {})
  await app.open('pages/login/phoneLogin')
  await field(page, '请输入手机号').fill('13800000001')
  await field(page, '请输入验证码').fill('123456')
  await button(page, '登录').click()
  await expect(tabs(page)).toHaveCount(4)
  await page.evaluate(() => localStorage.setItem('app:access_token', '""'))
  await app.open('pages/login/login')
  // The last sign-in belonged to someone else, so this account must no longer get a password
  // filled in.
  await account.fill('diaocha')
  await offline.click()
  await expect(account).toHaveValue('diaocha')
  await page.waitForTimeout(500)
  await expect(password).toHaveValue('')
})

test('the fields for accounts and passwords turn off the automatic capital letters of on-screen keyboards', async ({
  page,
  app,
}) => {
  for (const [route, query] of [
    ['login/login'],
    ['login/phoneLogin', { loginType: 2 }],
    ['login/common/Forget'],
    ['register/register'],
  ] as const) {
    await app.open(`pages/${route}`, query)
    const inputs = page.locator('.page:not([inert]) input:not([type=checkbox], [type=radio])')
    // Waits for the page to have inputs. Without this, the count of 0 below would also be met by a
    // page that is still empty.
    await expect(inputs.first()).toBeAttached()
    // Picks the inputs that lack `autocapitalize=off`; the route passed to `expect` names the page
    // on which one was found.
    const changed = inputs.and(page.locator(':not([autocapitalize=off])'))
    await expect(changed, route).toHaveCount(0)
  }
})

test('with very large text, a user can still read the captcha that they type', async ({ page, app }) => {
  // Text at 150 % leaves as little room as a screen of this width.
  await page.setViewportSize({ width: 240, height: 520 })
  await app.open('pages/login/login')
  await expect(page.locator('.captcha img')).toBeVisible()
  const { width } = (await field(page, '请输入验证码').boundingBox())!
  expect(width).toBeGreaterThanOrEqual(40)
})
