/* Tests of password resets and of the face check, which is a part of them. */
import type { Page } from '@playwright/test'
import { expect, test } from './fixture'
import { typeCode } from './forms'

/**
 * Placeholder text can match more than one element. Only the visible match is kept, because
 * Playwright's strict mode makes fill() throw when several elements match.
 */
const field = (page: Page, name: string) => page.getByPlaceholder(name).locator('visible=true')
/**
 * Without exact, "登录" would also match a button such as "去登录", because role names match by
 * substring.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const toast = (page: Page, text: string) => expect(page.getByText(text)).toBeVisible()
/**
 * Nine characters with letters, digits and a special character, so it meets the password rule that
 * the SMS test checks.
 */
const NEW = 'Neu#2025x'

/** Fills in the form that resets a password by identity number, and opens the face check. */
async function toFaceCheck(page: Page, identity = '51018119920315432x', name = '李晓雨') {
  await page.getByRole('tab', { name: '身份证修改密码' }).click()
  await field(page, '请输入身份证号码').fill(identity)
  await field(page, '请输入姓名').fill(name)
  await field(page, '请输入新手机号').fill('13900000009')
  // Some keyboards add a space after a word. The app has to remove it.
  await field(page, '请输入设置密码').fill(`${NEW} `)
  await field(page, '请输入确认密码').fill(NEW)
  // Returns right after the click. Callers have to wait for the camera themselves, with live() or
  // answer().
  await press(page, '确定')
}
/**
 * A readyState of 4 is HAVE_ENOUGH_DATA, so the video is really playing frames and is not just
 * present in the page.
 */
const live = (page: Page) => expect(page.locator('video')).toHaveJSProperty('readyState', 4, { timeout: 20_000 })

async function signIn(page: Page, password: string) {
  await field(page, '请输入用户名或手机号').fill('xueyuan')
  await field(page, '请输入密码').fill(password)
  await typeCode(page)
  await press(page, '登录')
}

test('a user can reset a forgotten password with their identity number and a face check', async ({
  page,
  app,
  server,
}) => {
  const person = server.accounts.find((a) => a.account === 'xueyuan')!
  // The form sends a lowercase x, so the reset works only if the case of the last character is
  // ignored.
  person.idCard = '51018119920315432X'
  await app.open('pages/login/common/Forget')
  await toFaceCheck(page)
  await live(page)
  expect(await page.evaluate(() => location.href)).not.toContain('newPassword')
  await press(page, '开始验证')
  await toast(page, '账户名为：xueyuan')
  expect(person.phone).toBe('13900000009')
  await press(page, '确定')
  await expect(page.getByPlaceholder('请输入用户名或手机号')).toHaveValue('xueyuan')
  // The old password has to fail first. The next sign-in uses NEW without the trailing space typed
  // in the form, so it also proves that the space was removed.
  await signIn(page, 'demo@2024')
  await toast(page, '用户名或密码错误')
  await signIn(page, NEW)
  await expect(page.locator('.menu-bar').getByRole('button')).toHaveCount(4)
})

test('the user can repeat the face check if it failed or if the server refused the new password', async ({
  page,
  app,
  server,
}) => {
  const person = server.accounts.find((a) => a.account === 'xueyuan')!
  // A string makes the face check fail with that message, and true, set further down, makes it
  // pass.
  person.face = '人脸与身份信息不符'
  await app.open('pages/login/common/Forget')
  await toFaceCheck(page, person.idCard)
  await live(page)
  await press(page, '开始验证')
  await toast(page, '人脸与身份信息不符')
  await live(page)

  person.face = true
  server.fail('updateIdentityPassword', { json: { code: 400, success: false, msg: '系统维护中' }, times: 1 })
  await press(page, '开始验证')
  await toast(page, '系统维护中')
  // After a refusal by the server the video is gone, so the next press only reopens the camera and
  // the one after it submits. After a failed face check the camera comes back without a press.
  await expect(page.locator('video')).toHaveCount(0)
  await press(page, '开始验证')
  await live(page)
  await press(page, '开始验证')
  await toast(page, '账户名为：xueyuan')
})

test('the face check cannot start before the camera is open, and the user can retry opening the camera', async ({
  page,
  app,
}) => {
  // Init scripts run on later navigations, so this has to come before app.open().
  await page.addInitScript(() => {
    const real = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      // Puts the promise's resolver on window, so the request stays pending until the test answers
      // it. Each new request replaces the resolver.
      const allowed = await new Promise((answer) => Object.assign(window, { answer }))
      if (!allowed) throw new DOMException('', 'NotAllowedError')
      return real(wanted)
    }
  })
  const start = page.getByRole('button', { name: '开始验证' })
  async function answer(allowed: boolean) {
    // Wait for the pending state first. Otherwise the call below could reach the resolver of an
    // earlier request, which has no effect.
    await expect(page.getByText('正在打开摄像头', { exact: true })).toBeVisible()
    await expect(start).toBeDisabled()
    await page.evaluate((yes) => (window as unknown as { answer(yes: boolean): void }).answer(yes), allowed)
    await expect(start).toBeEnabled()
  }
  await app.open('pages/login/common/Forget')
  await toFaceCheck(page)
  await answer(false)
  await expect(page.getByRole('alert')).toContainText('无法打开摄像头')
  // Pressing start without a camera shows the hint and also asks for the camera again, hence the
  // second answer(false).
  await start.click()
  await toast(page, '请先进行人脸识别')
  await answer(false)
  await press(page, '重新打开')
  await answer(true)
  await live(page)
})

test('a user can reset a forgotten password with an SMS code', async ({ page, app, server }) => {
  await app.open('pages/login/common/Forget')
  await field(page, '请输入手机号').fill('13999999999')
  await press(page, '获取验证码')
  await toast(page, '此手机号未注册')
  await expect(page.getByRole('button', { name: '获取验证码' })).toBeEnabled()

  await field(page, '请输入手机号').fill('13800000002')
  await press(page, '获取验证码')
  await toast(page, '发送短信成功')
  // Matches 50s to 59s, which proves that the countdown runs without depending on one exact
  // second.
  await expect(page.getByRole('button', { name: /^5\ds$/ })).toBeDisabled()
  await field(page, '请输入短信验证码').fill('123456')
  await field(page, '请输入设置密码').fill('12345678')
  await field(page, '请输入确认密码').fill(NEW)
  await press(page, '确定')
  await toast(page, '密码长度大于8并且至少包含一个数字、字母、特殊字符!')
  await field(page, '请输入设置密码').fill(NEW)
  await press(page, '确定')
  // The phone number belongs to an examiner, so the reset fails until the user ticks "是否考评员账户".
  await toast(page, '密码修改失败或账号不存在!')
  await page.getByText('是否考评员账户').click()
  await press(page, '确定')
  await toast(page, '账户名为：kaoping')
  // Takes the last call, the one made after the box was ticked.
  const sent = server.calls('updatePassword').at(-1)!.body
  expect(JSON.stringify(sent)).not.toContain(NEW)
  expect(sent).toMatchObject({ smsCode1: '', smscode: '123456' })

  await page.goBack()
  await expect(field(page, '请输入用户名或手机号')).toBeVisible()
})

test('if the response to a password reset arrives late, it does not close the form to which the user has returned', async ({
  page,
  app,
  server,
}) => {
  const top = page.locator('.page:not([inert])')
  await app.signIn('trainee')
  await app.open('pages/score/score', { trainTypeId: 'class-1-1' })
  await page.evaluate(() => {
    localStorage.setItem('app:isOnline', '2')
    localStorage.setItem('app:access_token', '""')
  })
  await page.reload()
  await top.locator('textarea').fill('讲得清楚')
  await top.locator('textarea').blur()
  const signIn = page.getByRole('button', { name: '去登录' })
  // The event is sent again on each try, because one sent before the app listens would be lost.
  await expect(async () => {
    await page.evaluate(() => void dispatchEvent(new Event('online')))
    await expect(signIn).toBeVisible({ timeout: 1000 })
  }).toPass()
  await signIn.click()
  await press(page, '忘记密码')
  await field(page, '请输入手机号').fill('13800000001')
  await field(page, '请输入短信验证码').fill('123456')
  await field(page, '请输入设置密码').fill(NEW)
  await field(page, '请输入确认密码').fill(NEW)
  const release = server.hold('updatePassword')
  await press(page, '确定')
  // The request must have reached the server before the user goes back, or no late response would
  // exist.
  await expect.poll(() => server.calls('updatePassword').length).toBe(1)
  await page.goBack()
  await press(page, '继续离线')
  await expect(top.locator('textarea')).toBeVisible()
  // Start waiting before release(), or the response could arrive unnoticed.
  const response = page.waitForResponse(/updatePassword/)
  release()
  await (await response).finished()
  // There is no event to wait for when nothing should happen, so the app gets half a second to
  // react wrongly.
  await page.waitForTimeout(500)
  await expect(top.locator('textarea')).toHaveValue('讲得清楚')
  expect(await page.evaluate(() => localStorage.getItem('app:isOnline'))).toBe('2')
})
