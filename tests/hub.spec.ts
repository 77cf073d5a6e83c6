/* Tests of the hazard hub, which is the tab "应用" with the entries of the hazard side. */
import type { Page, Route } from '@playwright/test'
import { applicList, hubRows } from '../src/hazard/hub/tiles'
import { expect, test } from './fixture'
import { localRows } from './forms'

const tabs = (page: Page) => page.locator('.menu-bar button')
/**
 * Finds the page that is not inert. Without this, a button with the same text on another page in
 * the document could match too.
 */
const top = (page: Page) => page.locator('.page:not([inert])')

test('from the home page, field staff can open every entry of the hub page with two taps', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/index')
  await expect(tabs(page)).toHaveText(['首页', '培训', '考试', '应用', '我的'])
  await tabs(page).filter({ hasText: '应用' }).click()
  for (const { title, url } of applicList) {
    // A name given as a string also matches as part of a longer name, so `exact` is needed to keep
    // one title from matching another entry that contains it.
    await page.getByRole('navigation', { name: '应用' }).getByRole('button', { name: title, exact: true }).click()
    await expect(page.locator(`.page[data-route="${url}"]`)).toBeVisible()
    // Each entry is opened from the hub page, so the loop has to return there before the next
    // title can be found.
    await page.goBack()
  }
  for (const { title, route } of hubRows) {
    await top(page).locator('.rows').getByRole('button', { name: title, exact: true }).click()
    await expect(page.locator(`.page[data-route="${route}"]`)).toBeVisible()
    await page.goBack()
  }
  await top(page)
    .getByRole('button', { name: /成都市.*地质灾害|诱发地质灾害/ })
    .click()
  await expect(page.getByText('成都市自然资源局')).toBeVisible()
  await page.goBack()
  await top(page)
    .getByRole('button', { name: /裂缝计/ })
    .click()
  await expect(page.getByText('橙色预警', { exact: true })).toBeVisible()
})

test('the tab "应用" is hidden from trainees, and field staff can retry if its menu fails to load', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('trainee')
  await app.open('pages/index')
  // Wait for the second request, which the app sends. The test has sent the first request to sign the user in.
  await expect.poll(() => server.calls('MD5Helper').length).toBeGreaterThan(1)
  await expect(tabs(page)).toHaveText(['首页', '培训', '考试', '我的'])

  await app.signIn('field')
  // Only one request fails. The request that follows the tap on the last tab therefore succeeds,
  // and the tab "应用" is there afterwards.
  server.fail('GetBusinessMenu', { status: 500, times: 1 })
  await app.open('pages/index')
  await expect.poll(() => server.calls('GetBusinessMenu').length).toBe(1)
  await tabs(page).last().click()
  await expect(tabs(page)).toHaveText(['首页', '培训', '考试', '应用', '我的'])
  // Two failures use up the load of the page and the first tap on the retry button. The second tap
  // gets the menu.
  server.fail('GetBusinessMenu', { status: 500, times: 2 })
  await app.open('pages/application/application')
  await page.getByRole('button', { name: /应用菜单没有加载出来/ }).click()
  await page.getByRole('button', { name: /应用菜单没有加载出来/ }).click()
  await expect(page.getByRole('button', { name: '灾情上报' })).toBeVisible()
  await page.screenshot({ path: 'test-results/hub.png' })
})

test('if the servers are down, field staff can continue offline with the data on their phone', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  // The menu can't be loaded, and on a new phone there is no stored copy of it.
  server.fail('GetBusinessMenu', { status: 500 })
  // Even with no menu from the server or from storage, field staff must get all five tabs, or they
  // could not reach the offline work.
  await app.open('pages/index')
  await expect(tabs(page)).toHaveCount(5)
  // The back-ends are down. Only the web server in front of them still responds, with an error page.
  server.fail('/api/', { status: 502, text: '<h1>502 Bad Gateway</h1>' })
  await tabs(page).filter({ hasText: '应用' }).click()
  await page.getByRole('button', { name: '离线继续', exact: true }).click()
  // Offline, the hub page offers exactly these three entries. An array in `toHaveText` checks the
  // number and the order as well as the texts.
  await expect(page.getByRole('navigation', { name: '应用' }).getByRole('button')).toHaveText([
    '地灾数据采集',
    '巡排查',
    '核查',
  ])
})

test('the app loads the menu for field staff without waiting for the option lists of the forms', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open('pages/login/login')
  await expect(tabs(page)).toHaveCount(5)
  // Signing in has already stored the option lists. Without the copy, the app has to request them
  // again, and the delay below then holds up that request.
  await page.evaluate(() => localStorage.removeItem('app:dataItem'))
  // Signing in has also requested the menu, so the test compares with this count instead of with
  // zero.
  const before = server.calls('GetBusinessMenu').length
  server.fail('GetBusinessDataItemDic', { delay: 4000 })
  await app.open('pages/index')
  await expect.poll(() => server.calls('GetBusinessMenu').length).toBe(before + 1)
  // The option lists are still missing at the moment when the menu has been requested, which shows
  // that the menu did not wait for them.
  expect(await page.evaluate(() => localStorage.getItem('app:dataItem'))).toBeNull()
})

test('field staff see a notice about pending uploads until everything is uploaded', async ({ page, app }) => {
  const notice = page.getByText('手机上还有 1 项数据等待上传')
  const uploadButton = page.getByRole('button', { name: '去上传' })
  await app.signIn('field')
  await app.open('pages/index')
  const columns = 'GUID, UNIFIEDCODE, ISUPLOAD, DATASTATUS'
  // Both tables get a row with the same identifiers. The notice and the number on "离线数据" still say
  // 1, so the pair must count as one item.
  for (const table of ['tbl_landslip_history', 'tbl_hazardbasicinfo_history'])
    await localRows(page, `insert into ${table} (${columns}) values ('u1', '510181019001', '1', '1')`)
  // The user starts the app again. The app opens the sign-in page first, and then the home page.
  await app.open('pages/login/login')
  await expect(notice).toBeVisible()
  await tabs(page).filter({ hasText: '应用' }).click()
  await expect(top(page).getByRole('button', { name: '离线数据' })).toHaveText('离线数据1')

  // Two other users sign in on this phone. Only the second of them may see hazard data, so only the second user gets
  // the notice.
  await app.signIn('trainee')
  await app.open('pages/index')
  await expect(tabs(page)).toHaveCount(4)
  // `toHaveCount(0)` passes as soon as nothing is there, so the test first gives a late notice
  // time to appear.
  await page.waitForTimeout(2500)
  await expect(uploadButton).toHaveCount(0)
  await app.signIn('county')
  await app.open('pages/index')
  // The county user did not enter this data, but the notice is about what the phone holds and
  // appears for this user too.
  await expect(notice).toBeVisible()

  await app.signIn('field')
  await app.open('pages/index')
  await uploadButton.click()
  // The button "全部上传" (upload all) is for all pending uploads on the phone, not only for those in this list.
  const all = top(page).getByRole('button', { name: '全部上传' })
  await all.click()
  await expect(page.getByText('全部上传完成。')).toBeVisible()
  await top(page).getByRole('button', { name: '关闭' }).click()
  await expect(all).toHaveCount(0)
  await page.goBack()
  await expect(tabs(page)).toHaveCount(5)
  await expect(uploadButton).toHaveCount(0)
})

test('if the network fails, the user can open the list of tasks that are stored on the phone', async ({
  page,
  app,
  server,
}) => {
  const SCREEN = page.locator('.page[data-route="pages/application/Screen/Screen"]')
  const tile = top(page).getByRole('button', { name: '巡排查' })
  const question = page.getByRole('alertdialog')
  const tasks = page.frameLocator('.webview iframe')
  await app.signIn('field')
  await app.open('pages/index')
  // This task exists only in the database on the phone. Seeing "甲坡" later proves that the list was
  // read from there and not from the server.
  await localRows(page, "insert into tbl_task_assignment (GUID, DISASTERNAME, STATUS) values ('t1', '甲坡', '待巡查')")
  await tabs(page).filter({ hasText: '应用' }).click()
  await tile.click()
  await top(page).locator('.project').first().click()
  await expect(tasks.getByText('玉堂街道老鹰岩滑坡')).toBeVisible()

  // The phone goes offline while the tasks of a project are open. The back key must lead to the hub page, not to the
  // same tasks again.
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await page.reload()
  await expect(SCREEN).toBeVisible()
  await page.goBack()
  await expect(tile).toBeVisible()
  // The task page must be gone and not merely covered, because otherwise the back key could lead
  // to it again.
  await expect(SCREEN).toHaveCount(0)

  await top(page).getByRole('button', { name: '恢复在线' }).click()
  await expect(top(page).getByRole('button', { name: '值班表' })).toBeVisible()
  // Wait until the requests of the hub page have succeeded. If one of them failed, the app would ask whether to
  // continue offline before the tap.
  await expect(top(page).getByRole('button', { name: '我的待办' })).toHaveText(/\d$/)
  await expect(top(page).getByRole('heading', { name: '最新预警' })).toBeVisible()
  server.fail('/api/', { status: 502 })
  await tile.click()
  // After the user postpones the decision, returning to the hub page must not bring the same
  // question up again, although the requests still fail. The wait below gives it time to show up.
  await question.getByRole('button', { name: '稍后再说' }).click()
  await page.goBack()
  await page.waitForTimeout(1500)
  await expect(question).toHaveCount(0)

  // An empty rule for the same path ends the failures, so the duty list can load its eight rows
  // from the server.
  server.fail('/api/', {})
  await app.open('pages/index', { data: 5 })
  await top(page).getByRole('button', { name: '值班表' }).click()
  await expect(page.getByRole('heading', { name: '值班表（8）' })).toBeVisible()
  server.fail('/api/', { status: 502 })
  await page.goBack()
  // Choosing offline here, after an earlier refusal, must switch the app over, so the tile now
  // opens the stored tasks.
  await question.getByRole('button', { name: '离线继续' }).click()
  await tile.click()
  await expect(tasks.getByText('甲坡')).toBeVisible()
  await page.goBack()
  await expect(tile).toBeVisible()
})

test('a late response does not replace newer warnings, but is shown if the newer request gets no response', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open('pages/index', { data: 5 })
  const warnings = page.getByRole('region', { name: '最新预警' })
  await expect(warnings.getByRole('button')).toHaveCount(3)
  const call = /QXYB_RESULT\/GetResult/
  // Returning to the hub page makes it request the warnings again. Waiting for the heading ensures
  // that the other page has really opened before the test goes back.
  const leaveAndReturn = async () => {
    await top(page).getByRole('button', { name: '值班表' }).click()
    await expect(page.getByRole('heading', { name: '值班表（8）' })).toBeVisible()
    await page.goBack()
  }
  /** Lets the hub request the warnings, and returns a function that delivers the response. */
  const requestWarnings = async () => {
    // The promise on the next line runs its callback at once and replaces this empty function, so
    // `release` is usable before any request arrives.
    let release = () => {}
    const isReleased = new Promise<void>((done) => (release = done))
    const isRead = new Promise<void>((done) => {
      const answerLate = async (route: Route) => {
        // The response is fetched immediately but handed over only after `release`, so it keeps
        // the warnings as they were at the time of the request.
        const response = await route.fetch()
        done()
        await isReleased
        await route.fulfill({ response })
      }
      // Only one request is held back. Later ones go straight to the server and can overtake it.
      void page.route(call, answerLate, { times: 1 })
    })
    await leaveAndReturn()
    // The caller may change the stored warnings only after this point. Otherwise the held response
    // could already contain the new warning and would not be an old one.
    await isRead
    return async () => {
      // Listening starts before the release, because a response that arrives earlier would be
      // missed.
      const response = page.waitForResponse(call)
      release()
      await response
      // The page needs time to process the response. The check after an old delivery would
      // otherwise pass on the text that is still showing.
      await page.waitForTimeout(500)
    }
  }
  const all = server.store.rows('WARNINGRESULT')
  // The copy goes to the front of the list and gets its own GUID, so it counts as a separate and
  // newest warning.
  const addWarning = (text: string) => all.unshift({ ...all[0], GUID: text, FORECASTERWORD: text })

  const deliverOld = await requestWarnings()
  addWarning('红色预警：立即转移')
  await leaveAndReturn()
  await expect(warnings).toContainText('红色预警')
  await deliverOld()
  await expect(warnings).toContainText('红色预警')

  addWarning('预警解除')
  const deliver = await requestWarnings()
  server.fail('QXYB_RESULT/GetResult', { status: 502 })
  await leaveAndReturn()
  // Opening the hub page and the three returns so far account for four calls. A fifth shows that
  // the failing request has reached the server before the held response is delivered.
  await expect.poll(() => server.calls('QXYB_RESULT/GetResult').length).toBeGreaterThan(4)
  await deliver()
  await expect(warnings).toContainText('预警解除')
})

test.describe('in another time zone', () => {
  test.use({ timezoneId: 'Europe/Berlin' })
  test('the latest warnings show the same time as their pages', async ({ page, app, server }) => {
    // The time has no zone and must be shown as written. Read as China time and converted to
    // Berlin summer time, 06:40 would turn into 00:40.
    server.store.rows('WARNINGRESULT')[0]!.ALARMTIME = '2026-06-30 06:40:00'
    await app.signIn('field')
    await app.open('pages/index', { data: 5 })
    const warning = page.getByRole('region', { name: '最新预警' }).getByRole('button').first()
    await expect(warning).toContainText('6/30 06:40')
    await warning.click()
    await expect(top(page).getByText('2026-06-30 06:40')).toBeVisible()
  })
})

for (const from of ['another page', 'another app'])
  test(`when the user returns from ${from}, the hub page shows new warnings and the new number of open items`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    await app.open('pages/index', { data: 5 })
    const warnings = page.getByRole('region', { name: '最新预警' })
    const openItems = top(page).getByRole('button', { name: '我的待办' })
    await expect(warnings.getByRole('button')).toHaveCount(3)
    // The number arrives with a response, and `innerText` does not wait for it, so this check has
    // to come first.
    await expect(openItems).toHaveText(/\d$/)
    // `match` returns an array with one element, which `Number` converts through its text:
    // `["12"]` becomes 12.
    const count = Number((await openItems.innerText()).match(/\d+$/))
    if (from === 'another page') {
      await top(page).getByRole('button', { name: '值班表' }).click()
      await expect(page.getByRole('heading', { name: '值班表（8）' })).toBeVisible()
    }
    const all = server.store.rows('WARNINGRESULT')
    all.unshift({ ...all[0], GUID: 'new warning', FORECASTERWORD: '红色预警：立即转移' })
    const tasks = server.store.rows('TASK_ASSIGNMENT')
    // Copies a task that still waits for inspection, so the number of open items must rise by
    // exactly one.
    tasks.push({ ...tasks.find(({ STATUS }) => STATUS === '待巡查'), GUID: 'new task' })
    if (from === 'another page') await page.goBack()
    else {
      // A phone that wakes has no network for a moment. The app must not ask whether to work offline.
      await page.route('**/api/**', (route) => route.abort())
      await page.evaluate(() => {
        // Hides the document and shows it again, as when the user switches apps. `configurable` is
        // needed because the second round defines the same property once more.
        for (const value of [true, false]) {
          Object.defineProperty(document, 'hidden', { value, configurable: true })
          document.dispatchEvent(new Event('visibilitychange'))
        }
      })
      await page.waitForTimeout(1500)
      await expect(page.getByRole('alertdialog')).toHaveCount(0)
      // The failed requests must not clear the list: the three warnings loaded earlier stay
      // visible.
      await expect(warnings.getByRole('button')).toHaveCount(3)
      // The network is back, but the test triggers nothing further. The app has to fetch the new
      // data by itself.
      await page.unroute('**/api/**')
    }
    await expect(warnings).toContainText('红色预警')
    // `\D` makes the whole number count: with 7 items before, "8" matches at the end, but "18"
    // does not.
    await expect(openItems).toHaveText(new RegExp(`\\D${count + 1}$`))
  })
