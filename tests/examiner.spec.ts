import type { Page } from '@playwright/test'
import { drag, expect, fingerOn, hears, test, way } from './fixture'
import { keptValues, leaveDuringSave, NOT_KEPT, refuseToKeep, resetPassword, sign, signInAgain } from './forms'

const top = (page: Page) => page.locator('.page:not([inert])')
const button = (page: Page, name: string | RegExp) => top(page).getByRole('button', { name, exact: true })
const card = (page: Page, ...texts: string[]) =>
  texts.reduce((cards, hasText) => cards.filter({ hasText }), top(page).getByRole('article')).first()
const confirm = (page: Page) => page.getByRole('button', { name: '确定', exact: true }).click()

test.use({ geolocation: { longitude: 104.0657, latitude: 30.6594 }, permissions: ['geolocation', 'camera'] })
test.beforeEach(({ app }) => app.signIn('examiner'))

test('an examiner can accept or refuse a task, which then disappears from the home page', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/index')
  await expect(page.getByRole('heading', { name: /考评任务\s*2/ })).toBeVisible()
  await page.getByText('低压电工作业实操考试（第1场）').click()
  // The office corrects the place while the list is open. The answer, which sends the whole task, keeps this.
  await expect(card(page, '第1场')).toBeVisible()
  server.store.rows('arrangeexaminer')[0]!.address = '新考场'
  server.fail('arrangeexaminer/detail', { silent: true, times: 1 })
  await card(page, '第1场').getByRole('button', { name: '接受' }).click()
  await confirm(page)
  await expect(page.getByText('网络异常，请稍后重试')).toBeVisible()
  await card(page, '第1场').getByRole('button', { name: '接受' }).click()
  await confirm(page)
  await expect(page.getByText('已接受考评任务')).toBeVisible()
  expect(server.calls('arrangeexaminer/update')[0].body).toMatchObject({ address: '新考场', status: 1 })
  await expect(card(page, '第1场')).toHaveCount(0)
  // The examiner refuses the task twice. The server doesn't get the first request. It handles the second request, but
  // the response is lost.
  server.fail('arrangeexaminer/update', { silent: true, times: 1 })
  for (const left of [1, 0]) {
    await card(page, '第2场').getByRole('button', { name: '拒绝' }).click()
    await confirm(page)
    await expect(page.getByText('网络异常，请稍后重试')).toBeVisible()
    await expect(card(page, '第2场')).toHaveCount(left)
    await page.route('**/arrangeexaminer/update', async (route) => {
      await route.fetch()
      await route.abort()
    })
  }
  expect(server.store.rows('arrangeexaminer').map((a) => a.status)).toEqual([1, 2, 1])
  await page.goBack()
  await expect(page.getByText('暂无待处理的考评任务')).toBeVisible()
  await page.getByRole('button', { name: '考评', exact: true }).click()
  await expect(card(page, '第1场')).toBeVisible()
  // The button for clocking in is highlighted for an examination that is under way, not for an examination in two days.
  const hasHighlightedButton = (exam: string) =>
    card(page, exam)
      .getByRole('button', { name: /^(签到|已考评)$/ })
      .evaluateAll((all) => new Set(all.map((element) => getComputedStyle(element).backgroundColor)).size > 1)
  expect([await hasHighlightedButton('第1场'), await hasHighlightedButton('第3场')]).toEqual([false, true])
})

test('while the list of tasks reloads, the examiner can accept or refuse the next task', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/mainkpy/kpyDetail/examTask')
  await expect(card(page, '第2场')).toBeVisible()
  const release = server.hold('arrangeexaminer/list')
  await card(page, '第1场').getByRole('button', { name: '接受' }).click()
  await confirm(page)
  await expect(card(page, '第1场')).toHaveCount(0)
  await card(page, '第2场').getByRole('button', { name: '拒绝' }).click()
  await expect(page.getByRole('alertdialog')).toContainText('第2场')
  release()
})

test('an examiner can clock out although the page got no response when it reloaded after the clock-in', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/train/SignIn/SignIn', { kind: 'examiner', id: 'arrange-3' })
  await expect(page.getByText('未签到')).toBeVisible()
  // The office corrects the place while the page is open. The clock-in, which sends the whole record, keeps this.
  const arrangement = server.store.find('arrangeexaminer', 'id', 'arrange-3')!
  arrangement.address = '新考场'
  const release = server.hold('arrangeexaminer/update')
  await button(page, '签到').click()
  await expect.poll(() => server.calls('arrangeexaminer/update')).toHaveLength(1)
  server.fail('arrangeexaminer/detail', { silent: true, times: 2 })
  release()
  await expect(page.getByText('已签到')).toBeVisible()
  await expect(button(page, /^签退/)).toHaveAttribute('aria-busy', 'false')
  await button(page, '签退').click()
  await confirm(page)
  await expect(page.getByText('网络异常，请稍后重试')).toBeVisible()
  await button(page, '签退').click()
  await confirm(page)
  await expect(page.getByText('已完成签退')).toBeVisible()
  const { startClockInTime, endClockInTime } = arrangement
  expect(endClockInTime).toBeTruthy()
  expect(server.calls('arrangeexaminer/update').map(({ body }) => body)).toMatchObject([
    { startLongitude: 104.0657, address: '新考场' },
    { startClockInTime, endLongitude: 104.0657 },
  ])
})

test('the clock-in of an examiner is not sent again if it reached the server without a response', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/train/SignIn/SignIn', { kind: 'examiner', id: 'arrange-3' })
  await expect(page.getByText('未签到')).toBeVisible()
  const release = server.hold('arrangeexaminer/update', { silent: true })
  await button(page, '签到').click()
  await expect.poll(() => server.calls('arrangeexaminer/update')).toHaveLength(1)
  server.fail('arrangeexaminer/detail', { silent: true, times: 1 })
  release()
  await expect(page.getByText('网络异常，请稍后重试')).toBeVisible()
  server.store.find('arrangeexaminer', 'id', 'arrange-3')!.startClockInTime = '2024-05-01 09:00:00'
  await button(page, '签到').click()
  await expect(page.getByText('签到成功！')).toBeVisible()
  await expect(button(page, '签退')).toBeVisible()
  expect(server.calls('arrangeexaminer/update')).toHaveLength(1)
})

async function addPhoto(page: Page) {
  await top(page).getByRole('button', { name: '添加文件' }).first().click()
  const chooser = page.waitForEvent('filechooser')
  await page.getByText('从相册选择').click()
  await (await chooser).setFiles('public/static/img/app-192.png')
  const photo = top(page).getByRole('button', { name: /^app-192\./ })
  await expect(photo).toBeVisible()
  return photo
}

test('a marking sheet opens only after the face check has recognised the examinee', async ({ page, app, server }) => {
  await app.open('pages/index', { data: 3 })
  const exam = card(page, '第3场')
  await exam.getByRole('button', { name: '签到' }).click()
  await button(page, '签到').click()
  await expect(page.getByText('签到成功！')).toBeVisible()
  expect(server.calls('arrangeexaminer/update')[0].body).toMatchObject({
    id: 'arrange-3',
    startLongitude: 104.0657,
    startLatitude: 30.6594,
  })
  await expect(button(page, '签退')).toBeVisible()
  await page.goBack()

  await exam.getByRole('button', { name: '考评', exact: true }).click()
  await expect(card(page, '罗建军').getByRole('button')).toHaveCount(0)
  // If the face of another person is recognised, no marking sheet opens.
  await card(page, '冯军').getByRole('button').click()
  await expect(page.getByText('切换摄像头')).toBeVisible()
  await button(page, '开始验证').click()
  await expect(page.getByText('人脸与身份信息不匹配')).toBeVisible()
  await page.goBack()

  await card(page, '何静', '安全用具使用').getByRole('button').click()
  await expect(page.getByText('切换摄像头')).toBeVisible()
  await button(page, '开始验证').click()
  await expect(page.getByText('工具选择错误')).toBeVisible()
  // The page of the face check is closed, so the back key leads to the list.
  await page.goBack()
  await expect(card(page, '何静')).toBeVisible()
  // From the list the back key leads to the tab of examinations, and from there out of the app.
  await page.goBack()
  await expect(page).toHaveURL(/pages\/index/)
  await expect(exam).toBeVisible()
  await page.goBack()
  await expect(page).toHaveURL('about:blank')
})

test('a signed marking sheet is saved only once, even if the response is lost', async ({ page, app, server }) => {
  const examiner = server.accounts.find((a) => a.account === 'kaoping')!
  const { id, idCard } = server.store.rows('examinee').find((e) => e.name === '何静')!
  server.store.rows('faceCheck').push({ by: examiner.userId, idCard })
  await app.open('pages/appraisal/detail/Operat', { id })
  await page.getByText('工具选择错误').click()
  await expect(top(page).getByText('85', { exact: true })).toBeVisible()
  // On a small phone, the rows for the signatures are out of sight. Tap at a position, because `click` would scroll.
  await page.setViewportSize({ width: 360, height: 560 })
  await hears(page)
  const { x, y } = (await button(page, '提交').boundingBox())!
  await page.touchscreen.tap(x + 20, y + 20)
  await expect(page.getByText('请考评员签字')).toBeVisible()
  await expect(button(page, '考评员签字')).toBeInViewport({ ratio: 1 })
  const photo = await addPhoto(page)
  await expect.poll(() => server.calls('GetByKey').length).toBeGreaterThan(0)
  await sign(page, '考评员签字')
  await sign(page, '考生签字')
  // The marks have changed, so both signatures are removed.
  await page.getByText('操作顺序颠倒').click()
  await expect(top(page).getByAltText('已签字')).toHaveCount(0)
  // The phone closes the app and restores the page.
  await page.reload()
  await expect(top(page).getByText('70', { exact: true })).toBeVisible()
  await expect(photo).toBeVisible()
  // A link from another app closes the sheet without a question, but the marks and the photo are kept.
  await page.evaluate(() => void (location.hash = '#/pages/message/message'))
  await expect(page.getByText('考评纪律提醒')).toBeVisible()
  await app.open('pages/appraisal/detail/Operat', { id })
  await expect(top(page).getByText('70', { exact: true })).toBeVisible()
  await expect(photo).toBeVisible()
  await sign(page, '考评员签字')
  await sign(page, '考生签字')
  // The app asks before it closes the marking sheet, because the examiner may have pressed the back key by mistake.
  await page.goBack()
  await page.getByRole('button', { name: '继续填写' }).click()

  // The response is lost, and the phone closes the app. The restored page finds the saved sheet and shows it.
  await page.route('**/saveMarkingSheet', async (route) => {
    await route.fetch()
    await route.abort()
  })
  await button(page, '提交').click()
  await confirm(page)
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  await page.reload()
  await expect(page).toHaveURL(/detailYPF/)
  expect(server.store.rows('markingSheet')).toHaveLength(1)
  // The app assigns the photos to the saved sheet even though the page of the sheet is closed.
  await expect.poll(() => server.calls('UpdateMediaInfo').length).toBe(1)

  await app.open('pages/appraisal/appraisalYKP', { id: 'arrange-3' })
  await expect(card(page, '何静').getByText('70分')).toBeVisible()
  await card(page, '何静').getByRole('button').click()
  await expect(page.getByAltText('考生签字')).toBeVisible()
  await expect(photo).toBeVisible()
  await expect(page.getByRole('checkbox', { checked: true })).toHaveCount(2)
})

test('a signature contains all strokes of the finger, even if the hand also touches the screen', async ({
  page,
  app,
  server,
}) => {
  const { id, idCard } = server.store.rows('examinee').find((e) => e.name === '何静')!
  const { userId } = server.accounts.find((a) => a.account === 'kaoping')!
  server.store.rows('faceCheck').push({ by: userId, idCard })
  // Remove `Touch` to simulate an iPhone, where scripts can't create `Touch` objects.
  await page.addInitScript(() => Reflect.deleteProperty(window, 'Touch'))
  await app.open('pages/appraisal/detail/Operat', { id })
  await button(page, '考评员签字').click()
  const pad = page.locator('.van-signature canvas')
  await expect(pad).toBeVisible()
  await hears(page)
  const { x, y } = (await pad.boundingBox())!
  for (const [right, length] of [
    [40, 10],
    [100, 60],
  ] as const)
    await drag(page, way({ x: x + right, y: y + 50 }, length, 0, 5))
  // Draw a dot, and then two strokes while a thumb also touches the screen.
  await drag(page, [{ x: x + 200, y: y + 50 }])
  const touch = await fingerOn(page)
  for (const [thumb, from] of [
    [{ x: 40, y: y - 100 }, 230],
    [{ x: x + 5, y: y + 150 }, 270],
  ] as const) {
    await touch('touchStart', thumb)
    await touch('touchStart', thumb, { x: x + from, y: y + 50 })
    await touch('touchMove', thumb, { x: x + from + 20, y: y + 50 })
    await touch('touchEnd')
  }
  // The palm touches the screen before the finger, and slides a little.
  const handPoint = { x: x + 60, y: y + 170 }
  await touch('touchStart', { x: x + 40, y: y + 170 })
  await touch('touchMove', handPoint)
  await touch('touchStart', handPoint, { x: x + 180, y: y + 100 })
  await touch('touchMove', handPoint, { x: x + 220, y: y + 100 })
  await touch('touchEnd')
  // The palm touches the screen in the middle of a stroke.
  const hand = { x: x + 250, y: y + 150 }
  const pen = (right: number) => ({ x: x + right, y: y + 100 })
  await touch('touchStart', pen(40))
  await touch('touchMove', pen(60))
  await touch('touchStart', pen(60), hand)
  await touch('touchMove', pen(100), hand)
  await touch('touchEnd')
  const drawn = (down: number, ...places: number[]) =>
    pad.evaluate(
      (canvas: HTMLCanvasElement, [down, places]) => {
        const scale = canvas.width / canvas.clientWidth
        const row = canvas.getContext('2d')!.getImageData(0, down * scale, canvas.width, 1).data
        return places.filter((at) => row[Math.round(at * scale) * 4 + 3]! > 0)
      },
      [down, places] as const,
    )
  expect(await drawn(50, 45, 105, 155, 200, 240, 280)).toEqual([45, 105, 155, 200, 240, 280])
  expect(await drawn(100, 50, 90, 120, 200)).toEqual([50, 90, 200])
})

test('if the phone is too full to store the marks of an examinee, a message warns the examiner', async ({
  page,
  app,
  server,
}) => {
  const { id } = server.store.rows('examinee').find((e) => e.name === '何静')!
  await app.open('pages/appraisal/detail/Operat', { id })
  await expect(page.getByText('工具选择错误')).toBeVisible()
  await refuseToKeep(page)
  await page.getByText('工具选择错误').click()
  await expect(page.getByText(NOT_KEPT)).toBeVisible()
})

test("if a colleague has already saved the same marking sheet, the examiner sees the colleague's sheet", async ({
  page,
  app,
  server,
}) => {
  const examinee = server.store.rows('examinee').find((e) => e.name === '何静')!
  const { id } = examinee
  await app.open('pages/appraisal/detail/Operat', { id })
  await addPhoto(page)
  await sign(page, '考评员签字')
  await sign(page, '考生签字')
  server.fail('saveMarkingSheet', { silent: true, times: 1 })
  await button(page, '提交').click()
  await confirm(page)
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  examinee.score = 55
  const theirs = { missed: [], seconds: 90, score: 55, examinerSignature: '', examineeSignature: '' }
  server.store.rows('markingSheet').push({ id, ...theirs, savedTime: '2026-01-01 10:00:00' })
  await button(page, '提交').click()
  await confirm(page)
  await expect(page.getByText('该考生本科目已考评，不能重复提交')).toBeVisible()
  await expect(top(page).getByText('55', { exact: true })).toBeVisible()
  expect(server.calls('UpdateMediaInfo')).toHaveLength(0)

  // A colleague saves a sheet that the examiner has not finished. When the examiner returns to this sheet, the app says
  // that their own marks were not submitted.
  await app.open('pages/appraisal/detail/Operat', { id: 'sheet-3-8' })
  await page.getByText('未先切断电源').click()
  await page.waitForTimeout(700) // input is stored at intervals
  server.store.rows('markingSheet').push({ id: 'sheet-3-8', ...theirs, savedTime: '2026-01-01 10:00:00' })
  await page.reload()
  await expect(page.getByText(/这里的评分没有提交/)).toBeVisible()
})

test('if the examiner leaves the page while a marking sheet is being saved, the sheet and its photo are still saved', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/appraisal/appraisalDPF', { id: 'arrange-3' })
  await card(page, '何静', '安全用具使用').getByRole('button').click()
  await expect(page.getByText('切换摄像头')).toBeVisible()
  await button(page, '开始验证').click()
  await addPhoto(page)
  await sign(page, '考评员签字')
  await sign(page, '考生签字')
  let continueCalls = () => {}
  const waiting = new Promise<void>((done) => (continueCalls = done))
  await page.route('**/saveMarkingSheet', async (route) => {
    await waiting
    await route.continue()
  })
  await button(page, '提交').click()
  await confirm(page)
  await leaveDuringSave(page)
  await expect(card(page, '何静')).toBeVisible()
  // A sign-out would interrupt the save, so the app warns first.
  await page.evaluate(() => void (location.hash = '#/pages/index'))
  await button(page, '我的').click()
  await button(page, '退出登录').click()
  await expect(page.getByText(/何静.*退出后将被删除/)).toBeVisible()
  await page.getByRole('button', { name: '取消', exact: true }).click()
  continueCalls()
  await expect.poll(() => server.calls('UpdateMediaInfo').length).toBe(1)
  expect(server.store.rows('markingSheet')).toHaveLength(1)
})

/** Opens a marking sheet from the list, passes the face check, adds a photo, and signs as examiner and as examinee. */
async function signSheet(page: Page) {
  await card(page, '何静', '安全用具使用').getByRole('button').click()
  await expect(page.getByText('切换摄像头')).toBeVisible()
  await button(page, '开始验证').click()
  const photo = await addPhoto(page)
  await sign(page, '考评员签字')
  await sign(page, '考生签字')
  return photo
}
async function submit(page: Page) {
  await button(page, '提交').click()
  await confirm(page)
}

test('while a marking sheet is being saved, its marks and signatures do not change', async ({ page, app, server }) => {
  await app.open('pages/appraisal/appraisalDPF', { id: 'arrange-3' })
  await signSheet(page)
  const endSave = server.hold('saveMarkingSheet', { silent: true })
  await submit(page)
  await expect.poll(() => server.calls('saveMarkingSheet')).toHaveLength(1)
  const mark = top(page).getByRole('checkbox').first()
  await mark.tap({ force: true })
  await expect(mark).not.toBeChecked()
  await expect(top(page).getByAltText('已签字')).toHaveCount(2)
  endSave()
  await expect(page.getByText(/评分表已保留在手机上/)).toBeVisible()
  await mark.tap()
  await expect(mark).toBeChecked()
})

test('a signed marking sheet stays on the phone until the server has confirmed the save', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/appraisal/appraisalDPF', { id: 'arrange-3' })
  const photo = await signSheet(page)
  server.fail('saveMarkingSheet', { silent: true, times: 1 })
  await submit(page)
  await expect(page.getByText(/评分表已保留在手机上/)).toBeVisible()
  // The examiner switches to another app, and the phone closes this app.
  await page.evaluate(() => {
    Object.defineProperty(document, 'visibilityState', { value: 'hidden' })
    document.dispatchEvent(new Event('visibilitychange'))
  })
  await page.reload()
  await expect(top(page).getByAltText('已签字')).toHaveCount(2)
  await expect(photo).toHaveCount(1)
  // The examiner can return to the list and mark the next examinee. A button in the list opens the unsent sheet again.
  await page.goBack()
  await expect(button(page, /继续提交/)).toContainText('何静（安全用具使用）')
  await expect(card(page, '何静', '安全用具使用')).toBeVisible()

  await app.open('pages/index')
  await page.getByRole('button', { name: '稍后' }).click()
  await page.getByRole('button', { name: '我的', exact: true }).click()
  await button(page, '退出登录').click()
  await expect(page.getByText(/何静.*退出后将被删除/)).toBeVisible()
  await page.getByRole('button', { name: '取消', exact: true }).click()
  await app.open('pages/index')
  await page.getByRole('button', { name: '去提交' }).click()
  await expect(top(page).getByAltText('已签字')).toHaveCount(2)
  await submit(page)
  await expect(page.getByText('提交成功！')).toBeVisible()
  await expect.poll(() => server.calls('UpdateMediaInfo').length).toBe(1)
  expect(server.store.rows('markingSheet')).toHaveLength(1)
})

test('an examiner who signs out reads that a signed marking sheet will be deleted, even if it was never sent', async ({
  page,
  app,
}) => {
  await app.open('pages/appraisal/appraisalDPF', { id: 'arrange-3' })
  await signSheet(page)
  await expect.poll(async () => (await keptValues(page, 'typed:')).join()).toContain('data:image')
  // The phone closes the app.
  await app.open('pages/index')
  await page.getByRole('button', { name: '我的', exact: true }).click()
  await button(page, '退出登录').click()
  await expect(page.getByText('有1份已签字的评分表还没有提交，退出后将被删除。')).toBeVisible()
})

test('if the phone is too full to store a marking sheet, the app does not promise to keep it', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/appraisal/appraisalDPF', { id: 'arrange-3' })
  await refuseToKeep(page)
  await signSheet(page)
  server.fail('saveMarkingSheet', { silent: true, times: 1 })
  await submit(page)
  await expect(page.getByText(/不确定是否成功.*手机存储空间不足，评分表没有保留/)).toBeVisible()
  await page.goBack()
  await expect(page.getByText('填写的内容和照片还没有保存，确定要离开吗？')).toBeVisible()
  await page.getByRole('button', { name: '继续填写' }).click()

  const lose = server.hold('saveMarkingSheet', { silent: true })
  await submit(page)
  await leaveDuringSave(page)
  lose()
  await expect(page.getByText(/“何静.*的评分表”.*手机存储空间不足，已填写的内容无法保留/)).toBeVisible()
})

test('an examinee disappears from the list as soon as their marking sheet is saved', async ({ page, app, server }) => {
  await app.open('pages/appraisal/appraisalDPF', { id: 'arrange-3' })
  await signSheet(page)
  server.fail('saveMarkingSheet', { silent: true, times: 1 })
  await submit(page)
  await expect(page.getByText(/评分表已保留在手机上/)).toBeVisible()
  await page.goBack()
  await expect(button(page, /继续提交/)).toBeVisible()
  await button(page, /继续提交/).click()

  let continueCalls = () => {}
  const waiting = new Promise<void>((done) => (continueCalls = done))
  await page.route('**/examineeList*', async (route) => (await waiting, route.continue()))
  await submit(page)
  await expect(card(page, '冯军')).toBeVisible()
  await expect(card(page, '何静', '安全用具使用')).toHaveCount(0)
  await expect(button(page, /继续提交/)).toHaveCount(0)
  await expect(top(page)).toContainText('已考评 1 项')
  const read = page.waitForResponse(/examineeList/)
  continueCalls()
  await read
  await expect(top(page)).toContainText('已考评 1 项')
  await expect(card(page, '何静', '安全用具使用')).toHaveCount(0)
})

test('an examinee disappears from the list if the server has their marking sheet, whether a colleague saved it or the response was lost', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/appraisal/appraisalDPF', { id: 'arrange-3' })
  await signSheet(page)
  await page.route('**/saveMarkingSheet', async (route) => {
    await route.fetch()
    await route.abort()
  })
  await submit(page)
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  const theirs = server.store.find('examinee', 'id', 'sheet-3-8')!
  const marks = { missed: ['1'], seconds: 90, score: 80, examinerSignature: '', examineeSignature: '' }
  await page.goBack()
  await expect(card(page, '何静', '安全用具使用')).toHaveCount(0)
  await expect.poll(() => server.calls('UpdateMediaInfo').length).toBe(1)

  const other = card(page, theirs.name, theirs.subjectName)
  await expect(other).toBeVisible()
  theirs.score = 80
  server.store.rows('markingSheet').push({ id: theirs.id, ...marks, savedTime: '2026-01-01 10:00:00' })
  await other.getByRole('button').click()
  await expect(page.getByText('切换摄像头')).toBeVisible()
  await button(page, '开始验证').click()
  await expect(page).toHaveURL(/detailYPF/)
  await page.goBack()
  await expect(card(page, '冯军').first()).toBeVisible()
  await expect(other).toHaveCount(0)
})

/** Submits a signed sheet with 85 points and gets no response. `isStored`: whether the server stores the sheet. */
async function submitWithoutResponse(page: Page, isStored: boolean) {
  await card(page, '何静', '安全用具使用').getByRole('button').click()
  await expect(page.getByText('切换摄像头')).toBeVisible()
  await button(page, '开始验证').click()
  await page.getByText('工具选择错误').click()
  await sign(page, '考评员签字')
  await sign(page, '考生签字')
  await page.route(
    '**/saveMarkingSheet',
    async (route) => {
      if (isStored) await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )
  await submit(page)
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
}

for (const action of ['submits it again', 'reloads the page', 'returns to the list'])
  test(`a marking sheet that the server has saved cannot be changed, even if the examiner ${action}`, async ({
    page,
    app,
    server,
  }) => {
    await app.open('pages/appraisal/appraisalDPF', { id: 'arrange-3' })
    await submitWithoutResponse(page, true)
    // This mistake reduces the score to 0, whatever the other marks are.
    await page.getByText('带电操作').click()
    await sign(page, '考评员签字')
    await sign(page, '考生签字')
    if (action === 'submits it again') await submit(page)
    else if (action === 'reloads the page') await page.reload()
    else await page.goBack()
    await expect(page.getByRole('alertdialog')).toContainText(/何静（安全用具使用）得分85分，手机上评的0分无效/)
    // Behind the open message, the page already shows the saved sheet, or the list without this examinee.
    if (action === 'returns to the list') {
      await expect(card(page, '何静', '安全用具使用')).toHaveCount(0)
      // The phone closes the app before the examiner has read the message.
      await page.reload()
      await expect(page.getByRole('alertdialog')).toContainText('手机上评的0分无效')
    }
    if (action !== 'returns to the list') await expect(top(page).getByText('85', { exact: true })).toBeVisible()
    await page.getByRole('button', { name: '知道了' }).click()
    await expect(page.getByRole('alertdialog')).toHaveCount(0)
    expect(server.store.rows('markingSheet')).toHaveLength(1)
  })

test('if the server answers that it does not have a marking sheet, the app reminds the examiner once after each start', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/appraisal/appraisalDPF', { id: 'arrange-3' })
  await submitWithoutResponse(page, false)
  const later = page.getByRole('button', { name: '稍后' })
  const online = async () => {
    const response = page.waitForResponse(/markingSheet/)
    await page.evaluate(() => dispatchEvent(new Event('online')))
    await response
  }
  server.fail('markingSheet', { silent: true })
  const request = page.waitForRequest(/markingSheet/)
  await app.open('pages/index')
  await request
  await page.waitForTimeout(500)
  await expect(later).toHaveCount(0)
  server.fail('markingSheet', {})
  await online()
  await later.click()
  await online()
  await page.waitForTimeout(500)
  await expect(later).toHaveCount(0)

  // The server doesn't know this examinee, so the app doesn't remind the examiner of the marking sheet. The list still
  // has a button to submit the sheet, because the examiner and the examinee have signed it.
  server.fail('markingSheet', { json: { code: 400, success: false, msg: '考生不存在' } })
  const refused = page.waitForResponse(/markingSheet/)
  await app.open('pages/index')
  await refused
  await page.waitForTimeout(500)
  await expect(later).toHaveCount(0)
  await app.open('pages/appraisal/appraisalDPF', { id: 'arrange-3' })
  await expect(button(page, /继续提交/)).toContainText('何静（安全用具使用）')
})

for (const isForgotten of [false, true])
  test(`if the session expires before a marking sheet is saved, the examiner can submit it after ${
    isForgotten ? 'a password reset' : 'the next sign-in'
  }`, async ({ page, app, server }) => {
    await app.open('pages/appraisal/appraisalDPF', { id: 'arrange-3' })
    await signSheet(page)
    server.sessions.closeAll(server.accounts.find(({ account }) => account === 'kaoping')!)
    await submit(page)
    if (isForgotten) await resetPassword(page, '13800000002', true)
    await signInAgain(page, 'kaoping', true)
    await expect(page.getByRole('alertdialog')).toContainText('何静（安全用具使用）的评分表还没有确认提交成功')
    await page.getByRole('button', { name: '去提交' }).click()
    await submit(page)
    await expect(page.getByText('提交成功！')).toBeVisible()
    await expect.poll(() => server.calls('UpdateMediaInfo').length).toBe(1)
    expect(server.store.rows('markingSheet')).toHaveLength(1)
  })

test('a message is marked as read only after its text has been loaded', async ({ page, app, server }) => {
  await app.signIn('trainee')
  await app.open('pages/message/message')
  await expect(page.getByLabel('未读')).toHaveCount(2)
  server.fail('msg/detail', { silent: true, times: 1 })
  await page.getByText('报名审核结果').click()
  await expect(page.getByText('加载失败，点击重试')).toBeVisible()
  await page.goBack()
  await expect(page.getByLabel('未读')).toHaveCount(2)
  await page.getByText('报名审核结果').click()
  await expect(page.getByText('您的考试报名已审核通过')).toBeVisible()
  expect(server.store.find('message', 'title', '报名审核结果')!.isRead).toBe(1)
  await button(page, '查看考试').click()
  await expect(top(page).getByRole('button', { name: '考试', exact: true })).toHaveAttribute('aria-current', 'page')
  await page.goBack()
  await page.goBack()
  await expect(page.getByLabel('未读')).toHaveCount(1)
})
