/* Tests of the local web pages that show tasks and checks in a list and on a map. */
import type { Page } from '@playwright/test'
import type OlMap from 'ol/Map.js'
import type Point from 'ol/geom/Point.js'
import type VectorLayer from 'ol/layer/Vector.js'
import type { FrameWithBridge, Statement } from '../src/platform/types'
import { drag, expect, hears, slowDown, tapLate, test, way } from './fixture'

/**
 * The map pages keep their OpenLayers map in `window.map`. Callbacks that run inside the iframe
 * cast `window` to this type to read the view, the layers and pixel positions.
 */
type MapWindow = Window & { map: OlMap }
const TODO = 'pages/user/myTodo/myTodo'
/**
 * The lists with a map live in an iframe, while the title and the dialogs belong to the outer
 * page. So `title` searches the page itself, and `rows`, `button` and `select` search inside this
 * frame. A locator is resolved again at each use, so it still works after the iframe has loaded
 * another page.
 */
const frame = (page: Page) => page.frameLocator('.webview iframe')
const rows = (page: Page) => frame(page).getByRole('listitem')
const title = (page: Page) => page.locator('.webview h1')
/**
 * The name must match exactly, because a search for a part of the name “核查” would also find the
 * button “待核查”.
 */
const button = (page: Page, name: string) => frame(page).getByRole('button', { name, exact: true })
const select = (page: Page, name: string) => frame(page).getByRole('combobox', { name })

/**
 * Runs in the outer page, because `bridge` is a property of the iframe element. A page with such
 * an iframe must be open already: the `!` marks only satisfy the type checker, and a missing
 * element or bridge throws.
 */
const runLocalSql = (page: Page, statements: Statement[]) =>
  page.evaluate((all) => document.querySelector<FrameWithBridge>('.webview iframe')!.bridge!.db.batch(all), statements)
/**
 * Builds one statement with placeholders. For example, `{ GUID: '1', HCZT: '2' }` for `tbl_hc`
 * gives `INSERT INTO tbl_hc (GUID,HCZT) VALUES (?,?)` with the values `['1', '2']`. Columns and
 * values stay paired, because both come from the same object in the same order. The table and
 * column names go into the SQL unchanged.
 */
const insert = (table: string, row: Record<string, string>): Statement => ({
  sql: `INSERT INTO ${table} (${Object.keys(row).join()}) VALUES (${Object.keys(row)
    .map(() => '?')
    .join()})`,
  values: Object.values(row),
})

test('the to-do list loads its rows again when the user filters, searches, or returns from another page', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(TODO, { count: 3 })
  await expect(title(page)).toHaveText('我的待办（31）')
  // This is a function, so that each poll reads the current list of calls.
  const requests = () => server.calls('WorkProgressList')
  await expect(rows(page).first()).toBeVisible()
  // The browser limits the distance to the end of the list. Reaching the end must cause a second
  // request, which fetches further rows.
  await frame(page)
    .locator('.map-list')
    .evaluate((list) => list.scrollTo(0, 1e6))
  await expect.poll(() => requests().length).toBe(2)

  await select(page, '数据类型').selectOption('核查')
  await expect(title(page)).toHaveText('我的待办（9）')
  // The search narrows the filtered rows further: 31 rows without a filter, 9 with the filter, and
  // 1 with both.
  await frame(page).getByRole('searchbox').fill('石羊镇')
  await page.keyboard.press('Enter')
  await expect(rows(page)).toHaveCount(1)
  await expect(title(page)).toHaveText('我的待办（1）')

  // A late response to the previous filter must not replace the rows of the current filter.
  server.fail('WorkProgressList', { delay: 1500, times: 1 })
  // The first choice gets the delayed response, and the second choice gets a normal one. The
  // search text still applies, so the correct count is 1 and not 9.
  await select(page, '数据类型').selectOption('巡排查')
  await select(page, '数据类型').selectOption('核查')
  await expect(title(page)).toHaveText('我的待办（1）')
  // This wait is longer than the delay of 1500 ms, so the late response has arrived before the
  // title is checked again. The check above can pass before that.
  await page.waitForTimeout(2000)
  await expect(title(page)).toHaveText('我的待办（1）')

  await rows(page).getByText('地理位置：').click()
  await expect(rows(page).locator('.chosen')).toBeVisible()
  await expect(frame(page).locator('.css_animation')).toBeVisible()

  // The count is taken before the user leaves the list, so that the request after the return is
  // the only one added to it.
  const before = requests().length
  await button(page, '核查').click()
  await expect(page.locator('.page[data-route="pages/application/onCheck/checked/checked"]')).toBeVisible()
  await page.goBack()
  await expect.poll(() => requests().length).toBe(before + 1)

  // No `times` is given here, so the reload can't succeed by trying again. The message must appear
  // in addition to the old row, which stays in the list.
  server.fail('WorkProgressList', { silent: true })
  await page.locator('.webview').getByRole('button', { name: '刷新' }).click()
  await expect(frame(page).getByText('加载失败，点击重试')).toBeVisible()
  await expect(rows(page)).toHaveCount(1)
})

test('if the user opens the record of a row far down in a list and returns, this row is still selected', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(TODO)
  await expect(rows(page).first()).toBeVisible()
  const toEnd = () =>
    frame(page)
      .locator('.map-list')
      .evaluate((list) => list.scrollTo(0, 1e6))
  const sheet = frame(page).locator('.bottom-sheet')
  // `boundingBox` returns null for an invisible element, so this throws if the sheet isn't shown.
  const height = async () => (await sheet.boundingBox())!.height
  // The height before the drag is the reference. The drag must enlarge the sheet by more than 100
  // pixels, and the tap on a row must bring it back to exactly this height.
  const half = await height()
  await hears(page)
  const { y } = (await frame(page).locator('.bottom-sheet .grip').boundingBox())!
  await drag(page, way({ x: 180, y }, 0, -200))
  await expect.poll(height).toBeGreaterThan(half + 100)
  const requests = () => server.calls('WorkProgressList').length
  // Rows that arrive make the list longer, so the end moves away. Each attempt therefore scrolls
  // again, until at least three requests have been sent.
  await expect(async () => {
    await toEnd()
    expect(requests()).toBeGreaterThan(2)
  }).toPass()
  await rows(page).last().getByText('地理位置：').click()
  await expect.poll(height).toBe(half)
  await expect(frame(page).locator('.chosen b')).toBeInViewport()
  // The text of the row is kept, because the rows are loaded again after the return and only the
  // text shows that the same row is selected.
  const name = await frame(page).locator('.chosen b').innerText()

  const before = requests()
  await frame(page).locator('.chosen').getByRole('button', { name: '详情' }).click()
  await expect(page.locator('.webview')).toBeHidden()
  await page.goBack()
  // The selected row came with the third request or a later one. So at least three new requests
  // are needed before this row can be in the list again.
  await expect.poll(requests).toBeGreaterThan(before + 2)
  await expect(frame(page).locator('.chosen')).toContainText(name)
  await expect(frame(page).locator('.chosen')).toBeInViewport()
})

test('a tap on a map marker opens the list at the row of this marker, and the marker stays visible', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(TODO)
  await expect(rows(page).first()).toBeVisible()
  // Runs `f` in the iframe. Playwright passes the body element as the first parameter and
  // `argument` as the second. The function is sent to the browser as text, so it can't use
  // variables of the test: a coordinate must be passed as `argument`. The cast to `never` avoids a
  // conflict with Playwright's own parameter types.
  const inMap = <T, A>(f: (body: unknown, argument: A) => T, argument?: A) =>
    frame(page)
      .locator('body')
      .evaluate(f as never, argument) as Promise<T>
  const markers = () =>
    inMap(() => {
      // The markers are recognised by the z-index 28 of their layers. Several layers can have this
      // value, so their features are joined into one list.
      const layers = (window as unknown as MapWindow).map.getAllLayers().filter((layer) => layer.getZIndex() === 28)
      const all = layers.flatMap((layer) => (layer as VectorLayer).getSource()!.getFeatures())
      return all.map((marker) => (marker.getGeometry() as Point).getCoordinates())
    })
  const before = await markers()
  const marker = before.at(-1)!
  /** Returns how far a marker is below the top of the window, in pixels. */
  const depth = (at = marker) =>
    inMap((_, at) => {
      const { map } = window as unknown as MapWindow
      // OpenLayers converts coordinates with the state of the last drawn frame. Drawing now makes
      // the result match the current view.
      map.renderSync()
      // The pixel is relative to the map, so the top of the map is added to get the position in
      // the iframe's window.
      return map.getPixelFromCoordinate(at)[1]! + map.getViewport()!.getBoundingClientRect().top
    }, at)
  const topOf = (selector: string) =>
    frame(page)
      .locator(selector)
      .evaluate((element) => element.getBoundingClientRect().top)
  // The map opens with the first record in the middle of the part that the list leaves visible.
  const middle = ((await topOf('.zor-map')) + (await topOf('.bottom-sheet'))) / 2
  // The test doesn't know which marker belongs to the first record, so it measures all of them,
  // and the nearest must be less than one pixel from the middle. For example, if the map starts at
  // 50 and the sheet at 400, the middle is 225.
  const distances = await Promise.all(before.map(async (at) => Math.abs((await depth(at)) - middle)))
  expect(Math.min(...distances)).toBeLessThan(1)

  await inMap((_, at) => {
    const { map } = window as unknown as MapWindow
    // The zoom must be set first. `centerOn` calculates with the current zoom level, and a later
    // zoom around the centre would move the marker away from its place.
    map.getView().setZoom(11)
    // Puts the marker at x = 180 and y = 560 in the map. The tap below uses the same x and
    // calculates y with `depth`.
    map.getView().centerOn(at, map.getSize()!, [180, 560])
  }, marker)

  await hears(page)
  const { y: from } = (await frame(page).locator('.bottom-sheet .grip').boundingBox())!
  // The distance depends on the start, so that the finger ends at y = 770. From 400, for example,
  // it moves down by 370. This collapses the list, and the marker can be tapped.
  await drag(page, way({ x: 180, y: from }, 0, 770 - from))
  await button(page, '点击展开更多').waitFor()
  await hears(page)
  // `depth` counts from the top of the iframe, but the touchscreen counts from the top of the
  // page. The top of the iframe is the difference.
  const { y: above } = (await page.locator('.webview iframe').boundingBox())!
  await page.touchscreen.tap(180, above + (await depth()))
  await expect(frame(page).locator('.chosen b')).toBeInViewport()
  // The sheet stores its position as an inline style, and `parseInt` removes the unit: “400px”
  // becomes 400.
  const half = await frame(page)
    .locator('.bottom-sheet')
    .evaluate((sheet) => parseInt(sheet.style.top))
  // The map may still be moving after the tap, so the position is polled until the marker is more
  // than 10 pixels above the sheet.
  await expect.poll(depth).toBeLessThan(half - 10)

  await frame(page)
    .locator('.map-list')
    .evaluate((list) => list.scrollTo(0, 1e6))
  // Loading more rows adds markers. Only when they have been added can the next two checks show
  // that the selected marker is still between the top of the window and the sheet.
  await expect.poll(async () => (await markers()).length).toBeGreaterThan(before.length)
  expect(await depth()).toBeLessThan(half - 10)
  expect(await depth()).toBeGreaterThan(0)
})

test('a filter applies even if the user closes the filter panel with the back key', async ({ page, app }) => {
  await app.signIn('field')
  await app.open(TODO)
  await expect(title(page)).toHaveText('我的待办（31）')
  await button(page, '筛选').click()
  await frame(page).getByRole('group', { name: '数据类型' }).getByText('核查', { exact: true }).click()
  // The panel is closed without a tap on “确定”, and the choice must still count.
  await page.goBack()
  await expect(title(page)).toHaveText('我的待办（9）')
  await button(page, '筛选').click()
  // The reset must take effect without a further confirmation, so the title is checked directly
  // after it.
  await button(page, '重置').click()
  await expect(title(page)).toHaveText('我的待办（31）')
})

test('submitting a patrol in the to-do list also submits its declaration for approval', async ({
  page,
  app,
  server,
}) => {
  // This is the stored row itself. Changes made here reach the server, and the new status can be
  // read from the same object at the end.
  const task = server.store.rows('TASK_ASSIGNMENT')[0]!
  // The space and the ampersand test whether the app encodes the key. In an address without
  // encoding, the value would end before the ampersand.
  task.XCRECORDGUID = 'record & 1'
  // The empty `DECLAREGUID` means that no declaration belongs to the patrol yet, so the first
  // attempt must stop with a message.
  const record = { GUID: task.XCRECORDGUID, TASKGUID: task.GUID, ISYHDCHANGE: 2, DECLAREGUID: '' }
  server.store.rows('XC_RECORD').push(record)
  await app.signIn('field')
  await app.open(TODO)
  await select(page, '数据类型').selectOption('巡排查')
  await frame(page).getByRole('searchbox').fill(task.DISASTERNAME)
  await page.keyboard.press('Enter')
  const send = button(page, '巡排查提交')
  const answer = (name: string) => page.getByRole('alertdialog').getByRole('button', { name, exact: true }).click()
  await send.click()
  await expect(page.getByRole('alertdialog')).toContainText(task.DISASTERNAME)
  await answer('取消')
  await send.click()
  await answer('保存')
  await expect(page.getByText('申请表还没有填写，请在“应用”页的“巡排查”中编辑这条任务')).toBeVisible()
  // The record was added by reference, so this assignment also changes the row in the store.
  record.DECLAREGUID = server.store.rows('DECLARE')[0]!.GUID
  // The response reports success at the outer level but has the type 0 inside. The app must treat
  // this as a failure. The response is held back, so that the progress message can be seen before
  // `refuse` releases it.
  const refuse = server.hold('SubmitEntity', { json: { Success: true, Result: { type: 0 } } })
  await send.click()
  await answer('保存')
  await expect(page.getByText('提交中...')).toBeVisible()
  refuse()
  await expect(page.getByText('提交失败！')).toBeVisible()
  await send.click()
  await answer('保存')
  await expect(page.getByText('提交成功！')).toBeVisible()
  await expect(frame(page).getByText('~ 暂无相关数据 ~')).toBeVisible()
  expect(task.STATUS).toBe('已巡查')
  // Only the refused attempt and the successful one reached the server. The cancelled attempt and
  // the one without a declaration sent nothing.
  expect(server.calls('SubmitEntity')).toHaveLength(2)
  expect(server.store.rows('AUDITINFO').at(-1)).toMatchObject({ BUSINESSID: record.DECLAREGUID, STATUS: '3' })
})

// Each entry holds the title of a test, the value for the stored flag, and the expected message,
// which can be a text or a pattern.
for (const [where, hasDatabase, message] of [
  ['in a private window, which never has a phone database, a patrol can be submitted', false, '提交成功！'],
  ["if the phone database can't be opened, a patrol is not submitted", true, /本地数据读取失败，不能确认/],
] as const)
  test(where, async ({ page, app, server }) => {
    const task = server.store.rows('TASK_ASSIGNMENT')[0]!
    // With a declaration in place, the patrol can't be stopped because of a missing form. The
    // result then depends only on the phone database.
    const DECLAREGUID = server.store.rows('DECLARE')[0]!.GUID
    task.XCRECORDGUID = 'record'
    server.store.rows('XC_RECORD').push({ GUID: 'record', TASKGUID: task.GUID, ISYHDCHANGE: 2, DECLAREGUID })
    // The script must be added before the sign-in, because it only affects documents that are
    // loaded later. Opening the storage fails in both cases, and only the flag tells the app
    // whether a database existed before.
    await page.addInitScript((hasDatabase) => {
      if (hasDatabase) localStorage.setItem('app:hasDatabase', 'true')
      StorageManager.prototype.getDirectory = () => Promise.reject(new DOMException('', 'UnknownError'))
    }, hasDatabase)
    await app.signIn('field')
    await app.open(TODO)
    const confirm = page.getByRole('alertdialog').getByRole('button', { name: '确定', exact: true })
    // Playwright runs this handler when the warning is visible while it wants to perform an
    // action, so the warning can't block the taps below.
    await page.addLocatorHandler(page.getByText('请退出隐私浏览'), () => confirm.click())
    await select(page, '数据类型').selectOption('巡排查')
    await frame(page).getByRole('searchbox').fill(task.DISASTERNAME)
    await page.keyboard.press('Enter')
    // The warning about private windows can open late, and replace the question after the tap. Then tap again.
    await expect(async () => {
      // The short timeouts end an attempt whose question has disappeared, so that `toPass` can
      // start again with the first tap.
      await button(page, '巡排查提交').click({ timeout: 10_000 })
      const save = page.getByRole('alertdialog').getByRole('button', { name: '保存', exact: true })
      await save.click({ timeout: 10_000 })
    }).toPass()
    await expect(page.getByText(message)).toBeVisible()
  })

test('if the server sends no rows, the list is shown as empty and not as failed', async ({ page, app, server }) => {
  await app.signIn('field')
  // `Result` is null instead of an object with rows, although the request succeeded.
  server.fail('GetPageListJson', { json: { Success: true, Result: null } })
  await app.open('pages/application/onCheck/onCheck')
  await expect(frame(page).getByText('暂无相关数据')).toBeVisible()
})

test('offline, the user can search and filter the on-site checks and tasks that are stored on the phone', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  // The script also runs in documents such as about:blank, where access to `localStorage` can
  // throw. The check of the protocol skips them.
  await page.addInitScript(() => location.protocol === 'http:' && localStorage.setItem('app:isOnline', '2'))
  server.fail('GetLoginUserInfo', { silent: true })
  await app.open('pages/application/onCheck/onCheck')
  // The page must be open before the rows are inserted, because `runLocalSql` needs its iframe.
  // The empty list also shows that the rows found later come from these inserts.
  await expect(frame(page).getByText('~ 暂无相关数据 ~')).toBeVisible()
  const check = { UPDATETYPE: 'U', DISASTERTYPE: '滑坡', LONGITUDE: '103.6', LATITUDE: '31' }
  const task = { DISASTERTYPE: '滑坡', TASKTIME: '2024-03-05 10:00:00' }
  // The rows differ in exactly what the searches and filters below use: the name, the state and
  // the responsible user. The task U1 has a matching row with a location, and U2 has none, but
  // both must be listed.
  await runLocalSql(page, [
    insert('tbl_hc', {
      ...check,
      GUID: '1',
      HCZT: '待核查',
      DISASTERUNITNAME: '一号_滑坡',
      SBSJ: '2024-03-05 10:00:00',
      SJLY: '4',
    }),
    insert('tbl_hc', {
      ...check,
      GUID: '2',
      HCZT: '2',
      DISASTERUNITNAME: '二号滑坡',
      HCYJ: '同意',
      HCR: 'li',
      SBSJ: '2024-03-01',
      SJLY: '3',
    }),
    insert('tbl_hc', {
      ...check,
      GUID: '3',
      HCZT: '1',
      DISASTERUNITNAME: '三号滑坡',
      HCR: 'wang',
      HCRREALNAME: '王工',
      SBSJ: '2024-03-02',
    }),
    insert('tbl_task_assignment', { ...task, GUID: '1', UNIFIEDCODE: 'U1', DISASTERNAME: '甲坡', STATUS: '待巡查' }),
    insert('tbl_task_assignment', { ...task, GUID: '2', UNIFIEDCODE: 'U2', DISASTERNAME: '乙坡', STATUS: '已巡查' }),
    insert('tbl_hazardbasicinfo_history', {
      UNIFIEDCODE: 'U1',
      LOCATION: '龙池镇',
      LONGITUDE: '103.5',
      LATITUDE: '31',
      PROJECTNAME: 'null',
    }),
  ])
  const search = async (text: string) => {
    await frame(page).getByRole('searchbox').fill(text)
    await page.keyboard.press('Enter')
  }
  await search('')
  await expect(rows(page)).toHaveCount(3)
  // Another user of this phone is responsible for this check. The app shows a message, because the server would refuse
  // the result.
  await search(' 三号 ')
  // The search text has a space on each side. One match shows that the app removes them.
  await expect(rows(page)).toHaveCount(1)
  await button(page, '核查').click()
  await expect(page.getByText('这项核查由王工负责')).toBeVisible()
  // The page with the details of this check must not have a tab for entering the result either.
  await button(page, '详情').click()
  const details = page.locator('[data-route$="examine/examine"]')
  // Wait for a tab that must exist. Otherwise the next check could pass simply because the tabs
  // aren't drawn yet.
  await expect(details.getByRole('tab', { name: '调查表' })).toBeVisible()
  await expect(details.getByRole('tab', { name: '核查', exact: true })).toHaveCount(0)
  await page.goBack()
  await search('li')
  await expect(rows(page)).toHaveCount(1)
  await expect(rows(page)).toContainText('二号滑坡')
  await button(page, '核查').click()
  await expect(page.getByText('当前数据您已核查！')).toBeVisible()
  await search('_')
  // In an SQL `LIKE` pattern, an underscore matches any character, so all three checks would be
  // found. `toContainText` fails if the locator matches several rows, so this also proves that
  // only one was found.
  await expect(rows(page)).toContainText('一号_滑坡')
  await button(page, '待核查').click()
  await expect(page.getByText('暂无审批流程！')).toBeVisible()

  // The last search text would otherwise be combined with the filter, and no row matches both.
  await search('')
  await button(page, '筛选').click()
  await frame(page).getByRole('group', { name: '核查状态' }).getByText('已核查').click()
  await button(page, '确定').click()
  await expect(rows(page)).toHaveCount(1)
  await expect(rows(page)).toContainText('二号滑坡')
  await expect(title(page)).toHaveText('核查')

  await app.open('pages/application/Screen/Screen')
  await expect(rows(page)).toHaveCount(2)
  await select(page, '巡查状态').selectOption('待巡查')
  await expect(rows(page)).toHaveCount(1)
  // The task itself has no location. The text comes from `tbl_hazardbasicinfo_history`, through
  // the same `UNIFIEDCODE`.
  await expect(rows(page)).toContainText('龙池镇')
  expect(server.calls('/api/TBL_')).toEqual([])
})

test('if the regions in the filter of a list fail to load, the user can load them again', async ({
  page,
  app,
  server,
}) => {
  const retry = button(page, '加载失败，点击重试')
  const choices = (title: string) => frame(page).getByRole('group', { name: title }).getByRole('button')
  await app.signIn('field')
  server.fail('GetAllByParentCodesExtWithAuth', { silent: true, times: 1 })
  await app.open('pages/application/onCheck/onCheck')
  await button(page, '筛选').click()
  await frame(page).getByRole('button', { name: '行政区划' }).click()
  await retry.click()
  await button(page, '展开').click()
  // The first failure was used up by the provinces, so the request for the cities needs its own.
  server.fail('GetAllByParentCodesExtWithAuth', { silent: true, times: 1 })
  await choices('请选择省').filter({ hasText: '四川省' }).click()
  await retry.click()
  await expect(choices('请选择地/市').filter({ hasText: '自贡市' })).toBeVisible()
  await expect(retry).toBeHidden()
})

// The filter is inside the iframe on the map page, but in the outer page for the plain list.
// `within` returns the right place to search.
for (const [where, list, within] of [
  ['a map', 'pages/application/onCheck/onCheck', frame],
  ['a list', 'pages/user/processed/processed', (page: Page) => page.locator('.page:not([inert])')],
] as const)
  test(`if a double tap opens the list of regions in the filter of ${where}, its second tap does not select a region`, async ({
    page,
    app,
  }) => {
    await app.signIn('field')
    await app.open(list)
    // Returns a locator and doesn't tap by itself.
    const press = (name: string) => within(page).getByRole('button', { name }).first()
    await press('筛选').click()
    if (where === 'a map') await press('行政区划').click()
    const unfold = press('展开')
    await unfold.waitFor()
    await slowDown(page)
    // The place is measured once, before the taps. After the first tap, the button has another
    // name and something else may be under the finger.
    const { x, y, width, height } = (await unfold.boundingBox())!
    for (let taps = 0; taps < 2; taps++) await page.touchscreen.tap(x + width / 2, y + height / 2)
    await hears(page)
    await expect(press('收缩')).toBeVisible()
    // The pattern finds buttons whose names end like those of regions, such as “四川省” or “自贡市”.
    await expect(within(page).getByRole('button', { name: /[省市区]$/, pressed: true })).toHaveCount(0)
  })

test('if list rows or the position of the phone arrive late, the map stays at the row that the user selected', async ({
  page,
  app,
  server,
  context,
}) => {
  await app.signIn('field')
  await app.open(TODO)
  await expect(rows(page).first()).toBeVisible()
  // The selector waits until OpenLayers has built its map. Three decimals are enough for the
  // comparison and hide tiny rounding differences.
  const centre = () =>
    frame(page)
      .locator('body:has(.ol-viewport)')
      .evaluate(() =>
        (window as unknown as MapWindow).map
          .getView()
          .getCenter()!
          .map((one) => one.toFixed(3)),
      )
  const release = server.hold('WorkProgressList')
  await select(page, '灾害点类型').selectOption('滑坡')
  await expect(frame(page).getByText('加载中...')).toBeInViewport()
  // A row of the selected type is also expected among the filtered rows, so it can stay selected
  // when they arrive.
  const row = rows(page).filter({ hasText: '滑坡' }).last()
  const name = await row.locator('b').innerText()
  await row.locator('b').click()
  // The map needs time to reach the row. A position read earlier would differ from the later one
  // even without a fault.
  await page.waitForTimeout(1200)
  const position = await centre()
  release()
  // The changed title shows that the late rows have been used. Only then does the comparison of
  // the positions mean anything.
  await expect(title(page)).not.toHaveText('我的待办（31）')
  await expect(frame(page).locator('.chosen b')).toHaveText(name)
  await expect(frame(page).locator('.css_animation')).toBeVisible()
  expect(await centre()).toEqual(position)

  // The phone doesn't know its position until the test calls `setGeolocation`.
  await context.grantPermissions(['geolocation'])
  // The user asks for the position first and selects a row afterwards, so the later choice must
  // win when the position arrives.
  await button(page, '定位').click()
  await rows(page).first().locator('b').click()
  await page.waitForTimeout(1200)
  const secondPosition = await centre()
  await context.setGeolocation({ longitude: 104.5, latitude: 30 })
  await page.waitForTimeout(1500)
  expect(await centre()).toEqual(secondPosition)
})

test('if the user moves the map while the list is loading, the loaded rows do not move the map again', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const release = server.hold('WorkProgressList')
  await app.open(TODO)
  await expect(frame(page).getByText('加载中...')).toBeAttached()
  await hears(page)
  const centre = () =>
    frame(page)
      .locator('body:has(.ol-viewport)')
      .evaluate(() => {
        const view = (window as unknown as MapWindow).map.getView()
        // An animation gives undefined, so that a poll can wait until the map stands still.
        return view.getAnimating() ? undefined : String(view.getCenter())
      })
  const before = await centre()
  await drag(page, way({ x: 180, y: 250 }, -120, 60), 300)
  await expect.poll(centre).toBeDefined()
  const position = await centre()
  expect(position).not.toBe(before)
  release()
  await expect(rows(page).first()).toBeVisible()
  expect(await centre()).toBe(position)
  // After a new filter, the map moves to the rows that match the filter.
  await select(page, '数据类型').selectOption('核查')
  // Undefined also differs from the old position, so this passes as soon as the map starts to
  // move.
  await expect.poll(centre).not.toBe(position)
})

test('a tap on a row does not enlarge the markers on their way from far above', async ({ page, app }) => {
  await app.signIn('field')
  await app.open(TODO)
  await expect(rows(page).first()).toBeVisible()
  await hears(page)
  const inMap = <T>(read: () => T) => frame(page).locator('body:has(.ol-viewport)').evaluate(read)
  // Records the zoom level of each drawn frame. The set is stored in the window, because a later
  // call of `evaluate` can't see local variables of this one.
  await inMap(() => {
    const { map } = window as unknown as MapWindow
    const zooms = new Set<number>()
    map.on('postrender', () => void zooms.add(map.getView().getZoom()!))
    Object.assign(window, { zooms })
  })
  await rows(page).first().getByText('地理位置：').click()
  const zooms = () => inMap(() => [...(window as unknown as { zooms: Set<number> }).zooms])
  await expect.poll(zooms).toContain(8)
  // A flight would draw many levels between these two.
  expect((await zooms()).filter((zoom) => zoom > 4 && zoom < 8)).toEqual([])
})

test('a double tap that opens the collapsed list does not press a button in the list', async ({ page, app }) => {
  // Use a screen height at which a button of the first row appears under the finger.
  await page.setViewportSize({ width: 360, height: 680 })
  await app.signIn('field')
  await app.open('pages/application/onCheck/onCheck')
  await rows(page).first().waitFor()
  await hears(page)
  const { y: from } = (await frame(page).locator('.bottom-sheet .grip').boundingBox())!
  await drag(page, way({ x: 180, y: from }, 0, 670 - from))
  const handle = button(page, '点击展开更多')
  await handle.waitFor()
  await slowDown(page)
  // The button moves when the list opens, so its place is measured before the first tap. Both taps
  // use this place. With x = 270, they land to the right of the middle.
  const { y, height } = (await handle.boundingBox())!
  const place = { x: 270, y: y + height / 2 }
  const firstTap = Date.now()
  await page.touchscreen.tap(place.x, place.y)
  // Wait until the list has moved up under the finger.
  await page.waitForTimeout(300)
  // On a busy machine the second tap arrives later, but it still counts as a tap after 0.3 s.
  await tapLate(page, place, firstTap + 300)
  await hears(page)
  // A button in the row would have opened another page and changed the address.
  await expect(page).toHaveURL(/onCheck$/)
})

test('if the scripts of a map page fail to load, the page shows a message and the user can retry', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  const top = page.locator('.page:not([inert])')
  const retry = top.getByRole('button', { name: '加载失败，点击重试' })
  // Blocks only scripts that an iframe requests. The outer app keeps working, so it can show the
  // message and the button.
  const cut = () =>
    page.route('**/*.js', (route) => (route.request().frame() === page.mainFrame() ? route.continue() : route.abort()))
  await cut()
  await app.open('pages/application/onCheck/onCheck')
  await expect(retry).toBeVisible()
  // The block must be removed before the retry, or the second attempt would fail too.
  await page.unroute('**/*.js')
  await retry.click()
  await expect(rows(page).first()).toBeVisible()

  // If the download page fails to load, it closes automatically, and the map below is visible again.
  await cut()
  await button(page, '图层切换').click()
  await button(page, '下载').click()
  await expect(page.getByText('页面加载失败，请检查网络后重试')).toBeVisible()
  // The title of the map page is back, so the failed page has closed without an action of the
  // user.
  await expect(title(page)).toContainText('核查')

  await app.open('pages/application/dataCollection/selectXM')
  await top.getByText('都江堰市10万调查项目').click()
  await top.getByRole('listitem').first().getByRole('button', { name: '范围' }).click()
  await expect(retry).toBeVisible()
  await page.unroute('**/*.js')
  await retry.click()
  // The button is enabled only after the retry, so the scripts of the drawing page have run.
  await expect(button(page, '保存')).toBeEnabled()
})

test('if the phone closes the app and restores it, the same form is open, and the list is still below the form', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(TODO)
  await select(page, '数据类型').selectOption('核查')
  await button(page, '核查').first().click()
  const opinion = page.getByRole('textbox', { name: '核查意见' })
  await opinion.fill('属实')
  // Reloading the page stands for the restart of the app: variables are lost, and only stored data
  // remains.
  await page.reload()
  // The list exists below the form but isn't visible, so the test can only require that it is
  // attached.
  await expect(rows(page).first()).toBeAttached()
  await expect(page.locator('.webview')).toBeHidden()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await expect(opinion).toHaveValue('属实')
  await page.goBack()
  await page.getByRole('button', { name: '离开', exact: true }).click()
  await expect(rows(page).first()).toBeVisible()
})
