/*
 * Checks how a trainee's profile is edited and saved, against a test server that can fail or hold
 * requests. The first test uses the form on a harness page and follows photo, region and SMS code
 * to the saved JSON. The second uses the app itself: it leaves the form during a held save, opens
 * it again and then releases the save. Its refused round must come first, because the next round
 * expects the old phone number.
 */
import { expect, test } from './fixture'
import { formOn, leaveDuringSave } from './forms'

const png = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

test('in the profile, the user can set a photo and a region, and can change the phone number with an SMS code', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('trainee')
  // The harness page asks for its settings in its own folder. The redirect must be in place before
  // the page opens.
  await page.route('**/tests/harness/settings.json', (route) =>
    route.fulfill({ status: 302, headers: { location: '/settings.json' } }),
  )
  await page.goto('/tests/harness/widgets.html#/w/profile')

  // Returning the promise from an async function makes the caller wait until the file chooser is
  // open.
  const openAlbum = async () => {
    await page.getByRole('button', { name: '选择照片', exact: true }).click()
    const chooser = page.waitForEvent('filechooser')
    await page.getByText('从相册选择').click()
    return chooser
  }
  const choosePicture = async () =>
    (await openAlbum()).setFiles({ name: 'me.png', mimeType: 'image/png', buffer: Buffer.from(png, 'base64') })
  // The user cancels the first choice. Chromium 109 to 112 send no event then.
  await openAlbum()
  server.fail('/api/file/upload', { status: 500, times: 1 })
  await choosePicture()
  await expect(page.getByText('上传失败！')).toBeVisible()
  await choosePicture()
  await expect(page.getByRole('button', { name: '更换' })).toBeVisible()
  await expect(page.getByRole('button', { name: '查看图片' })).toBeVisible()

  await page.getByRole('button', { name: /^所在地区/ }).click()
  await expect(page.getByRole('button', { name: '确定' })).toBeEnabled()
  await page.getByRole('button', { name: '确定' }).click()
  await expect(page.getByRole('button', { name: /^所在地区 \S+市/ })).toBeVisible()

  const askCode = page.getByRole('button', { name: '获取验证码' })
  await askCode.click()
  await expect(page.getByText('请输入手机号码')).toBeVisible()
  // The hyphens must be gone in the saved number, 13800000001.
  await page.getByLabel('手机号码').fill('138-0000-0001')
  await askCode.click()
  // Accepts 50 to 59 seconds, so a slow run doesn't miss the start of the countdown.
  await expect(page.getByRole('button', { name: /^5\ds$/ })).toBeDisabled()

  const save = page.getByRole('button', { name: '保存' })
  await page.getByLabel('验证码').fill('1')
  await save.click()
  await expect(page.getByText('验证码不正确')).toBeVisible()
  await page.getByLabel('验证码').fill('123456')
  await save.click()
  await expect(page.getByText(/"picturePath":"bladex.+"county":"\d{6}".+"cellNumber":"13800000001"/)).toBeVisible()
})

test('a profile that the user opens again during its save waits for the save, and shows what the server has stored', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('trainee')
  await app.open('pages/index', { data: 4 })
  const open = () => page.getByRole('button', { name: '个人信息', exact: true }).click()
  const profile = formOn(page, 'pages/user/userInfo/userInfo')
  const phone = profile.row('cellNumber').locator('input')
  let saves = 0
  const changeAndReopen = async (failure?: object) => {
    // In the second round, this also shows that the refused number was neither stored nor kept.
    await expect(phone).toHaveValue('13800000001')
    await phone.fill('13911112222')
    const endSave = server.hold('temuserinfo/update', failure)
    await profile.save.click()
    // Leave only after the server has the request. The counter goes up first, so the rounds expect
    // one and then two.
    await expect.poll(() => server.calls('temuserinfo/update')).toHaveLength(++saves)
    await leaveDuringSave(page)
    // The old form must be gone, or later checks could match it instead of the new one.
    await expect(profile.form).toHaveCount(0)
    await open()
    await expect(page.getByText(/上次的保存还没有结束/)).toBeVisible()
    endSave()
  }
  await open()
  await changeAndReopen({ json: { success: false, code: 400, msg: '系统维护' } })
  await expect(page.getByText('系统维护。已填写的内容没有保留，请重新填写。')).toBeVisible()
  await changeAndReopen()
  await expect(phone).toHaveValue('13911112222')
})
