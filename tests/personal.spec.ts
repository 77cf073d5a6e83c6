/* Tests of profiles, password changes, sign-outs and the address book. */
import type { Page, Route } from '@playwright/test'
import { expect, test } from './fixture'
import { formOn, keptValues, leaveWhileSaving, localRows } from './forms'

const PROFILE = 'pages/user/userInfo/userInfo'
/** A photo that is twice as high as wide. */
const PORTRAIT = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAACCAAAAAC86un7AAAADElEQVR4nGOIYogCAAFsALV6L9/IAAAAAElFTkSuQmCC',
  'base64',
)
/**
 * Skips pages that carry the inert attribute, so a button or field with the same name on such a
 * page can't match.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
/**
 * With exact, the whole name must match. Buttons whose name also holds a value, such as the
 * region, are found by a regular expression instead.
 */
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
const field = (page: Page, name: string) => top(page).getByRole('textbox', { name, exact: true })
/**
 * Values are stored as JSON under the prefix app:. A missing key gives an empty string, so the
 * checks after a sign-out can't tell a removed key from an empty value.
 */
const stored = (page: Page, key: string) =>
  page.evaluate((k) => JSON.parse(localStorage.getItem(`app:${k}`) ?? '""'), key)

/** Switches to another app, or back to this one. */
const setHidden = (page: Page, hidden: boolean) =>
  page.evaluate((hidden) => {
    // An own property of the document hides the browser's getter. It must be configurable, or the
    // second call, which sets the other value, would throw.
    Object.defineProperty(document, 'hidden', { value: hidden, configurable: true })
    Object.defineProperty(document, 'visibilityState', { value: hidden ? 'hidden' : 'visible', configurable: true })
    // Changing the properties fires no event by itself. Listeners run during the dispatch, so both
    // properties must be set before it.
    document.dispatchEvent(new Event('visibilitychange'))
  }, hidden)

/** Returns the paths of all files that the app has stored on the phone. */
const filesOn = (page: Page) =>
  page.evaluate(async () => {
    // All levels of the recursion add to this list. It is emptied before a retry, so files found
    // in a broken pass don't appear twice.
    const paths: string[] = []
    // The prefix is empty for the root and otherwise ends with a slash: '_doc/' and then 'media/'
    // give '_doc/media/1.png'.
    async function readFolder(folder: FileSystemDirectoryHandle, at: string) {
      const entries = folder as unknown as AsyncIterable<[string, FileSystemHandle]>
      for await (const [name, entry] of entries)
        if (entry.kind === 'file') paths.push(at + name)
        else await readFolder(entry as FileSystemDirectoryHandle, `${at}${name}/`)
    }
    // A file may be deleted while the folders are read. Then read them again.
    while (
      !(await readFolder(await navigator.storage.getDirectory(), '').then(
        () => true,
        () => false,
      ))
    )
      paths.length = 0
    // Folder entries come in no promised order. Sorting lets a test compare the result with
    // another sorted list.
    return paths.sort()
  })
/**
 * Creates empty files, which is enough because the test compares paths and not contents.
 */
const putFiles = (page: Page, paths: string[]) =>
  page.evaluate(async (paths) => {
    for (const path of paths) {
      const folders = path.split('/')
      // Takes the file name off the list, so that only folders remain: '_doc/media/1.png' leaves
      // '_doc' and 'media'.
      const name = folders.pop()!
      let at = await navigator.storage.getDirectory()
      // Opens a folder that exists and creates one that doesn't, so several paths can share
      // '_doc'.
      for (const folder of folders) at = await at.getDirectoryHandle(folder, { create: true })
      await at.getFileHandle(name, { create: true })
    }
  }, paths)

test('a trainee can edit their profile, and the personal page loads the new data after the save', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('trainee')
  await app.open('pages/index', { data: 4 })
  await expect(page.getByText('累计学时')).toBeVisible()
  await button(page, '个人信息').click()
  // This name is refused before an update is sent, which is why the count of updates is still zero
  // further down.
  await field(page, '姓名').fill('李小雨')
  await button(page, '保存').click()
  await expect(page.getByText('姓名和身份证号不匹配')).toBeVisible()
  // The form must accept a space at the end, because a pasted name often has one there.
  await field(page, '姓名').fill('李晓雨 ')
  await field(page, '手机号').fill('13911112222')
  // The region picker opens at the region that is stored in the profile.
  const region = top(page).getByRole('button', { name: /^所在地区/ })
  await region.click()
  await expect(page.locator('.van-picker-column')).toHaveCount(3)
  await button(page, '确定').click()
  await expect(region).toHaveText('四川省成都市都江堰市')
  // The photo is still being uploaded when the user saves.
  const chooseAndSave = async () => {
    // Start waiting before the clicks, because an event that fires earlier would be missed.
    const chooser = page.waitForEvent('filechooser')
    await button(page, '选择照片').first().click()
    await page.getByText('从相册选择').click()
    await (await chooser).setFiles('public/static/img/add.png')
    await button(page, '保存').click()
  }
  // The delay keeps the upload running while the user saves. It then fails once, and the save must
  // stop without sending an update.
  server.fail('/api/file/upload', { delay: 1000, status: 500, times: 1 })
  await chooseAndSave()
  await expect(page.getByText('上传失败！')).toBeVisible()
  expect(server.calls('temuserinfo/update')).toHaveLength(0)
  // Without a status the upload succeeds, only late. The photo's path in the update shows that the
  // save has waited for it.
  server.fail('/api/file/upload', { delay: 1000, times: 1 })
  await chooseAndSave()
  await expect(page.getByText('个人信息修改成功')).toBeVisible()
  await expect(button(page, '退出登录')).toBeVisible()
  const [sent] = server.calls('temuserinfo/update')
  // The name was typed with a space at the end and must be sent without it. The test doesn't touch
  // positionYears, so its value has to come from the loaded profile.
  expect(sent.body).toMatchObject({
    realName: '李晓雨',
    cellNumber: '13911112222',
    id: sent.body.userId,
    positionYears: '3',
  })
  expect(sent.body.picturePath).toMatch(/^bladex/)
  expect(sent.body).not.toHaveProperty('regionText')
  // The profile is loaded five times: for the personal page, the form, each of two saves, and the personal page again.
  await expect.poll(() => server.calls('temuserinfo/detail').length).toBe(5)
})

test('a profile shows the whole photo, and no photo if the user deletes it while a new one is being uploaded', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('trainee')
  await app.open(PROFILE)
  const row = formOn(page, PROFILE).row('picturePath')
  // The button's name is a parameter because it changes from 选择照片 to 更换 once there is a photo.
  const choosePhoto = async (name: string) => {
    const chooser = page.waitForEvent('filechooser')
    await row.getByRole('button', { name }).click()
    await page.getByText('从相册选择').click()
    await (await chooser).setFiles({ name: 'portrait.png', mimeType: 'image/png', buffer: PORTRAIT })
  }
  await choosePhoto('选择照片')
  const tile = row.getByRole('button', { name: '查看图片' })
  await expect(tile.locator('img')).toBeVisible()
  // If the photo filled the width of a square frame of 100 pixels, it would be 200 high and fail
  // this check. A hidden element has no box, so the image must be visible first.
  const [shown, frame] = [await tile.locator('img').boundingBox(), await tile.boundingBox()]
  expect(shown!.height).toBeLessThanOrEqual(frame!.height)

  const release = server.hold('/api/file/upload')
  await choosePhoto('更换')
  // Two uploads are the first photo and its replacement. The deletion must come after the second
  // request has started, or the test would miss the overlap.
  await expect.poll(() => server.calls('/api/file/upload')).toHaveLength(2)
  await row.getByRole('button', { name: '删除' }).click()
  release()
  // Wait for the end of the upload first. The next check would otherwise pass at once, before a
  // late result could bring the photo back.
  await expect(row.getByRole('button', { name: '选择照片' })).not.toHaveClass(/loading/)
  await expect(tile).toHaveCount(0)
})

test('a profile restores typed text after it has loaded, and says so only if the server has another text', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('trainee')
  await app.open('pages/index', { data: 4 })
  const open = () => button(page, '个人信息').click()
  const address = field(page, '详细地址')
  const message = page.getByText('已恢复上次填写的内容，还没有保存')
  await open()
  await address.fill('新村9号')
  // The text is kept with some delay. A reload before that would lose it.
  await expect.poll(async () => (await keptValues(page, 'typed:')).join()).toContain('新村9号')
  // The phone closes the app. After the restart, the user looks at another app while the profile loads, and the phone
  // closes the app again.
  const endLoad = server.hold('temuserinfo/detail')
  // Counted before the reload, so that a higher number proves that the restarted page has sent its
  // own request.
  const loads = server.calls('temuserinfo/detail').length
  await page.reload()
  await expect.poll(() => server.calls('temuserinfo/detail').length).toBeGreaterThan(loads)
  // The form is still without its data here. Hiding the app must not replace the kept text with
  // the empty field.
  await setHidden(page, true)
  // The reload creates a new document, so the page counts as visible again without another call of
  // setHidden.
  await page.reload()
  endLoad()
  await expect(address).toHaveValue('新村9号')
  await expect(message).toBeVisible()

  // After the next restart, the user leaves the page because the profile does not load.
  server.fail('temuserinfo/detail', { status: 502 })
  await page.reload()
  await expect(page.getByText('加载失败，点击重试')).toBeVisible()
  await page.goBack()
  // Replaces the 502 answer, which was set without a limit, so that the next load can succeed.
  server.fail('temuserinfo/detail', {})
  // This time the profile loads while another app is open.
  const endNextLoad = server.hold('temuserinfo/detail', { times: Infinity })
  await open()
  await setHidden(page, true)
  endNextLoad()
  await expect(address).toHaveValue('新村9号')
  // count() doesn't wait, so this checks the present moment: the text is already back, but the
  // message is held until the user can see it.
  expect(await message.count()).toBe(0)
  await setHidden(page, false)
  await expect(message).toBeVisible()

  // The server stores the text, but its response is lost.
  const loseResponse = (route: Route) => route.fetch().then(() => route.abort())
  // The request reaches the server through fetch, and abort then drops the answer. The limit of
  // one lets later saves through.
  await page.route(/temuserinfo\/update/, loseResponse, { times: 1 })
  await button(page, '保存').click()
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  await page.reload()
  await expect(address).toHaveValue('新村9号')
  // The restored text now equals the text on the server, so there is nothing unsaved to report.
  expect(await message.count()).toBe(0)
})

test('the app asks the user before the back key discards unsaved profile data or photos', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('trainee')
  await app.open('pages/index', { data: 4 })
  await button(page, '修改密码').click()
  await field(page, '原密码').fill('demo@2024')
  await page.goBack()
  await expect(page.getByText('填写的内容还没有保存，确定要离开吗？')).toBeVisible()
  await page.getByRole('button', { name: '离开', exact: true }).click()
  // The user leaves an unchanged form, and the app doesn't ask.
  await button(page, '个人信息').click()
  // Focusing a field without typing must not count as a change.
  await field(page, '详细地址').click()
  await page.goBack()
  // An open question would block this click, so the click also proves that the app has not asked.
  await button(page, '个人信息').click()
  const chooser = page.waitForEvent('filechooser')
  await button(page, '选择照片').first().click()
  await page.getByText('从相册选择').click()
  // Hold the upload before the file is chosen, or it could finish before the back key is pressed.
  const upload = server.hold('/api/file/upload')
  await (await chooser).setFiles('public/static/img/add.png')
  // The question also mentions the photo, although the photo is still being uploaded.
  await expect.poll(() => server.calls('/api/file/upload').length).toBe(1)
  await page.goBack()
  await expect(page.getByText('填写的内容和照片还没有保存，确定要离开吗？')).toBeVisible()
  await page.getByRole('button', { name: '继续填写', exact: true }).click()
  upload()
  // This button shows that the upload has ended. The photo is on the server but not yet saved in
  // the profile, so going back must ask again.
  await expect(button(page, '更换')).toBeVisible()
  await page.goBack()
  await expect(page.getByText('填写的内容和照片还没有保存，确定要离开吗？')).toBeVisible()
  await page.getByRole('button', { name: '继续填写', exact: true }).click()
  await expect(button(page, '更换')).toBeVisible()
})

test('an examiner can edit their profile, and gets a message with the reason if the server refuses the save', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('examiner')
  await app.open('pages/index', { data: 4 })
  await button(page, '个人信息').click()
  await expect(page.getByText('低压电工作业')).toBeVisible()
  await field(page, '姓名').fill('王建军')
  await button(page, '保存').click()
  await expect(page.getByText('姓名和身份证号不匹配')).toBeVisible()
  await field(page, '姓名').fill('王建国 ')
  await top(page)
    .getByRole('button', { name: /^技术职称/ })
    .click()
  await page.getByRole('option', { name: '工程师', exact: true }).click()
  // The app can't tell whether this save worked, so its message must not claim a failure.
  server.fail('examiner/update', { silent: true, times: 1 })
  await button(page, '保存').click()
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  // An answer with a reason is a clear refusal. The app puts the server's msg behind its own text.
  const taken = { code: 400, success: false, data: null, msg: '此手机号已被其他账户使用' }
  server.fail('examiner/update', { json: taken, times: 1 })
  await button(page, '保存').click()
  await expect(page.getByText('个人信息修改失败！此手机号已被其他账户使用')).toBeVisible()
  await button(page, '保存').click()
  await expect(page.getByText('个人信息修改成功')).toBeVisible()
  // The list must hold exactly one row, so the repeated saves have added none. The chosen title is
  // stored as both code and name, and the space after the name is gone.
  expect(server.store.rows('kpyInfo')).toEqual([
    expect.objectContaining({ name: '王建国', position: '4', positionName: '工程师', identityTypeCode: '1' }),
  ])
})

test('a user who has changed their password must sign in again', async ({ page, app, server }) => {
  await app.signIn('trainee')
  await app.open('pages/user/changepassword')
  // The repeated password defaults to the new one, so only the mismatch case passes a third value.
  const change = async (old: string, password: string, again = password) => {
    await field(page, '原密码').fill(old)
    await field(page, '新密码').fill(password)
    await field(page, '确认密码').fill(again)
    await button(page, '确定').click()
  }
  await change('demo@2024', 'abc')
  await expect(page.getByText('密码长度大于8')).toBeVisible()
  await change('demo@2024', 'new@20245', 'new@20246')
  await expect(page.getByText('两次输入密码不一致')).toBeVisible()
  await change('demo@2023', 'new@20245')
  await expect(page.getByText('原密码不正确')).toBeVisible()
  // The short password and the mismatch were refused in the app. Only the wrong old password has
  // reached the server.
  expect(server.calls('updatePassword2')).toHaveLength(1)
  server.fail('updatePassword2', { silent: true, times: 1 })
  await change('demo@2024', 'new@20245')
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  // The old password is still accepted, so the unanswered request has not changed it on the test
  // server.
  await change('demo@2024', 'new@20245')
  await expect(page.getByText('密码修改成功！')).toBeVisible()
  await expect(page).toHaveURL(/login\/login/)
  expect(await stored(page, 'access_token')).toBe('')
  expect(await stored(page, 'userInfo')).toBe('')
})

test('signing out online also ends the session on the server, and signing out offline works without the server', async ({
  page,
  app,
  server,
}) => {
  const signOut = async () => {
    await button(page, '退出登录').click()
    await page.getByRole('button', { name: '确定', exact: true }).click()
  }
  await app.signIn('trainee')
  await app.open('pages/index', { data: 4 })
  server.fail('oauth/logout', { silent: true, times: 1 })
  await signOut()
  await expect(page.getByText('退出登录失败!')).toBeVisible()
  await page.getByRole('button', { name: '取消', exact: true }).click()
  // Cancelling after the failed request leaves the user signed in.
  expect(await stored(page, 'isOnline')).toBe(1)
  server.fail('oauth/logout', { silent: true, times: 1 })
  await signOut()
  await page.getByRole('button', { name: '仍然退出', exact: true }).click()
  await expect(page).toHaveURL(/login\/login/)
  expect(await stored(page, 'isOnline')).toBe('')
  // Each of the two attempts has sent one request. 仍然退出 signs out without sending a third.
  expect(server.calls('oauth/logout')).toHaveLength(2)

  // Leave the app first, because it still writes to the storage after a sign-out.
  await page.goto('/settings.json')
  await app.signIn('trainee')
  // Set before the app opens, so that it starts in the offline state.
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await app.open('pages/index', { data: 4 })
  await expect(page.getByText('离线')).toBeVisible()
  await signOut()
  await expect(page).toHaveURL(/login\/login/)
  expect(await stored(page, 'userInfo')).toBe('')
  // The count is still two, so the offline sign-out has sent no request.
  expect(server.calls('oauth/logout')).toHaveLength(2)
})

test('the question before a sign-out says whether a save is still running', async ({ page, app, server }) => {
  await app.signIn('trainee')
  await app.open('pages/index', { data: 4 })
  await button(page, '个人信息').click()
  await field(page, '手机号').fill('13911112222')
  const endSave = await leaveWhileSaving(page, server, formOn(page, PROFILE), 'temuserinfo/update')
  const question = page.getByRole('alertdialog')
  const askToSignOut = () => button(page, '退出登录').click()
  await askToSignOut()
  await expect(question).toContainText('正在保存，现在退出可能保存不成功。确定退出登录吗？')
  await page.getByRole('button', { name: '取消', exact: true }).click()
  // Start waiting before the save ends. The reload of the profile that follows is the sign that
  // the save is over.
  const reloaded = page.waitForResponse(/temuserinfo\/detail/)
  endSave()
  await reloaded
  await askToSignOut()
  await expect(question).toContainText('确定退出登录吗？')
  // The question during a save ends with the same words, so the check above would accept it too.
  await expect(question).not.toContainText('正在保存')
})

test('signing out deletes all tokens and downloaded documents, but keeps files that are not uploaded yet', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await page.goto('/settings.json')
  // The inner quotes are needed because stored values are JSON.
  await page.evaluate(() => localStorage.setItem('app:refresh_token', '"opens another session"'))
  const demo = { id: '@TGS#demo1', hsId: '796a6873-0000-4000-8000-000000000001', STATUS: 0 }
  await app.open('pages/application/consultation/conversationDetail', demo)
  await top(page).getByRole('log').getByRole('button', { name: '青龙嘴滑坡剖面.pdf' }).click()
  // The click doesn't wait for the download, so wait until the file is on the phone.
  await expect.poll(async () => (await filesOn(page)).filter((path) => path.endsWith('.pdf'))).toHaveLength(1)
  // Store the thumbnail of a server photo. Signing out has to delete it too.
  await page.evaluate(async () => (await caches.open('photos')).put('/裂缝.jpg', new Response('')))
  // These four must survive. Of the two others below, one is a download and one lies directly in
  // '_doc', like the last file here, so the folder alone doesn't decide.
  const pending = ['_doc/media/1.png', '_doc/waiting/2.png', '_doc/offLineMap/3.png', '_doc/裂缝.png']
  await putFiles(page, [...pending, '_doc/download/准考证/a.pdf', '_doc/1766620800000.png'])
  await app.open('pages/index', { data: 4 })
  // This row is the one item that the question before the sign-out counts.
  await localRows(page, "insert into tbl_landslip_history (GUID, UNIFIEDCODE, ISUPLOAD) values ('u1', '510181', '1')")
  // The app has already loaded the script that deletes the data, so signing out works without a network.
  await page.route('**/assets/*', (route) => route.abort())
  await button(page, '退出登录').click()
  await expect(page.getByRole('alertdialog')).toContainText('手机上还有 1 项数据没有上传')
  await page.getByRole('button', { name: '确定', exact: true }).click()
  await expect(page).toHaveURL(/login\/login/)
  expect(await stored(page, 'refresh_token')).toBe('')
  // Files of other kinds are left out of the comparison. Both lists are sorted the same way.
  await expect.poll(async () => (await filesOn(page)).filter((path) => /pdf|png/.test(path))).toEqual(pending.sort())
  await expect.poll(() => page.evaluate(() => caches.has('photos'))).toBe(false)
})

test('the user can search the address book by name', async ({ page, app }) => {
  await app.signIn('examiner')
  await app.open('pages/application/addressbook/addressbook')
  await page.getByPlaceholder('请输入姓名').fill('刘')
  await button(page, '搜索').click()
  // The search must narrow the list to one person before the entry is opened.
  await expect(page.getByRole('listitem')).toHaveCount(1)
  await page.getByText('刘芳').click()
  await expect(page.getByText('13800000005')).toBeVisible()
})
