/* Tests in which several users share one phone. */
import type { Page } from '@playwright/test'
import { expect, test } from './fixture'
import { keptValues, localRows, resetPassword, typeCode } from './forms'

// The registration test reaches a camera step, which would otherwise depend on a permission
// prompt.
test.use({ permissions: ['camera'] })

/**
 * Several pages can be in the document at once. Skipping the inert ones keeps a locator from
 * matching the same field or button on a page underneath.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
/**
 * Without the exact match, '登录' would also find '离线登录' and '手机登录', and a click on more than one
 * match fails.
 */
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })

/**
 * Expects the login page to be open already, in the mode that has the button named by press. Only
 * the online button '登录' needs the typed code; the offline one is written with spaces, '离 线 登 录',
 * and skips it. Returns once the menu bar is visible, so callers can go on at once.
 */
async function signIn(page: Page, account: string, press: string) {
  await top(page).getByPlaceholder('请输入用户名或手机号').fill(account)
  await top(page).getByPlaceholder('请输入密码').fill('demo@2024')
  if (press === '登录') await typeCode(page)
  await button(page, press).click()
  await expect(page.locator('.menu-bar button').last()).toBeVisible()
}
/**
 * Needs a page with the menu bar. It waits for the login page at the end, so a signIn can follow
 * directly.
 */
async function signOut(page: Page) {
  await page.locator('.menu-bar button').last().click()
  await button(page, '退出登录').click()
  await page.getByRole('button', { name: '确定', exact: true }).click()
  await expect(button(page, '离线登录')).toBeVisible()
}

test('after an offline sign-in, the app shows the data of this user, not of the last user who signed in online', async ({
  page,
  app,
}) => {
  await app.open('pages/login/login')
  await signIn(page, 'diaocha', '登录')
  // A query that fails counts as no rows, so the poll simply tries again. Waiting for the row
  // ensures that this user is stored on the phone before the sign-out.
  await expect.poll(() => localRows(page, 'select * from user').catch(() => [])).toHaveLength(1)
  await signOut(page)
  await signIn(page, 'xueyuan', '登录')
  // The second user's row is added to the first one's, which gives two. From here on, xueyuan is
  // the last user who signed in online.
  await expect.poll(() => localRows(page, 'select * from user').catch(() => [])).toHaveLength(2)
  await signOut(page)

  // While nobody is signed in, a page for signed-in users must lead to the login page, both by a
  // hash change in the running app and through app.open.
  for (const way of ['typed', 'loaded']) {
    const route = 'pages/user/offlineData/offlineData'
    if (way === 'typed') await page.evaluate((to) => void (location.hash = `#/${to}`), route)
    else await app.open(route)
    await expect(button(page, '离线登录')).toBeVisible()
    await expect(page).toHaveURL(/login\/login$/)
  }

  // The user signed in with their account name before, and now uses their phone number. Delete their stored menu, as if
  // the app had been closed before it could store the menu.
  await button(page, '离线登录').click()
  await page.evaluate(() => {
    // Object.keys returns a finished list, so removing entries inside the loop skips none of them.
    for (const key of Object.keys(localStorage)) if (key.startsWith('app:hub:')) localStorage.removeItem(key)
  })
  await signIn(page, '13800000004', '离 线 登 录')
  await expect(button(page, '应用')).toBeVisible()
  await page.locator('.menu-bar button').last().click()
  await expect(top(page).getByRole('heading', { name: '陈志强' })).toBeVisible()
  await expect(top(page).getByText('diaocha离线')).toBeVisible()
  // Searches the whole document and not just the top page, so the name may not remain on an inert
  // page either. It comes after the positive checks because a count of zero would also pass before
  // anything is shown.
  await expect(page.getByText('李晓雨')).toHaveCount(0)
})

for (const isForgotten of [false, true])
  test(`before a download for offline use, a user who signed in by SMS code is asked to sign in with a password${
    isForgotten ? ', also if the phone knows the password that they had before a reset' : ''
  }`, async ({ page, app }) => {
    const field = (name: string) => top(page).getByPlaceholder(name)
    await app.open('pages/login/login')
    // In this variant the phone first learns a password through an online sign-in, and the reset
    // then makes that password outdated.
    if (isForgotten) {
      await signIn(page, 'diaocha', '登录')
      await expect.poll(() => localRows(page, 'select * from user').catch(() => [])).toHaveLength(1)
      await signOut(page)
      await resetPassword(page, '13800000004')
    }
    await button(page, '手机登录').click()
    await field('请输入手机号').fill('13800000004')
    await field('请输入验证码').fill('123456')
    await button(page, '登录').click()
    await expect(page.locator('.menu-bar button')).toHaveCount(5)
    await page.evaluate(() => void (location.hash = '#/pages/application/downLoad/downLoad'))
    await localRows(page, 'select 1')
    await top(page).getByRole('tab', { name: '在线数据' }).click()
    await button(page, '编辑').click()
    await top(page).getByRole('listitem').first().click()
    // A locator is evaluated anew at each use, so this one also works after the sign-in below has
    // replaced the page.
    const download = top(page).locator('.action-bar').getByRole('button', { name: '下载' })
    await download.click()
    await expect(page.getByRole('alertdialog')).toContainText('还不知道您的密码')
    await page.getByRole('button', { name: '去登录', exact: true }).click()
    // The user signed in with a phone number, but the form is filled in with the account name that
    // belongs to it.
    await expect(field('请输入用户名或手机号')).toHaveValue('diaocha')
    await field('请输入密码').fill('demo@2024')
    await typeCode(page)
    await button(page, '登录').click()
    // The rows that the user selected before the sign-in are still selected.
    await download.click()
    await expect(top(page).getByText('下载完成')).toBeVisible()
  })

test('if the response to a sign-in arrives late, it does not replace a user who has signed in offline meanwhile', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/login/login')
  await signIn(page, 'diaocha', '登录')
  await signOut(page)
  // Set after diaocha has signed in online, so that the single delayed response falls to the
  // request of xueyuan.
  server.fail('/oauth/token', { delay: 6000, times: 1 })
  // The fields are filled in here because signIn would wait for the menu bar, which cannot appear
  // while the response is outstanding.
  await top(page).getByPlaceholder('请输入用户名或手机号').fill('xueyuan')
  await top(page).getByPlaceholder('请输入密码').fill('demo@2024')
  await typeCode(page)
  // The wait starts before the click, so the response cannot be missed. It is awaited only after
  // diaocha has signed in offline and moved to another page.
  const signInResponse = page.waitForResponse(/oauth\/token/)
  await button(page, '登录').click()
  await button(page, '离线登录').click()
  await signIn(page, 'diaocha', '离 线 登 录')
  const work = 'pages/user/offlineData/offlineData'
  await page.evaluate((to) => void (location.hash = `#/${to}`), work)
  await signInResponse
  // This statement gives the app time to react to the response of the sign-in.
  await localRows(page, 'select 1')
  await expect(page.locator('.page')).toHaveAttribute('data-route', work)
  // The account is stored as JSON, hence the inner quotes.
  expect(await page.evaluate(() => localStorage.getItem('app:account'))).toBe('"diaocha"')
})

test('if the session expires while a user fills in a form, their input is restored after the next sign-in', async ({
  page,
  app,
  server,
}) => {
  const route = 'pages/user/userInfo/userInfo'
  const address = page.getByLabel('详细地址')
  await app.signIn('trainee')
  await app.open(route)
  await expect(address).toBeEditable()
  await address.fill('新街 8 号')
  // Set only once the form has loaded, so that the save request receives the 401 and not a request
  // that loads the page. It applies once, which lets the next sign-in work.
  server.fail('/api/', { json: { code: 401 }, times: 1 })
  await button(page, '保存').click()
  await signIn(page, 'xueyuan', '登录')
  // The user gets another id when the hazard side responds. Simulate that this response arrives late.
  await page.evaluate(() => {
    const user = JSON.parse(localStorage.getItem('app:userInfo')!)
    // Only userId changes, so the input must be found again although the stored id is now a
    // different one.
    localStorage.setItem('app:userInfo', JSON.stringify({ ...user, userId: '9' }))
  })
  await app.open('pages/index')
  await page.getByRole('button', { name: '我的', exact: true }).click()
  await page.getByText('个人信息').click()
  await expect(address).toHaveValue('新街 8 号')
  await page.goBack()
  // Confirming that they leave discards the input, so the form opens without it the next time.
  await page.getByRole('button', { name: '离开', exact: true }).click()
  await page.getByText('个人信息').click()
  // An empty form that is still loading would pass the next check too, so wait until it can be
  // edited.
  await expect(address).toBeEditable()
  await expect(address).not.toHaveValue('新街 8 号')
})

test('when another user signs in in a second window, the first window of the app changes to this user too', async ({
  page,
  app,
  server,
}) => {
  const profile = 'pages/user/userInfo/userInfo'
  const address = page.getByLabel('详细地址')
  // Has no filter for inert pages, unlike top. As the attribute checks accept a single match only,
  // they also prove that no other page is left underneath.
  const currentPage = page.locator('.page')
  await app.signIn('trainee')
  await app.open('pages/index')
  await page.evaluate((to) => void (location.hash = `#/${to}`), profile)
  await expect(address).toBeEditable()
  await address.fill('新街 8 号')

  // A page from the same context shares localStorage with the first window, as a second tab would.
  const other = await page.context().newPage()
  await other.goto(`${server.origin}/#/pages/index`)
  await other.getByRole('button', { name: '在此使用' }).click()
  await signOut(other)
  // The first window shows nothing of the first user any more.
  await expect(currentPage).toHaveAttribute('data-route', 'pages/login/login')
  await signIn(other, 'diaocha', '登录')
  await other.close()
  await expect(currentPage).toHaveAttribute('data-route', 'pages/index')
  await expect(page.locator('.menu-bar button')).toHaveCount(5)
  // The new user must also remain after a fresh start, not just in the memory of the running
  // window.
  await page.reload()
  await expect(currentPage).toHaveAttribute('data-route', 'pages/index')

  await signOut(page)
  await signIn(page, 'xueyuan', '登录')
  await page.evaluate((to) => void (location.hash = `#/${to}`), profile)
  // The first user's unsaved address has survived the sign-out in the other window and the use of
  // the app by diaocha.
  await expect(address).toHaveValue('新街 8 号')
})

test('if a user leaves the registration without completing it, their personal data are deleted from the phone', async ({
  page,
  app,
}) => {
  const identity = '51018120010203451X'
  await app.open('pages/register/register')
  const values = {
    用户名: 'xinxueyuan',
    手机号: '13912345678',
    短信验证码: '123456',
    姓名: '新学员',
    证件号码: identity,
    设置密码: 'Xin&2024ab',
    确认密码: 'Xin&2024ab',
  }
  // The keys are the accessible names of the fields, so a renamed label needs the same change
  // here.
  for (const [name, value] of Object.entries(values))
    await top(page).getByRole('textbox', { name, exact: true }).fill(value)
  await button(page, '下一步，人脸识别').click()
  await expect(page.getByText('切换摄像头')).toBeVisible()
  // Polls because the input may be stored a little later than the camera step appears. Turning
  // everything into one string finds the number wherever it is nested.
  await expect.poll(async () => JSON.stringify(await keptValues(page))).toContain(identity)
  // The phone closes the app and restores the page.
  await page.reload()
  await expect(button(page, '开始验证')).toBeEnabled()
  // A reload does not count as leaving, so the data must still be there. This also shows that the
  // empty result below comes from opening the login page.
  expect(JSON.stringify(await keptValues(page))).toContain(identity)

  await app.open('pages/login/login')
  await expect.poll(() => keptValues(page)).toEqual([])
  // localStorage is checked as well as the values from keptValues, under whatever key the number
  // might be.
  expect(await page.evaluate(() => JSON.stringify({ ...localStorage }))).not.toContain(identity)
})

test('the next user of a phone cannot read the remembered password', async ({ page, app }) => {
  await app.open('pages/login/login')
  await signIn(page, 'diaocha', '登录')
  await signOut(page)
  const password = top(page).getByPlaceholder('请输入密码')
  await expect(password).not.toHaveValue('')
  // A remembered password is filled in but offers no button to reveal it. Once the field has been
  // emptied and typed into again, the button appears, since it then shows only what this user
  // typed.
  await expect(button(page, '显示密码')).toHaveCount(0)
  await password.fill('')
  await password.fill('demo')
  await button(page, '显示密码').click()
  await expect(password).toHaveAttribute('type', 'text')
})
