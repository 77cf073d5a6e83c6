import type { Page } from '@playwright/test'
import { expect, test } from './fixture'
import { typeCode } from './forms'

const top = (page: Page) => page.locator('.page:not([inert])')
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
const field = (page: Page, name: string) => top(page).getByRole('textbox', { name, exact: true })
const next = '下一步，人脸识别'

test.use({ permissions: ['camera'] })

async function checkFace(page: Page) {
  await expect(page.getByText('切换摄像头')).toBeVisible()
  await button(page, '开始验证').click()
}
/** Closes the app while another app is open, and starts it again. */
async function restart(page: Page) {
  await page.evaluate(() => {
    Object.defineProperty(document, 'visibilityState', { value: 'hidden' })
    document.dispatchEvent(new Event('visibilitychange'))
  })
  await page.reload()
}
async function signIn(page: Page, account: string, password: string) {
  await top(page).getByPlaceholder('请输入用户名或手机号').fill(account)
  await top(page).getByPlaceholder('请输入密码').fill(password)
  await typeCode(page)
  await button(page, '登录').click()
}

test('a new trainee can register and sign in, and their identity number is not in `localStorage`', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/login/login')
  await button(page, '立即注册').click()
  await field(page, '用户名').fill('xueyuan')
  await field(page, '手机号').fill('13800000001')
  await button(page, '获取验证码').click()
  await expect(page.getByText('此手机号已被注册,请重新输入一个手机号')).toBeVisible()
  await field(page, '手机号').fill('13912345678')
  await button(page, '获取验证码').click()
  await expect(page.getByText('发送短信成功')).toBeVisible()
  await expect(page.getByRole('button', { name: /^\d+s$/ })).toBeDisabled()
  await field(page, '短信验证码').fill('123456')
  await field(page, '设置密码').fill('Xin&2024ab')
  // The phone closes the app while the user reads the SMS. The input is restored, but no password is stored.
  await restart(page)
  await expect(field(page, '手机号')).toHaveValue('13912345678')
  await expect(field(page, '短信验证码')).toHaveValue('123456')
  expect(await page.evaluate(() => JSON.stringify(history.state))).not.toContain('Xin&2024ab')
  await field(page, '设置密码').fill('Xin&2024ab')
  await field(page, '确认密码').fill('Xin&2024')
  await field(page, '姓名').fill('新学员')
  // The form shows all faults at once.
  await button(page, next).click()
  for (const fault of ['两次输入密码不一致', '请输入正确格式的身份证号'])
    await expect(page.locator(`[data-problem="${fault}"]`)).toBeVisible()
  await field(page, '确认密码').fill('Xin&2024ab')

  const objections: [string, string, string][] = [
    ['证件号码', '51018119920315432', '请输入正确格式的身份证号'],
    ['证件号码', '510181199203154328', '身份证号已注册'],
    ['证件号码', '51018120010203451x', '此用户名已被注册,请重新输入一个用户名'],
  ]
  for (const [name, typed, message] of objections) {
    await field(page, name).fill(typed)
    await button(page, next).click()
    await expect(page.getByText(message)).toBeVisible()
  }
  await field(page, '用户名').fill('xinxueyuan')
  await button(page, next).click()
  // The user returns to the form to correct a field. All other fields must still have their input.
  await expect(page.getByText('切换摄像头')).toBeVisible()
  await page.goBack()
  // The form must ask before another press on the back key discards the input, even though the user has already
  // submitted this input to the next page.
  await page.goBack()
  await page.getByRole('button', { name: '继续填写', exact: true }).click()
  await field(page, '所在企业名称').fill('新企业')
  await button(page, next).click()
  // The server saves the registration, but the response is lost.
  await page.route('**/temuserinfo/save', async (route) => {
    await route.fetch()
    await route.abort()
  })
  await checkFace(page)
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  // The retry succeeds even if the phone closes the app before the retry.
  await page.reload()
  await checkFace(page)
  await expect(page.getByText('注册成功')).toBeVisible()
  await expect(page.getByPlaceholder('请输入用户名或手机号')).toHaveValue('xinxueyuan')

  const [saved] = server.calls('temuserinfo/save')
  expect(saved.body.temuserinfo).toMatchObject({
    userNmae: 'xinxueyuan',
    idName: '居民身份证',
    identityNumber: '51018120010203451X',
    gender: '0',
    birthday: '2001-02-03',
    companyName: '新企业',
  })
  const storage = await page.evaluate(() => JSON.stringify({ ...localStorage }))
  expect(storage).not.toContain('51018120010203451X')
  await signIn(page, 'xinxueyuan', 'Xin&2024ab')
  await expect(page.locator('.menu-bar').getByRole('button')).toHaveCount(4)
})

test('if the server refuses a registration, the user is back in the form, and can correct it', async ({
  page,
  app,
}) => {
  await app.open('pages/register/register')
  const fill = async (input: Record<string, string>) => {
    for (const name in input) await field(page, name).fill(input[name]!)
  }
  const passwords = { 设置密码: 'Xin&2024ab', 确认密码: 'Xin&2024ab' }
  await fill({ 用户名: 'xinxueyuan', 手机号: '13912345678', 短信验证码: '654321', 姓名: '新学员', ...passwords })
  await fill({ 证件号码: '51018120010203451X' })
  await button(page, next).click()
  await expect(page.getByText('切换摄像头')).toBeVisible()
  await restart(page)
  await checkFace(page)
  await expect(page.getByRole('alertdialog')).toContainText('验证码不正确')
  await page.getByRole('button', { name: '确定', exact: true }).click()
  // All other input is still there, except the passwords, which the phone does not store.
  await fill({ 短信验证码: '123456', ...passwords })
  await button(page, next).click()
  await checkFace(page)
  await expect(page.getByText('注册成功')).toBeVisible()
})

test('if the face check for a sign-in fails, the user can repeat the check and then sign in', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/login/login')
  await signIn(page, 'renlian', 'demo@2024')
  server.fail('faceLoginTimeUpdate', { json: { code: 400, success: false, msg: '未检测到人脸' }, times: 1 })
  await checkFace(page)
  await expect(page.getByText('未检测到人脸')).toBeVisible()
  await checkFace(page)
  await expect(page.getByText('认证成功，请重新登录')).toBeVisible()
  await signIn(page, 'renlian', 'demo@2024')
  await expect(page.locator('.menu-bar').getByRole('button')).toHaveCount(4)
})

test('the hint above the camera picture disappears after a moment', async ({ page, server }) => {
  await page.goto(`${server.origin}/hybrid/html/views/face/page.html`)
  await expect(page.getByRole('status')).toHaveText('请将面部置于框内')
  await expect(page.getByRole('status')).toBeEmpty()
})
