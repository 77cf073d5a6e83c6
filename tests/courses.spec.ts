/*
 * Drives the course pages of the app in a browser as a signed-in trainee, who books courses,
 * clocks in at classes and rates a finished training. The tests act through the pages and steer
 * the server from the other side: they delay or fail requests, change stored records and inspect
 * the calls that arrived. That lets them compare what the trainee reads with what was really sent
 * or saved. The browser starts with permission to locate the user and with a position at the place
 * of the classes. The shared helpers for buttons and cards ignore pages marked as inert.
 */
import type { Page } from '@playwright/test'
import { expect, hearsSameTick, test } from './fixture'
import { keptValues } from './forms'

/** Position at which the classes of the demo training take place. */
const site = { longitude: 104.0657, latitude: 30.6594 }
/**
 * Skips pages marked `inert`, so that a button with the same name on such a page isn't found.
 * `exact` is needed because '签到' is also the beginning of '签到记录'.
 */
const button = (page: Page, name: string) =>
  page.locator('.page:not([inert])').getByRole('button', { name, exact: true })
/**
 * `first()` reduces several matches to one, so the count of a card is 1 or 0, and 0 means that no
 * card on the current page contains the text. The search runs again at each use, so a card kept in
 * a variable follows changes of the list.
 */
const card = (page: Page, text: string) =>
  page.locator('.page:not([inert])').getByRole('article').filter({ hasText: text }).first()

test.use({ geolocation: site, permissions: ['geolocation'] })
test.beforeEach(({ app }) => app.signIn('trainee'))

test('a double tap books a course only once, and the course then appears in the list of booked courses', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/index', { data: 1 })
  await card(page, '培训中').getByRole('button', { name: '实操' }).click()
  await expect(card(page, '灭火器的选择和使用').getByRole('button', { name: '预约' })).toHaveCount(0)
  await card(page, '作业现场隐患排查').getByRole('button', { name: '预约' }).click()
  await expect(page.getByText('提前15分钟到场，上课后签到')).toBeVisible()
  // The styles of the UI library remove the numbers of all lists.
  await expect(page.getByText('提前15分钟到场，上课后签到')).toHaveCSS('list-style-type', 'decimal')
  // Keep the response back until `release()`, so that the second tap happens while the first
  // request is still under way. Otherwise the booking might be finished by then, and the test
  // would say nothing about double taps.
  const release = server.hold('reserveOperTrain')
  await button(page, '预约').click()
  await button(page, '预约').click()
  await expect(page.getByText('数据已提交，请勿频繁操作')).toBeVisible()
  release()
  await expect(page.getByText('预约成功！')).toBeVisible()
  expect(server.calls('reserveOperTrain')).toHaveLength(1)
  // The test doesn't navigate here, so the app itself has to return to the list. Waiting for
  // another card first gives the following count its meaning, because a list that hasn't loaded
  // yet doesn't contain the booked course either.
  await expect(card(page, '电动机控制线路接线')).toBeVisible()
  await expect(card(page, '作业现场隐患排查')).toHaveCount(0)

  await card(page, '灭火器的选择和使用').click()
  // The error comes from the gateway, not from the server behind it. So the app doesn't know whether the server has
  // saved the booking.
  server.fail('reserveOperTrain', { status: 503, json: { status: 503, error: 'Service Unavailable' }, times: 1 })
  await button(page, '预约').click()
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  // The failure was limited to one request, so this tap gets an answer from the server itself,
  // which refuses the booking because the course is full.
  await button(page, '预约').click()
  await expect(page.getByText('课程名额已满')).toBeVisible()
  await page.goBack()

  await page.getByRole('tab', { name: '已预约' }).click()
  await expect(card(page, '作业现场隐患排查')).toBeVisible()
  await card(page, '作业现场隐患排查').click()
  await expect(page.getByText('提前15分钟到场，上课后签到')).toBeVisible()
  await expect(button(page, '预约')).toHaveCount(0)
})

test('the list of courses keeps its scroll position after a booking', async ({ page, app }) => {
  await app.open('pages/practical/practical')
  const rows = page.locator('.page:not([inert])').getByRole('listitem')
  // Wait for ten rows, because `last()` means whichever row is the last one at that moment.
  await expect(rows).toHaveCount(10)
  await rows.last().scrollIntoViewIfNeeded()
  const last = card(page, '综合接线练习（9）')
  await last.scrollIntoViewIfNeeded()
  await card(page, '综合接线练习（8）').click()
  await button(page, '预约').click()
  await expect(card(page, '综合接线练习（7）')).toBeVisible()
  await expect(card(page, '综合接线练习（8）')).toHaveCount(0)
  // `toBeVisible` would also pass for a card that is scrolled out of view. Only a check of the
  // viewport shows that the list hasn't jumped back to its top.
  await expect(last).toBeInViewport()
})

test('a trainee can clock in only within 4 km of the place of the class', async ({ page, app, server, context }) => {
  await app.open('pages/training/training')
  await card(page, '电工基础知识').getByRole('button', { name: '签到', exact: true }).click()

  await context.clearPermissions()
  await button(page, '签到').click()
  // Without the permission the app can't get a position. The longer timeout leaves it time to give
  // up and show the message.
  await expect(page.getByText('未能获取您的位置，请打开定位后重试')).toBeVisible({ timeout: 30_000 })
  await context.grantPermissions(['geolocation'])

  // One degree of latitude is about 111 km, so 0.037 degrees are about 4.1 km, just outside the
  // limit. The 0.035 degrees used below are about 3.9 km, just inside it.
  await context.setGeolocation({ ...site, latitude: site.latitude + 0.037 })
  await button(page, '签到').click()
  await expect(page.getByText('请在4km范围内打卡!')).toBeVisible()
  // The app has to check the distance before it sends the request, so the server must not have
  // received a call yet.
  expect(server.calls('clockInTheoryTrain')).toHaveLength(0)

  await context.setGeolocation({ ...site, latitude: site.latitude + 0.035 })
  // Wait, because the app would use a position again that is less than five seconds old.
  await page.waitForTimeout(5500)
  await button(page, '签到').click()
  await expect(page.getByText('签到成功！')).toBeVisible()
  await expect(page.getByText('已完成签到')).toBeVisible()
  const [sent] = server.calls('clockInTheoryTrain')
  expect(sent.query).toEqual({ id: 'theory-2', clockInAddress: expect.stringContaining('成都市') })
  await page.goBack()
  await expect(card(page, '电工基础知识').getByText('未签到')).toHaveCount(0)
})

test('after the app has refused a clock-in, the next tap uses what the office has corrected meanwhile', async ({
  page,
  app,
  server,
}) => {
  // The test changes this stored record directly, so the server uses the new values from then on.
  // The original values are kept to be put back step by step.
  const course = server.store.find('course', 'id', 'course-1')!
  const { latitude, startTime } = course
  course.startTime = '2099-05-01 09:00:00'
  await app.open('pages/train/SignIn/SignIn', { kind: 'practical', id: 'course-1' })
  await button(page, '签到').click()
  await expect(page.getByText('未到签到时间，请稍后再签到')).toBeVisible()
  // Correct the time, but move the class by one degree, about 111 km. The page stays open, so it
  // can give the new reason only if the tap fetches the course again.
  Object.assign(course, { startTime, latitude: latitude + 1 })
  await button(page, '签到').click()
  await expect(page.getByText('请在4km范围内打卡!')).toBeVisible()
  course.latitude = latitude
  await button(page, '签到').click()
  await expect(page.getByText('已完成签到')).toBeVisible()
})

test('the button for clocking in is highlighted only while the class is under way', async ({ page, app }) => {
  const coloursOf = (name: string) =>
    button(page, name).evaluateAll((all) => all.map((element) => getComputedStyle(element).backgroundColor))
  /**
   * Compares all buttons "签到" on the page with `plain`: `true` for a normal button, `false` for a highlighted button.
   */
  const expectPlain = async (plain: boolean[]) =>
    expect
      .poll(async () => {
        // Takes the normal colour from whichever record button the current page has. If that
        // colour is grey and the buttons "签到" are blue and grey, the result is [false, true].
        const [usual] = [...(await coloursOf('签到记录')), ...(await coloursOf('打卡记录'))]
        return (await coloursOf('签到')).map((colour) => colour === usual)
      })
      .toEqual(plain)
  const openBooked = async () => {
    await app.open('pages/practical/practical')
    await page.getByRole('tab', { name: '已预约' }).click()
  }
  // Install the clock before the app opens a page, so that the timers of the page run on it and
  // `fastForward` can trigger them.
  await page.clock.install()
  await openBooked()
  // One class is under way, and another class is in two days.
  await expectPlain([false, true])
  await app.open('pages/training/training')
  // One class is under way, one class starts soon, and one class is in three days.
  await expectPlain([false, true, true])
  await page.clock.fastForward('03:00:00')
  // After three hours the first class has ended and the second has started, so the highlight moves
  // to the second button. The page isn't opened again, so it has to notice this by itself.
  await expectPlain([true, false, true])
  await card(page, '电工基础知识').click()
  await expect(page.getByText('课程状态')).toBeVisible()
  await expectPlain([true])
  await page.goBack()
  await card(page, '触电事故与急救').click()
  await expectPlain([false])
  await page.clock.fastForward('01:00:00')
  await expectPlain([true])
  // Even after the class has ended, the user can open the page for clocking in.
  await button(page, '签到').click()
  await expect(page.getByText('请在签到地点4公里范围内操作')).toBeVisible()
  await openBooked()
  // The first course has ended, and the second course is still two days away.
  await expectPlain([true, true])
})

test("a trainee can't clock in before a class starts, and can retry if the response to clocking in is lost", async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/train/SignIn/SignIn', { kind: 'practical', id: 'course-2' })
  await button(page, '签到').click()
  await expect(page.getByText('未到签到时间，请稍后再签到')).toBeVisible()

  await app.open('pages/train/SignIn/SignIn', { kind: 'practical', id: 'course-1' })
  // With `silent`, releasing the request ends it without a response. Until then the app shows that
  // it is still clocking in.
  const loseResponse = server.hold('clockInOperTrain', { silent: true })
  await button(page, '签到').click()
  await expect(page.getByText('签到中...')).toBeVisible()
  loseResponse()
  await expect(page.getByText('网络异常，请稍后重试')).toBeVisible()
  // Change the record, as if the server had saved the first request and only the response was lost.
  server.store.find('booking', 'courseId', 'course-1')!.clockInTime = '2024-05-01 09:00:00'
  await button(page, '签到').click()
  await expect(page.getByText('签到成功！')).toBeVisible()
  await expect(page.getByText('已完成签到')).toBeVisible()
  // The record still shows the time that was saved before the retry. So the second request counted
  // as a success and didn't replace that time.
  await app.open('pages/practical/recordinfo', { id: 'course-1' })
  await expect(page.getByText('2024-05-01 09:00:00')).toBeVisible()
})

test('after a trainee has clocked in, the page shows that even if it gets no response when it reloads', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/train/SignIn/SignIn', { kind: 'practical', id: 'course-1' })
  await expect(page.getByText('未签到')).toBeVisible()
  const release = server.hold('clockInOperTrain')
  await button(page, '签到').click()
  // Let the request arrive before the next failure is set up. From then on, loading the clock-in
  // data gets no response, so the page can rely only on the success of the request itself.
  await expect.poll(() => server.calls('clockInOperTrain')).toHaveLength(1)
  server.fail('operTrainClockInData', { silent: true })
  release()
  await expect(page.getByText('签到成功！')).toBeVisible()
  await expect(page.getByText('已完成签到')).toBeVisible()
  await expect(page.getByText('未签到')).toHaveCount(0)
})

test('a trainee can rate a finished training only once', async ({ page, app, server }) => {
  await app.open('pages/index', { data: 1 })
  const finished = card(page, '已达标')
  await finished.getByRole('button', { name: '评分' }).click()
  await button(page, '提交').click()
  await expect(page.getByText('请选择评分')).toBeVisible()
  // A tap on the middle of the fourth star gives 4 points. A tap on its left edge gives 3.5 points.
  const star = page.getByRole('radio', { name: '4 分' })
  await star.click()
  await expect(page.getByText('4 分', { exact: true })).toBeVisible()
  await hearsSameTick(page)
  await star.click({ position: { x: 4, y: 18 } })
  const comment = page.getByPlaceholder('请输入您的评价')
  await comment.fill('讲得清楚')
  // The phone closes the app before the user submits the rating.
  await expect.poll(async () => (await keptValues(page)).join()).toContain('讲得清楚')
  await page.reload()
  await expect(comment).toHaveValue('讲得清楚')
  await button(page, '提交').click()
  await expect(page.getByText('提交成功！')).toBeVisible()
  // No star is chosen after the reload, so the 3.5 points show that the rating was restored
  // together with the comment, and that the second tap had replaced the 4 points.
  expect(server.calls('setTrainScore')[0].body).toEqual({
    evaluation: '讲得清楚',
    score: 3.5,
    trainTypeId: expect.any(String),
  })
  await expect(finished).toBeVisible()
  await expect(finished.getByRole('button', { name: '评分' })).toHaveCount(0)
})

test('the user reads no "null", and no unit without a number, if the server leaves out a number', async ({
  page,
  app,
  server,
}) => {
  await page.route(/\/api\/ydxy\//, async (route) => {
    const response = await route.fetch()
    // For example, `"hours":"8"` and `"score":4.5` become null, but `"reserveNum":3` becomes 0.
    // The zero produces the text '已约0人', which the test waits for on the detail page.
    const body = (await response.text())
      .replace(/"(hours|peopleNum|surplusNum|trainNum|score)":("[^"]*"|[\d.]+)/g, '"$1":null')
      .replace(/"reserveNum":\d+/g, '"reserveNum":0')
    await route.fulfill({ response, body })
  })
  const course = server.store.rows('course').at(-1)!
  const organ = server.store.rows('trainClass')[0]!
  const pages = [
    ['pages/training/training', '', '电工基础知识'],
    ['pages/practical/practical', '', '作业现场隐患排查'],
    ['pages/main/maindetail/practicalinfo', course.id, '已约0人'],
    ['pages/main/maindetail/InstitutionsDetail', organ.trainOrganId, organ.trainTypeName],
  ] as const
  for (const [route, id, text] of pages) {
    await app.open(route, { id })
    // Wait for a known text first, because a page that is still empty would pass the next check.
    await expect(page.getByText(text, { exact: true }).first()).toBeVisible()
    // The pattern finds units whose number is gone, such as '共人'. It also contains '已约满', because
    // a missing number of free places must not make a course look full.
    await expect(page.locator('.page:not([inert])')).not.toContainText(/null|（学时|已约满|共人|★/)
  }
})
