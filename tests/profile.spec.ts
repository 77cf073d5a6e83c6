import { expect, test } from './fixture'

const png = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

test('in the profile, the user can set a photo and a region, and can change the phone number with an SMS code', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('trainee')
  await page.route('**/tests/harness/settings.json', (route) =>
    route.fulfill({ status: 302, headers: { location: '/settings.json' } }),
  )
  await page.goto('/tests/harness/widgets.html#/w/profile')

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
  await page.getByLabel('手机号码').fill('138-0000-0001')
  await askCode.click()
  await expect(page.getByRole('button', { name: /^5\ds$/ })).toBeDisabled()

  const save = page.getByRole('button', { name: '保存' })
  await page.getByLabel('验证码').fill('1')
  await save.click()
  await expect(page.getByText('验证码不正确')).toBeVisible()
  await page.getByLabel('验证码').fill('123456')
  await save.click()
  await expect(page.getByText(/"picturePath":"bladex.+"county":"\d{6}".+"cellNumber":"13800000001"/)).toBeVisible()
})
