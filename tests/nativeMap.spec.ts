/* Tests of the map page `src/pages/mapview/`, which is a page of the app and not a local web page. */
import type { Page } from '@playwright/test'
import { DAY_MS, dayFromNow } from '../backend/clock'
import { demoUsers } from '../backend/seed/accounts'
import type { Row } from '../src/platform/types'
import { expect, hears, slowDown, test } from './fixture'
import { formOn, keptValues, leaveDuringSave } from './forms'

const png = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
const MAP = 'pages/mapview/mapview'
const top = (page: Page) => page.locator('.page:not([inert])')
const cards = (page: Page) => top(page).getByRole('listitem')
const layer = (page: Page, name: string) => top(page).getByRole('radio', { name }).click()
const openList = (page: Page) => top(page).getByRole('button', { name: '请输入您的查询内容' }).click()
const toEnd = (page: Page) =>
  top(page)
    .getByRole('list')
    .evaluate((list) => list.scrollTo(0, list.scrollHeight))
/** Waits until the map has stopped moving. A tap on a moving map would only stop the map. */
const waitForMap = (page: Page) =>
  expect(async () => {
    const before = await page.screenshot()
    await page.waitForTimeout(300)
    expect(before.equals(await page.screenshot())).toBe(true)
  }).toPass()
const tap = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).first().click()
/** Sets the title of the window to the address that the app would open in a map app. */
const showNavigationInTitle = (page: Page) =>
  page.evaluate(() => {
    HTMLAnchorElement.prototype.click = function () {
      document.title = this.href
    }
  })

test.beforeEach(async ({ app, context }) => {
  await context.grantPermissions(['geolocation'])
  await context.setGeolocation({ longitude: 103.63, latitude: 31.05 })
  await app.signIn('field')
})

test('a tap on a map marker shows its record, and a tap on a list row moves the map to the marker of this row', async ({
  page,
  app,
  server,
}) => {
  const listed = page.waitForResponse(/HAZARDBASICINFOApi\/PostPageListJson/)
  await app.open(MAP)
  const [first, second] = server.store.rows('HAZARDBASICINFO')
  // The map opens with the first record in the middle.
  const map = page.locator('.native-map canvas').first()
  await expect(map).toBeVisible()
  await listed
  await waitForMap(page)
  const card = page.locator('.over-map').getByText(first!.DISASTERNAME)
  await expect(async () => {
    await page.touchscreen.tap(180, 390)
    await expect(card).toBeVisible({ timeout: 1000 })
  }).toPass()

  await openList(page)
  await cards(page)
    .filter({ hasText: second!.DISASTERNAME })
    .click({ position: { x: 150, y: 30 } })
  // The marker of this record is now in the middle of the visible part of the map, between the header of 45 pixels and
  // the list, which begins at 60 % of the height. A tap on the marker scrolls the list to the row of the record.
  await toEnd(page)
  await waitForMap(page)
  await expect(async () => {
    await page.touchscreen.tap(180, (45 + 0.6 * 780) / 2)
    await expect(cards(page).filter({ hasText: second!.DISASTERNAME })).toBeInViewport({ timeout: 1000 })
  }).toPass()
})

test('a double tap that unfolds the layer buttons does not press any of these buttons', async ({ page, app }) => {
  await app.open(MAP)
  await slowDown(page)
  await top(page).getByRole('button', { name: '收起图层' }).tap()
  await hears(page)
  const unfold = top(page).getByRole('button', { name: '展开图层' })
  const { x, y, width, height } = (await unfold.boundingBox())!
  for (let taps = 0; taps < 2; taps++) await page.touchscreen.tap(x + width / 2, y + height / 2)
  await expect(unfold).toBeHidden()
  await hears(page)
  await expect(top(page).getByRole('radio', { checked: true }).first()).toHaveText('隐患点')
})

test('a double tap on the back button closes the list, but not the map below the list', async ({ page, app }) => {
  await app.open('pages/index')
  await page.locator('.menu-bar').getByRole('button', { name: '应用' }).click()
  await tap(page, '监测地图')
  await openList(page)
  await slowDown(page)
  const { x, y, width, height } = (await top(page).getByRole('button', { name: '返回' }).boundingBox())!
  for (let taps = 0; taps < 2; taps++) await page.touchscreen.tap(x + width / 2, y + height / 2)
  await hears(page)
  await expect(page).toHaveURL(/mapview$/)
  await expect(top(page).getByRole('button', { name: '收起图层' })).toBeVisible()
})

test('the list on the map loads more rows when the user scrolls, and the user can retry a failed request', async ({
  page,
  app,
  server,
}) => {
  await app.open(MAP)
  await openList(page)
  await expect(cards(page)).toHaveCount(30)
  server.fail('HAZARDBASICINFOApi/PostPageListJson', { status: 500, json: { Success: false }, times: 1 })
  await toEnd(page)
  await top(page).getByRole('button', { name: '查询失败，点击重试' }).click()
  await expect(cards(page)).toHaveCount(60)
  const requests = server.calls('HAZARDBASICINFOApi/PostPageListJson').map((call) => call.body.pagination.page)
  expect(requests.slice(-3)).toEqual([1, 2, 2])

  await top(page).getByText('灾情', { exact: true }).click()
  await expect(top(page).getByText('特大型', { exact: true })).toBeInViewport({ ratio: 0.99 })
  await top(page).getByText('特大型', { exact: true }).click()
  const filter = () => JSON.parse(server.calls('HAZARDBASICINFOApi/PostPageListJson').at(-1)!.body.queryJson)
  await expect.poll(filter).toMatchObject({ DISASTERLEVEL: 'A', DANGERLEVEL: '', txt_Key: '' })

  // The user goes back while the list is still scrolling.
  await expect(cards(page).nth(5)).toBeAttached()
  await top(page)
    .getByRole('list')
    .evaluate((list) => {
      list.scrollTo(0, 200)
      document.querySelector<HTMLElement>('[aria-label="返回"]')!.click()
    })
  server.fail('DANGECASEINFOApi/GetPageListJson', { delay: 1500 })
  await layer(page, '灾险情')
  await layer(page, '气象预警')
  await openList(page)
  await expect(cards(page).first()).toContainText('站点级别：国家级')
  await page.waitForTimeout(2000)
  await expect(cards(page)).toHaveCount(30)
  await expect(cards(page).filter({ hasText: '地理位置' })).toHaveCount(0)
})

test('the list of supplies near a disaster report is loaded for the radius that the user selects', async ({
  page,
  app,
  server,
}) => {
  await app.open(MAP)
  await layer(page, '灾险情')
  await openList(page)
  const title = server.store.rows('YJZH_DANGECASEINFO')[0]!.DANGECASETITLE
  await expect(cards(page).first()).toContainText(title)
  await tap(page, '周边')
  await layer(page, '应急物资')
  await expect(cards(page).first()).toContainText('物资数量：')
  await top(page).getByRole('radio', { name: '50', exact: true }).click()
  const circle = () => JSON.parse(server.calls('GetJywzDataByCircle').at(-1)!.query.queryJson!).radius
  await expect.poll(circle).toBeCloseTo(50_000 / 111_000)
  await page.setViewportSize({ width: 640, height: 320 })
  for (const name of ['地图', '影像', '100', '10'])
    await top(page).getByRole('radio', { name, exact: true }).click({ trial: true })
  await tap(page, '返回')
  await expect(cards(page).first()).toContainText(title)
})

test('the map reads positions in degrees, minutes and seconds, and ignores invalid positions', async ({
  page,
  app,
  server,
}) => {
  const write = (row: object, LONGITUDE: string, LATITUDE: string) => Object.assign(row, { LONGITUDE, LATITUDE })
  const [first, second] = server.store.rows('HAZARDBASICINFO')
  write(first!, '31.06', '103.62')
  write(second!, '103°37′12″', '北纬31度3分36秒')
  write(server.store.rows('YJZH_DANGECASEINFO')[0]!, '103°37′12″E', '31°03′36″')
  await app.open(MAP)
  await showNavigationInTitle(page)
  await openList(page)
  const navigateTo = (row: typeof first) =>
    cards(page).filter({ hasText: row!.DISASTERNAME }).getByRole('button', { name: '导航' }).click()
  await navigateTo(first)
  await expect(page.getByText('经纬度为空')).toBeVisible()
  await navigateTo(second)
  await expect(page).toHaveTitle(/^geo:31\.06,103\.62\?/)

  await tap(page, '返回')
  await layer(page, '灾险情')
  await openList(page)
  await tap(page, '周边')
  await expect(cards(page).first()).toBeVisible()
  const { x, y } = JSON.parse(server.calls('HAZARDBASICINFOApi/PostPageListJson').at(-1)!.body.condition)
  expect([x, y]).toEqual([103.62, 31.06])
  // The list contains the hazard point that has the same position as the disaster report.
  await expect(cards(page).filter({ hasText: second!.DISASTERNAME })).toHaveCount(1)
})

test('the list on the map keeps its scroll position when the user opens another view and returns', async ({
  page,
  app,
}) => {
  await app.open('pages/index')
  await page.locator('.menu-bar').getByRole('button', { name: '应用' }).click()
  await tap(page, '监测地图')
  await layer(page, '灾险情')
  await openList(page)
  const reportRow = cards(page).nth(24)
  await reportRow.getByRole('button', { name: '周边' }).click()
  await top(page).getByRole('radio', { name: '应急物资' }).click()
  await hears(page)
  await page.goBack()
  await expect(reportRow.getByRole('button', { name: '周边' })).toBeInViewport()

  await page.goBack()
  await layer(page, '监测预警')
  await openList(page)
  const point = cards(page).nth(12)
  for (const back of [() => page.goBack(), () => tap(page, '返回')]) {
    await point.getByRole('button', { name: '记录轨迹' }).click()
    await hears(page)
    await back()
    await expect(point.getByRole('button', { name: '记录轨迹' })).toBeInViewport()
  }
  await point.getByRole('button', { name: '记录轨迹' }).click()
  await tap(page, '开始记录')
  await expect(top(page).getByText('起点:成都市')).toBeVisible()
  await hears(page)
  await page.goBack()
  await expect(point.getByRole('button', { name: '停止:' })).toBeInViewport()
})

test('the list on the map shows the rows that match the search text, and all rows after the text is cleared', async ({
  page,
  app,
}) => {
  await app.open(MAP)
  await openList(page)
  const box = top(page).getByPlaceholder('请输入')
  await box.tap()
  await box.fill('二台子')
  await box.press('Enter')
  await expect(cards(page)).toHaveCount(10)
  // The field loses the focus, because the keyboard would cover the rows.
  await expect(box).not.toBeFocused()
  // Clear the text, as the button in the field does.
  await box.fill('')
  await expect(cards(page)).toHaveCount(30)
})

test('a recorded track whose upload failed stays on the phone, and the server stores it only once after a retry', async ({
  page,
  app,
  server,
  context,
}) => {
  const tracks = () => server.store.rows('TRACKRECORD')
  await app.open(MAP)
  await layer(page, '监测预警')
  await openList(page)
  await tap(page, '记录轨迹')
  const start = top(page).getByRole('button', { name: '开始记录' })
  await start.tap({ trial: true })
  await hears(page)
  const { x, y } = (await start.boundingBox())!
  // Tap twice, because many users double-tap every button.
  for (let taps = 0; taps < 2; taps++) await page.touchscreen.tap(x + 20, y + 20)
  await expect(top(page).getByText('起点:成都市都江堰市人民路')).toBeVisible()
  await context.setGeolocation({ longitude: 103.64, latitude: 31.06 })
  await page.waitForTimeout(6000)

  // The server stores the track, but the response is lost.
  await page.route(
    '**/TBL_TRACKRECORDApi/SaveForm?*',
    async (route) => {
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )
  await tap(page, '结束记录')
  await expect(page.getByText('轨迹记录失败！')).toBeVisible()
  await page.getByRole('button', { name: '以后再说' }).click()
  expect(tracks()).toHaveLength(1)

  await app.open(MAP)
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await expect(page.getByText('轨迹上传成功！')).toBeVisible()
  const point = server.store.rows('JC_MONITORPOINTINFO')[0]!
  expect(tracks()).toMatchObject([
    { BUSINESSGUID: point.MONITORPOINTCODE, USERNAME: demoUsers.find((p) => p.account === 'diaocha')!.name },
  ])
  expect(JSON.parse(tracks()[0]!.TRAJECTORY)).toEqual([
    { latitude: 31.05, longitude: 103.63 },
    { latitude: 31.06, longitude: 103.64 },
  ])
})

test('after the user has corrected a monitoring point, the map shows its new place without a reload', async ({
  page,
  app,
  server,
}) => {
  await app.open(MAP)
  await layer(page, '监测预警')
  await openList(page)
  await showNavigationInTitle(page)
  const card = cards(page).nth(1)
  await expect(card).toBeVisible()
  // A reload begins with page 1. The list may still load its next page.
  const loads = () =>
    server.calls('JC_MONITORPOINTINFO/GetPageListJson').filter(({ query }) => query.page === '1').length
  const before = loads()
  expect(before).toBeGreaterThan(0)
  await card.getByRole('button', { name: '巡查', exact: true }).click()
  const form = formOn(page, 'pages/mapview/jcwaring/jcdEdit')
  await form.fill('LOCATION', '后山公路旁')
  await form.fill('LATITUDE', '31.12')
  await form.fill('LONGITUDE', '103.71')
  await tap(page, '提交')
  await expect(card).toContainText('后山公路旁')
  await card.getByRole('button', { name: '导航' }).click()
  await expect(page).toHaveTitle(/^geo:31\.12,103\.71\?/)
  // A reload would move the map and remove the track of the point.
  expect(loads()).toBe(before)
})

test('if scripts fail to load repeatedly while a track is recorded, the recording continues', async ({ page, app }) => {
  app.expectError(/dynamically imported/)
  for (const script of ['nativeMap', 'jcdEdit']) await page.route(`**/assets/${script}*.js`, (route) => route.abort())
  await app.open(MAP)
  const retryMap = page.locator('.native-map').getByRole('button').first()
  await expect(retryMap).toBeVisible()
  await layer(page, '监测预警')
  await openList(page)
  await tap(page, '记录轨迹')
  await tap(page, '开始记录')
  const end = top(page).getByRole('button', { name: '结束记录' })
  await expect(end).toBeVisible()
  await retryMap.click()
  await openList(page)
  await tap(page, '巡查')
  await tap(page, '重试')
  await expect(top(page).getByText('页面加载失败')).toBeVisible()
  await page.waitForTimeout(3000)
  await tap(page, '返回')
  await tap(page, '记录轨迹')
  await expect(end).toBeVisible()
})

test('while recording a track, the app shows a message if the position of the phone is missing or inaccurate', async ({
  page,
  app,
  context,
}) => {
  await context.clearPermissions()
  await app.open(MAP)
  await layer(page, '监测预警')
  await openList(page)
  await tap(page, '记录轨迹')
  await tap(page, '开始记录')
  const waiting = top(page).getByText('正在等待定位...')
  await expect(waiting).toBeVisible()
  await context.grantPermissions(['geolocation'])
  await expect(top(page).getByText('起点:成都市')).toBeVisible()
  await expect(waiting).toBeHidden()
  await context.setGeolocation({ longitude: 103.63, latitude: 31.05, accuracy: 3000 })
  await expect(top(page).getByText('定位不准，可能偏差 3 公里')).toBeVisible()
  // The user can still choose the base map on a phone in landscape format.
  await page.setViewportSize({ width: 640, height: 320 })
  for (const name of ['地图', '影像']) await top(page).getByRole('radio', { name, exact: true }).click({ trial: true })
})

test('the chart of a device shows the sensor that the user selected, even if the data of another sensor arrive later', async ({
  page,
  app,
  server,
}) => {
  const device = server.store.rows('DEVICE')[0]!
  server.fail('FlowData/GetRealTimeData', { delay: 2500 })
  await app.open('pages/mapview/jcwaring/sbDetail', { code: device.GUID, type: '05', typename: '位移' })
  await top(page).getByRole('button', { name: '雨量计' }).click()
  await expect(top(page).getByRole('heading', { name: /^监测数据-.*雨量计$/ })).toBeVisible()
  const chart = top(page).locator('.chart canvas')
  await expect(chart).toBeVisible()
  await page.waitForTimeout(3000)
  await chart.click()
  await expect(top(page).locator('.chart')).toContainText(/\d 单日雨量值:/)
})

test('if a sensor has stopped sending, the chart of the next one still reaches today, or the day that the user chose', async ({
  page,
  app,
  server,
}) => {
  const device = server.store.rows('DEVICE')[0]!
  const [first] = server.store.rows('SENSOR').filter((sensor) => sensor.device === device.GUID)
  const day = (daysAgo: number) => dayFromNow(-daysAgo * DAY_MS)
  await page.route(new RegExp(`FlowData.*${first!.DeviceCode}`), async (route) => {
    const response = await route.fetch()
    const json = await response.json()
    json.resultdata.DataList = json.resultdata.DataList.filter(({ time }: { time: string }) => time < day(3))
    await route.fulfill({ response, json })
  })
  await app.open('pages/mapview/jcwaring/sbDetail', { code: device.GUID, type: '05', typename: '位移' })
  const start = top(page).getByRole('button', { name: '开始日期' })
  const end = top(page).getByRole('button', { name: '结束日期' })
  const sensor = (name: unknown) => top(page).getByRole('button', { name: String(name) })
  await expect(end).toHaveText(day(4))
  await sensor('GNSS').click()
  await expect(end).toHaveText(day(0))

  // The user changes only the start date.
  await sensor(first!.TypeName).click()
  await expect(end).toHaveText(day(4))
  await start.click()
  const lastYear = String(Number((await start.innerText()).slice(0, 4)) - 1)
  await page.getByRole('dialog').getByText(lastYear, { exact: true }).click()
  await page.getByRole('button', { name: '确定' }).click()
  await expect(start).toContainText(lastYear)
  const period = { start: String(Date.parse(await start.innerText())), end: String(Date.parse(day(0))) }
  await sensor('GNSS').click()
  await expect.poll(() => server.calls('FlowData').at(-1)!.query).toMatchObject(period)
})

test('if the server sends dates with slashes, the user can still load the data of a chart again', async ({
  page,
  app,
  server,
}) => {
  const device = server.store.rows('DEVICE')[0]!
  await page.route(/FlowData/, async (route) => {
    const response = await route.fetch()
    const text = (await response.text()).replace(/"(\d{4})-0?(\d+)-0?(\d+) /g, '"$1/$2/$3 ')
    await route.fulfill({ response, body: text })
  })
  await app.open('pages/mapview/jcwaring/sbDetail', { code: device.GUID, type: '05', typename: '位移' })
  await expect(top(page).locator('.chart canvas')).toBeVisible()
  await expect(top(page).getByText(/^\d{4}-\d\d-\d\d$/)).toHaveCount(2)
  const requests = () => server.calls('FlowData')
  const before = requests().length
  await tap(page, '查询')
  await expect.poll(() => requests().length).toBeGreaterThan(before)
  expect(requests().at(-1)!.query).toMatchObject({
    start: expect.stringMatching(/^\d+$/),
    end: expect.stringMatching(/^\d+$/),
  })
})

test('the page of a rain station without recent values shows older values when the user searches for them', async ({
  page,
  app,
  server,
}) => {
  const [first, , station] = server.store.rows('QXYB_WEATHERSTATION')
  // If the page can't load the readings of a station, it must not look as if there were none.
  server.fail('GetLatestCollectionTime', { status: 500, times: 1 })
  await app.open('pages/mapview/jcwaring/qxyjdetail', { STATIONID: first!.ID, NAME: '南站' })
  await expect(page.getByText('查询失败')).toBeVisible()
  await app.open('pages/mapview/jcwaring/qxyjdetail', { STATIONID: station!.ID, NAME: '北站' })
  await expect(top(page).getByText('暂无数据')).toHaveCount(2)
  const records = [{ ID: station!.ID, NAME: 'x', RAINFALLVALUE: 3.5, COLLECTIONTIME: '2024-05-01 08:00:00' }]
  server.fail('GetRecordListJson', { json: { Success: true, Result: records } })
  await tap(page, '查询')
  await expect(top(page).getByRole('row').last()).toHaveText(/北站.*3\.5/)
})

async function photograph(page: Page) {
  await tap(page, '添加文件')
  await page.getByText('图片', { exact: true }).click()
  const chooser = page.waitForEvent('filechooser')
  await page.getByText('从相册选择').click()
  await (await chooser).setFiles({ name: '裂缝.png', mimeType: 'image/png', buffer: Buffer.from(png, 'base64') })
  await expect(top(page).locator('img[src^="blob:"]')).toBeVisible()
}

test('a user who corrects a monitoring point changes only the fields that the form shows', async ({
  page,
  app,
  server,
}) => {
  const point = server.store.rows('JC_MONITORPOINTINFO')[0]!
  const after = { ...point, LOCATION: '后山 & <b>3组</b>', MODIFYTIME: expect.any(String) }
  await app.open(MAP)
  await layer(page, '监测预警')
  await openList(page)
  await tap(page, '巡查')
  const location = top(page).locator('[data-field="LOCATION"] textarea')
  await location.fill('四川省成都市都江堰市龙池镇飞虹社区三组后山公路旁')
  expect(await location.evaluate((textarea) => textarea.scrollHeight - textarea.clientHeight)).toBeLessThan(3)
  await location.fill('后山 & <b>3组</b>')
  await photograph(page)

  // Text and photo are restored after the phone closed the app.
  await expect.poll(async () => JSON.stringify(await keptValues(page))).toContain('裂缝.png')
  await page.reload()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await expect(top(page).locator('img[src^="blob:"]')).toBeVisible()

  server.fail('JC_MONITORPOINTINFO/SaveForm', { json: { Success: true, Result: { type: 0, message: '' } }, times: 1 })
  await tap(page, '提交')
  await expect(page.getByText('保存失败!')).toBeVisible()
  server.fail('ReportMultimedia', { status: 500, times: 1 })
  await tap(page, '提交')
  await expect(top(page).getByRole('button', { name: '请输入您的查询内容' })).toBeVisible()
  expect(point).toEqual(after)
  // The photo is uploaded automatically, although its first upload failed and the page is closed.
  await expect
    .poll(() => server.store.rows('mediaBinding'))
    .toMatchObject([{ owner: point.MONITORPOINTCODE, module: '86343CDB-BCA2-4083-87A6-6E6AD38CCC5E' }])
})

for (const lost of ['request', 'response'])
  test(`if the ${lost} of a save is lost, the photo of a monitoring point is kept in the draft and uploaded only once`, async ({
    page,
    app,
    server,
  }) => {
    const [other, point] = server.store.rows('JC_MONITORPOINTINFO') as [Row, Row]
    await app.open(MAP)
    await layer(page, '监测预警')
    await openList(page)
    const patrol = cards(page).nth(1).getByRole('button', { name: '巡查', exact: true })
    const tile = top(page).getByRole('button', { name: /^裂缝/ })
    await patrol.click()
    const location = top(page).locator('[data-field="LOCATION"] textarea')
    await location.fill('新位置')
    await photograph(page)
    const saves = /JC_MONITORPOINTINFO\/SaveForm/
    await page.route(saves, async (route) => void (lost === 'response' && (await route.fetch()), await route.abort()))
    await tap(page, '提交')
    await expect(page.getByText(/没有收到服务器的答复/)).toBeVisible()
    expect(point.LOCATION === '新位置').toBe(lost === 'response')
    await page.goBack()
    await page.unroute(saves)

    // The photo must not appear in the form of another point.
    await tap(page, '巡查')
    await expect(location).toHaveValue(other.LOCATION)
    await expect(tile).toHaveCount(0)
    await page.goBack()
    await patrol.click()
    await page.getByRole('button', { name: '恢复', exact: true }).click()
    await expect(location).toHaveValue('新位置')
    await expect(tile).toBeVisible()
    await tap(page, '提交')
    await expect.poll(() => server.store.rows('mediaBinding')).toMatchObject([{ owner: point.MONITORPOINTCODE }])
    await expect.poll(async () => (await keptValues(page)).join()).not.toContain('裂缝.png')
    expect([point.LOCATION, server.store.rows('mediaBinding').length]).toEqual(['新位置', 1])
  })

test('if the user opens a monitoring point again during its save, it shows the new photo after the save', async ({
  page,
  app,
  server,
}) => {
  await app.open(MAP)
  await layer(page, '监测预警')
  await openList(page)
  await tap(page, '巡查')
  const location = top(page).locator('[data-field="LOCATION"] textarea')
  await location.fill('新位置')
  const photos = top(page).locator('.files img')
  await expect(photos).toHaveCount(1)
  await photograph(page)
  const endSave = server.hold('SaveForm')
  const endUpload = server.hold('ReportMultimedia')
  await tap(page, '提交')
  await expect.poll(() => server.calls('SaveForm')).toHaveLength(1)
  await leaveDuringSave(page)
  await tap(page, '巡查')
  await expect(page.getByText('上次的保存还没有结束，请稍候...').first()).toBeVisible()
  endSave()
  await expect(location).toHaveValue('新位置')
  await expect(photos).toHaveCount(2)
  endUpload()
})
