import type { Page } from '@playwright/test'
import type OlMap from 'ol/Map.js'
import type Point from 'ol/geom/Point.js'
import type VectorLayer from 'ol/layer/Vector.js'
import type Style from 'ol/style/Style.js'
import { expect, hears, slowDown, test } from './fixture'
import { keptValues } from './forms'

type MapWindow = Window & { map: OlMap }
const MAP = 'pages/application/hazardMap/hazardMap'
const view = (page: Page) => page.frameLocator('.webview iframe')
const rows = (page: Page) => view(page).getByRole('listitem')
const button = (page: Page, name: string) => view(page).getByRole('button', { name, exact: true })
const openList = (page: Page) => view(page).getByText('请输入您的查询内容').click()
const inMap = <T, A>(page: Page, f: (body: unknown, argument: A) => T, argument?: A) =>
  view(page)
    .locator('body')
    .evaluate(f as never, argument) as Promise<T>
/** Number of shapes on the layers with this z-index. Markers have z-index 28, tracks 9999, and bubbles 70000. */
const shapes = (page: Page, zIndex: number) =>
  inMap(
    page,
    (_, z) =>
      (window as unknown as Partial<MapWindow>).map
        ?.getAllLayers()
        .filter((layer) => layer.getZIndex() === z)
        .reduce((sum, layer) => sum + (layer as VectorLayer).getSource()!.getFeatures().length, 0),
    zIndex,
  )
const zoomTo = (page: Page, zoom: number) =>
  inMap(page, (_, z) => (window as unknown as MapWindow).map.getView().setZoom(z), zoom)
const [MARKERS, BUBBLES, LINES] = [28, 70000, 9999]

test('the hazard map shows bubbles with counts when zoomed out, and a marker for each hazard point when zoomed in', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(MAP)
  await expect.poll(() => shapes(page, BUBBLES)).toBe(1)
  const counted = () => server.calls('GetAreaClusterDataInfoForQuery').length
  await zoomTo(page, 4)
  await expect.poll(() => shapes(page, BUBBLES)).toBe(1)
  expect(counted()).toBe(1)

  await openList(page)
  await expect(rows(page).first()).toBeVisible()
  const name = await rows(page).nth(2).locator('b').innerText()
  await rows(page).nth(2).getByText('地理位置：').click()
  // The map has zoomed in, so the list now shows only the points in the visible area. The point that the user selected
  // is still selected.
  await expect.poll(() => server.calls('GetMapData').length).toBe(1)
  await expect(view(page).locator('.chosen')).toContainText(name)
  await expect(view(page).locator('.css_animation').last()).toBeVisible()
  await expect.poll(() => shapes(page, BUBBLES)).toBe(0)
  expect(await shapes(page, MARKERS)).toBeGreaterThan(30)

  // A tap on a marker scrolls the list to the row of this marker.
  await page.goBack()
  const [x, y] = await inMap(page, () => {
    const { map } = window as unknown as MapWindow
    const markers = map.getAllLayers().find((layer) => layer.getZIndex() === 28) as VectorLayer
    const top = markers.getSource()!.getFeatures().at(-1)!
    map.getView().setCenter((top.getGeometry() as Point).getCoordinates())
    map.renderSync()
    const [left, up] = map.getPixelFromCoordinate((top.getGeometry() as Point).getCoordinates())
    return [left!, up!] as const
  })
  await view(page).locator('.ol-viewport').first().click({ position: { x, y } })
  await expect(view(page).locator('.chosen')).toBeInViewport()

  // A filter applies to markers and bubbles.
  await view(page).getByRole('combobox', { name: '灾害点类型' }).selectOption('崩塌')
  await expect.poll(() => shapes(page, MARKERS)).toBeLessThan(15)
  // The map has requested the counts at its start and when the list was opened, but not when it was zoomed.
  expect(counted()).toBe(2)
  await zoomTo(page, 4)
  await expect.poll(counted).toBe(3)
  await expect.poll(() => shapes(page, BUBBLES)).toBeGreaterThan(0)

  // The bubbles must show the result of the last filter, even if an older response arrives later.
  const sum = () =>
    inMap(page, () => {
      const bubbles = (window as unknown as MapWindow).map.getAllLayers().find((layer) => layer.getZIndex() === 70000)
      const features = (bubbles as VectorLayer).getSource()!.getFeatures()
      return features.reduce((all, f) => all + Number((f.getStyle() as Style).getText()!.getText()), 0)
    })
  const before = await sum()
  server.fail('GetAreaClusterDataInfoForQuery', { delay: 1500, times: 1 })
  await view(page).getByRole('combobox', { name: '灾害点类型' }).selectOption('滑坡')
  await view(page).getByRole('combobox', { name: '灾害点类型' }).selectOption('崩塌')
  await page.waitForTimeout(2500)
  expect(await sum()).toBe(before)

  server.fail('GetMonitorPointPageList', { delay: 1500, times: 1 })
  await page.goBack()
  await zoomTo(page, 9)
  await button(page, '监测预警').click()
  await button(page, '灾险情').click()
  // The map shows the 15 disaster reports of the user's own county. The late response with the monitoring points must
  // not add markers.
  await expect.poll(() => shapes(page, MARKERS)).toBe(15)
  await page.waitForTimeout(2000)
  expect(await shapes(page, MARKERS)).toBe(15)
})

test('a row that the user taps stays in its place while the list changes to the points in the visible area', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(MAP)
  await openList(page)
  await expect(rows(page).first()).toBeVisible()
  await view(page)
    .locator('.map-list')
    .evaluate((list) => list.scrollTo(0, 350))
  const row = view(page).locator('[data-index="3"]')
  const name = await row.locator('b').innerText()
  await row.getByText('地理位置：').tap()
  const chosen = view(page).locator('.chosen')
  const before = await chosen.boundingBox()
  await expect.poll(() => shapes(page, MARKERS)).toBeGreaterThan(30)
  await page.waitForTimeout(600)
  await expect(chosen).toContainText(name)
  expect(await chosen.boundingBox()).toEqual(before)
})

test('the filters of the list also apply to the markers on the map, until the user leaves the list', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(MAP)
  await expect.poll(() => shapes(page, BUBBLES)).toBe(1)
  await inMap(page, () => (window as unknown as MapWindow).map.getView().setCenter([103.62, 31.02]))
  await zoomTo(page, 8)
  await expect.poll(() => shapes(page, MARKERS)).toBeGreaterThan(30)
  const all = (await shapes(page, MARKERS))!
  await openList(page)
  await rows(page).first().getByText('地理位置：').click()
  await button(page, '筛选').click()
  await view(page).getByRole('button', { name: '行政区划' }).click()
  await view(page).getByRole('group', { name: '请选择街/镇' }).getByText('聚源镇').click()
  // The selected town also applies if the user closes the filter panel with the back key.
  await page.goBack()
  await expect(rows(page)).toHaveCount(4)
  await expect.poll(() => shapes(page, MARKERS)).toBe(4)
  await page.goBack()
  await expect.poll(() => shapes(page, MARKERS)).toBeGreaterThanOrEqual(all)

  await openList(page)
  await rows(page).first().getByText('地理位置：').click()
  await button(page, '筛选').click()
  await button(page, '重置').click()
  await expect(rows(page).first()).toContainText('都江堰市')
  await view(page).getByRole('combobox', { name: '排序' }).selectOption('行政区划')
  await expect(rows(page).first()).not.toContainText('都江堰市')
  await expect(rows(page).first()).toBeInViewport()

  // The minimum number of people applies even if the user closes the filter panel while the cursor is still in this
  // field.
  await button(page, '筛选').click()
  await view(page).getByLabel('最少').fill('90')
  await page.goBack()
  await expect.poll(() => shapes(page, MARKERS)).toBeLessThan(15)
})

test('while more disaster reports are loading, the map and the list stay at the report that the user tapped', async ({
  page,
  app,
  server,
}) => {
  const cases = server.store.rows('YJZH_DANGECASEINFO')
  for (const one of cases.filter(({ COUNTY }) => COUNTY === '510181'))
    for (const n of [1, 2, 3])
      cases.push({ ...one, GUID: `${one.GUID}${n}`, LONGITUDE: Number(one.LONGITUDE) + n / 50 })
  await app.signIn('field')
  await app.open(MAP, { activeIndex: 2 })
  await expect.poll(() => shapes(page, MARKERS)).toBeGreaterThan(20)
  const before = (await shapes(page, MARKERS))!
  await openList(page)
  await rows(page).nth(1).getByText('地理位置：').click()
  await expect(view(page).locator('.chosen')).toBeVisible()
  const centre = () =>
    inMap(page, () => {
      const mapView = (window as unknown as MapWindow).map.getView()
      return mapView.getAnimating() ? undefined : mapView.getCenter()
    })
  await expect.poll(centre).toBeDefined()
  const position = await centre()
  const scrolled = (to = NaN) =>
    view(page)
      .locator('.map-list')
      .evaluate((list, to) => (to && list.scrollTo(0, to), list.scrollTop), to)
  await expect.poll(() => scrolled(1e6)).toBeGreaterThan(2000)
  await expect.poll(() => shapes(page, MARKERS)).toBeGreaterThan(before)
  await page.waitForTimeout(700)
  expect(await centre()).toEqual(position)
  expect(await scrolled()).toBeGreaterThan(2000)
})

/** Centre of the map as text. Empty while the map moves. */
const restingCentre = (page: Page) =>
  inMap(page, () => {
    const mapView = (window as unknown as MapWindow).map?.getView()
    return !mapView || mapView.getAnimating()
      ? ''
      : mapView
          .getCenter()!
          .map((one) => one.toFixed(3))
          .join()
  })

/** Places of positions in the frame of the map, in pixels. `undefined` while the map moves. */
const placesInFrame = (page: Page, ...positions: number[][]) =>
  inMap(
    page,
    (_, all) => {
      const { map } = window as unknown as MapWindow
      return map.getView().getAnimating()
        ? undefined
        : all.map((at) => map.getPixelFromCoordinate(at).map(Math.round) as [x: number, y: number])
    },
    positions,
  )
/** Top and bottom of the part of the map that is visible between the header and the list. */
const visiblePart = (page: Page) =>
  inMap(page, () => {
    const edge = (selector: string) => document.querySelector(selector)!.getBoundingClientRect()
    return [edge('.over').bottom, edge('.bottom-sheet').top] as const
  })

test('if the user opens the list before the disaster reports have arrived, the map still moves to them', async ({
  page,
  app,
  server,
}) => {
  const reports = server.store.rows('YJZH_DANGECASEINFO')
  for (const report of reports) Object.assign(report, { LONGITUDE: 103.2, LATITUDE: 30.2 })
  await app.signIn('field')
  await app.open(MAP)
  const release = server.hold('DANGECASEINFOApi/GetPageListJson')
  await button(page, '灾险情').click()
  await openList(page)
  release()
  await expect(rows(page).first()).toBeVisible()
  const [top, bottom] = await visiblePart(page)
  const distance = async () => {
    const [place] = (await placesInFrame(page, [103.2, 30.2])) ?? []
    return place && Math.hypot(place[0] - 180, place[1] - (top + bottom) / 2)
  }
  await expect.poll(distance).toBeLessThan(2)
})

test('when the user leaves the list, its filters are reset, but the map stays at the selected disaster report', async ({
  page,
  app,
  server,
}) => {
  const cases = server.store.rows('YJZH_DANGECASEINFO')
  const old = {
    ...cases[0]!,
    DISASTRETYPE: '地裂缝',
    LONGITUDE: 103.2,
    LATITUDE: 30.2,
    OCCURTIME: '2001-01-01 08:00:00',
  }
  cases.push({ ...old, GUID: 'old', DANGECASETITLE: '老裂缝' })
  for (let n = 0; n < 40; n++) cases.push({ ...cases[0]!, GUID: `more-${n}`, DISASTRETYPE: '崩塌' })
  await app.signIn('field')
  await app.open(MAP)
  await button(page, '灾险情').click()
  await openList(page)
  await view(page).getByRole('combobox', { name: '灾害点类型' }).selectOption('地裂缝')
  await rows(page).filter({ hasText: '老裂缝' }).getByText('地理位置：').click()
  const [top, bottom] = await visiblePart(page)
  /** Distance of the disaster report from the middle of the visible part. */
  const distance = async () => {
    const [place] = (await placesInFrame(page, [103.2, 30.2])) ?? []
    return place && Math.hypot(place[0] - 180, place[1] - (top + bottom) / 2)
  }
  await expect.poll(distance).toBeLessThan(2)
  await hears(page)
  const requests = () => server.calls('DANGECASEINFOApi/GetPageListJson')
  const before = requests().length
  await button(page, '返回').click()
  await expect.poll(() => requests().length).toBe(before + 1)
  expect(JSON.parse(requests().at(-1)!.body.queryJson)).toMatchObject({ DISASTRETYPE: '', COUNTY: '510181' })
  await expect.poll(() => shapes(page, MARKERS)).toBeGreaterThan(25)
  expect(await distance()).toBeLessThan(2)

  // The map also stays there if another filter is still loading when the user leaves the list.
  await openList(page)
  await expect.poll(() => requests().length).toBe(before + 2)
  const release = server.hold('DANGECASEINFOApi/GetPageListJson')
  await view(page).getByRole('combobox', { name: '灾害点类型' }).selectOption('滑坡')
  await expect.poll(() => requests().length).toBe(before + 3)
  const unfilteredList = page.waitForResponse(/DANGECASEINFOApi\/GetPageListJson/)
  await button(page, '返回').click()
  await unfilteredList
  release()
  // The disaster report stays there when the user zooms.
  for (const name of ['放大', '放大', '缩小']) await button(page, name).click()
  expect(await distance()).toBeLessThan(2)

  // When the user leaves the list, the filters for the warning level and for the day of the forecast are reset too.
  await button(page, '气象预警').click()
  await openList(page)
  const red = view(page).getByRole('group', { name: '预警等级' }).getByText('红色预警')
  await button(page, '筛选').click()
  await red.click()
  await button(page, '确定').click()
  const level = () => JSON.parse(server.calls('GetAdministrativeResultList').at(-1)!.body.queryJson).level
  await expect.poll(level).toBe('1')
  await hears(page)
  await button(page, '返回').click()
  await expect.poll(level).toBe('')
  expect(server.calls('GetLatesResult2').at(-1)!.query.recordtime).toBe('')
})

test('the selected hazard point stays marked if the user zooms out, and leaves the list while a filter is loading', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(MAP)
  await openList(page)
  await expect(rows(page).first()).toBeVisible()
  // Select a hazard point of the second page. When the list is loaded again, it begins with the first page only.
  const list = view(page).locator('.map-list')
  await expect.poll(() => list.evaluate((e) => (e.scrollTo(0, e.scrollHeight), e.scrollTop))).toBeGreaterThan(6000)
  await rows(page).last().getByText('地理位置：').click()
  await expect.poll(() => shapes(page, MARKERS)).toBeGreaterThan(0)
  const ring = view(page).locator('.css_animation')
  await expect(ring).toBeVisible()
  await zoomTo(page, 4)
  await expect.poll(() => shapes(page, BUBBLES)).toBeGreaterThan(0)
  await expect(rows(page).first()).toBeVisible()

  const lists = () => server.calls('GetPageListJsonNew').length
  const before = lists()
  const release = server.hold('GetPageListJsonNew')
  await view(page).getByRole('combobox', { name: '灾害点类型' }).selectOption('崩塌')
  await expect.poll(lists).toBe(before + 1)
  await button(page, '返回').click()
  await expect.poll(lists).toBe(before + 2)
  release()
  await openList(page)
  await expect.poll(lists).toBe(before + 3)
  await expect(ring).toBeVisible()
})

test('recording a track does not move the map away from the list row that the user has selected', async ({
  page,
  app,
  context,
}) => {
  await context.grantPermissions(['geolocation'])
  await context.setGeolocation({ longitude: 103.62, latitude: 31.02 })
  await app.signIn('field')
  await app.open(MAP, { activeIndex: 2 })
  await button(page, '轨迹').click()
  await button(page, '开始').click()
  await expect.poll(() => restingCentre(page)).toBe('103.620,31.020')
  await openList(page)
  await rows(page).nth(1).getByText('地理位置：').click()
  await page.waitForTimeout(1200)
  const position = await restingCentre(page)
  expect(position).not.toBe('103.620,31.020')
  await context.setGeolocation({ longitude: 103.63, latitude: 31.02 })
  await page.waitForTimeout(6500)
  expect(await restingCentre(page)).toBe(position)
  await button(page, '返回').click()
  await context.setGeolocation({ longitude: 103.64, latitude: 31.02 })
  await expect.poll(() => restingCentre(page)).toBe('103.640,31.020')
})

test('if the user has scrolled the list of one layer, the list of the next layer still begins at its top', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(MAP)
  const list = view(page).locator('.map-list')
  await openList(page)
  await expect(rows(page).first()).toBeVisible()
  await expect.poll(() => list.evaluate((e) => (e.scrollTo(0, 900), e.scrollTop))).toBe(900)
  await button(page, '返回').click()
  await button(page, '灾险情').click()
  await expect.poll(() => shapes(page, MARKERS)).toBeGreaterThan(10)
  await openList(page)
  await expect(rows(page).first()).toBeVisible()
  expect(await list.evaluate((e) => e.scrollTop)).toBe(0)
})

test('when the user opens the list, the map stays where the user has moved it', async ({ page, app }) => {
  await app.signIn('field')
  await app.open(MAP, { activeIndex: 2 })
  await expect.poll(() => shapes(page, MARKERS)).toBeGreaterThan(10)
  await inMap(page, () => (window as unknown as MapWindow).map.getView().setCenter([103.7, 31.2]))
  const loaded = page.waitForResponse(/DANGECASEINFOApi.GetPageListJson/)
  await openList(page)
  await loaded
  await page.waitForTimeout(300)
  expect(await restingCentre(page)).toBe('103.700,31.200')
})

test('a double tap that unfolds the layer buttons does not press any of these buttons', async ({ page, app }) => {
  await app.signIn('field')
  await app.open(MAP)
  await slowDown(page)
  await button(page, '收起图层').tap()
  await hears(page)
  const unfold = button(page, '展开图层')
  const { x, y, width, height } = (await unfold.boundingBox())!
  for (let taps = 0; taps < 2; taps++) await page.touchscreen.tap(x + width / 2, y + height / 2)
  await expect(unfold).toBeHidden()
  await hears(page)
  await expect(view(page).getByRole('button', { pressed: true })).toHaveText('隐患点')
})

test("the map shows the user's position and its accuracy, and keeps the hazard points if a later request fails", async ({
  page,
  app,
  server,
  context,
}) => {
  await context.grantPermissions(['geolocation'])
  await context.setGeolocation({ longitude: 103.62, latitude: 31.02, accuracy: 3000 })
  await app.signIn('field')
  // The server doesn't send the address of the position in time. The map must show the position without the address.
  server.fail('/api/address', { delay: 60_000 })
  await app.open(MAP)
  await expect.poll(() => shapes(page, BUBBLES)).toBe(1)
  await button(page, '定位').click()
  await expect(page.getByText('可能偏差 3 公里')).toBeVisible()
  await expect.poll(() => shapes(page, MARKERS)).toBeGreaterThan(5)
  const isMarked = await inMap(page, () => {
    const signs = (window as unknown as MapWindow).map.getAllLayers().find((layer) => layer.getZIndex() === 33)
    return !!(signs as VectorLayer).getSource()!.getFeatures()[0]!.getGeometry()
  })
  expect(isMarked).toBe(true)

  const requests = () => server.calls('GetMapData').length
  /** Moves the map sideways by this number of screen widths. */
  const pan = (widths: number) =>
    inMap(
      page,
      (_, widths) => {
        const view = (window as unknown as MapWindow).map.getView()
        const [west, , east] = view.calculateExtent() as [number, number, number, number]
        const [x, y] = view.getCenter() as [number, number]
        view.setCenter([x + widths * (east - west), y])
      },
      widths,
    )
  const [before, points] = [requests(), await shapes(page, MARKERS)]
  server.fail('GetMapData', { status: 500 })
  await pan(1.6)
  await expect(page.getByText('隐患点没有加载出来')).toBeVisible()
  expect(await shapes(page, MARKERS)).toBe(points)
  server.fail('GetMapData', {})
  await pan(-0.8)
  await pan(0.8)
  await expect.poll(requests).toBe(before + 2)
})

test('a search text and a minimum number of threatened people filter both the list and the map', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(MAP)
  await expect.poll(() => shapes(page, BUBBLES)).toBe(1)
  await openList(page)
  await view(page).getByRole('searchbox').fill('青龙嘴')
  await page.keyboard.press('Enter')
  await expect(rows(page).first()).toContainText('青龙嘴')
  await page.goBack()
  await expect(view(page).getByText('青龙嘴', { exact: true })).toBeVisible()
  const searchText = () => JSON.parse(server.calls('GetAreaClusterDataInfoForQuery').at(-1)!.body.queryJson).txt_Key
  expect(searchText()).toBe('青龙嘴')
  await button(page, '清除查询').click()
  await expect.poll(searchText).toBe('')

  // The search also ends when the user only clears the field.
  await openList(page)
  await view(page).getByRole('searchbox').fill('青龙嘴')
  await view(page).getByRole('searchbox').blur()
  await expect.poll(searchText).toBe('青龙嘴')
  await view(page).getByRole('searchbox').fill('')
  await expect.poll(searchText).toBe('')

  await button(page, '筛选').click()
  await expect(view(page).getByText(/气泡里的数字是全部隐患点/)).toBeVisible()
  await view(page).getByLabel('最少').fill('50')
  await view(page).getByLabel('最少').blur()
  await button(page, '确定').click()
  await inMap(page, () => (window as unknown as MapWindow).map.getView().setCenter([103.62, 31.02]))
  await zoomTo(page, 9)
  const expected = server.store.rows('HAZARDBASICINFO').filter((row) => Number(row.THREATENPEOPLE) >= 50)
  await expect.poll(() => shapes(page, MARKERS)).toBeGreaterThan(0)
  expect(await shapes(page, MARKERS)).toBeLessThanOrEqual(expected.length)
  await expect(rows(page).first()).toBeVisible()
  for (const name of await rows(page).locator('b').allInnerTexts())
    expect(expected.map((row) => row.DISASTERNAME)).toContain(name)
})

test('the map shows the hazard points and supplies around a disaster report, within the radius that the user selects', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  server.fail('DANGECASEINFOApi/GetPageListJson', { status: 500, times: 1 })
  await app.open(MAP, { activeIndex: 2 })
  await expect(page.getByText('灾险情没有加载出来，请再点一次图层')).toBeVisible()
  await button(page, '灾险情').click()
  await expect.poll(() => shapes(page, MARKERS)).toBeGreaterThan(10)
  const cases = await shapes(page, MARKERS)
  await openList(page)
  const oldCentre = await restingCentre(page)
  await button(page, '周边').first().click()
  await expect(rows(page).first()).toContainText('威胁人口(人)：')
  await button(page, '应急物资').click()
  await expect(rows(page).first()).toContainText('物资数量：')
  await button(page, '50').click()
  await expect.poll(() => server.calls('GetMaterialDataByCircle').at(-1)?.body.queryJson).toContain('"RADIUS":50')
  // The whole circle is visible, and as large as possible.
  const { X, Y } = JSON.parse(server.calls('GetMaterialDataByCircle').at(-1)!.body.queryJson)
  const [northWest, southEast] = (await placesInFrame(page, [X - 0.5, Y + 0.5], [X + 0.5, Y - 0.5]))!
  const [top, bottom] = await visiblePart(page)
  expect([northWest![0], southEast![0]]).toEqual([0, 360])
  expect(northWest![1]).toBeGreaterThanOrEqual(top)
  expect(southEast![1]).toBeLessThanOrEqual(bottom)
  server.fail('GetMaterialDataByCircle', { silent: true, times: 1 })
  await view(page)
    .locator('.map-list')
    .evaluate((list) => list.scrollTo(0, 1e6))
  await view(page).getByText('加载失败，点击重试').click()
  // The markers are those of all 34 supplies and of the disaster report itself.
  await expect.poll(() => shapes(page, MARKERS)).toBeGreaterThanOrEqual(35)
  // All buttons can still be tapped on a phone in landscape format.
  await page.setViewportSize({ width: 640, height: 320 })
  for (const name of ['定位', '放大', '缩小', '图层切换', '100', '10']) await button(page, name).click({ trial: true })
  await page.goBack()
  expect(await restingCentre(page)).toBe(oldCentre)
  for (const name of ['定位', '图层切换', '轨迹']) await button(page, name).click({ trial: true })
  await expect.poll(() => shapes(page, MARKERS)).toBe(cases)
  await expect(button(page, '灾险情')).toBeVisible()
})

test('the user can list the weather warnings by region or by hazard point, and filter them by warning level', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(MAP)
  // The app must report that the warning areas failed to load. Otherwise the user would think that there are no
  // warnings today.
  server.fail('Content/forecast', { status: 500, times: 1 })
  await button(page, '气象预警').click()
  await expect(page.getByText('气象预警没有加载出来，请再点一次图层')).toBeVisible()
  await button(page, '气象预警').click()
  await openList(page)
  await expect(view(page).getByText('共查询12个行政区域')).toBeVisible()
  await expect(rows(page).first()).toContainText('预警等级：')
  await button(page, '灾害点预报结果').click()
  await expect(view(page).getByText(/共查询\d+个灾害点，其中红色预警\d+个/)).toBeVisible()
  await expect(button(page, '导航').first()).toBeVisible()
  // The points of the forecast have no markers, so their ring is small.
  await rows(page).first().getByText('预警等级：').click()
  await expect(view(page).locator('.css_animation')).toHaveCSS('width', '16px')
  await button(page, '筛选').click()
  await view(page).getByRole('group', { name: '预警等级' }).getByText('红色预警').click()
  await button(page, '确定').click()
  await expect.poll(() => server.calls('GetDisasterResultList').at(-1)?.body.queryJson).toContain('"level":"1"')
  // A second tap on a warning level removes this level from the filter.
  await button(page, '筛选').click()
  await view(page).getByRole('group', { name: '预警等级' }).getByText('红色预警').click()
  await button(page, '确定').click()
  await expect.poll(() => server.calls('GetDisasterResultList').at(-1)?.body.queryJson).toContain('"level":""')
})

test('if the upload of a recorded track fails or the app restarts, the user can upload the track later', async ({
  page,
  app,
  server,
  context,
}) => {
  await context.grantPermissions(['geolocation'])
  await context.setGeolocation({ longitude: 103.62, latitude: 31.02 })
  await app.signIn('field')
  await app.open(MAP)
  /** Number of tracks on the phone that have a start address. */
  const storedTracks = async () => {
    const tracks = (await keptValues(page, 'track:')).map((text) => JSON.parse(text) as { startAddress: string })
    return tracks.filter(({ startAddress }) => startAddress).length
  }
  await button(page, '轨迹').click()
  await button(page, '开始').click()
  await expect.poll(storedTracks).toBe(1)
  // The server stores the track, but the response is lost.
  await page.route(
    '**/TBL_YJZH_TRACKRECORDAPI/SaveForm?*',
    async (route) => {
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )
  await button(page, '结束').click()
  await expect(page.getByText('记录失败！轨迹已保留在本机')).toBeVisible()

  // Two tracks that begin in the same second count as one.
  await page.waitForTimeout(1000)
  await button(page, '轨迹').click()
  await button(page, '开始').click()
  await expect.poll(storedTracks).toBe(2)
  await page.reload()
  await expect(page.getByText('有 2 条轨迹还没有上传')).toBeVisible()
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await expect(page.getByText('轨迹上传成功！')).toBeVisible()
  const saved = () => server.store.rows('YJZH_TRACKRECORD').slice(1)
  expect(saved()).toHaveLength(2)
  expect(saved()[0]).toMatchObject({
    STARTLOCATION: expect.stringContaining('都江堰市'),
    TRAJECTORY: '[{"latitude":31.02,"longitude":103.62}]',
    USERNAME: '陈志强',
  })

  await app.open(MAP, { listId: server.store.rows('YJZH_TRACKRECORD')[0]!.GUID })
  await expect(view(page).getByText('起点: 成都市都江堰市人民路12号')).toBeVisible()
  await expect.poll(() => shapes(page, LINES)).toBe(1)
  const path = JSON.parse(server.store.rows('YJZH_TRACKRECORD')[0]!.TRAJECTORY)
  for (const [name, at] of [
    ['终点: 成都市都江堰市人民路58号', path.at(-1)],
    ['起点: 成都市都江堰市人民路12号', path[0]],
  ] as const) {
    await button(page, name).click()
    const centre = () => inMap(page, () => (window as unknown as MapWindow).map.getView().getCenter())
    await expect.poll(centre).toEqual([at.longitude, at.latitude])
  }
  // The buttons of the recorder can be tapped while the saved track is shown.
  await button(page, '轨迹').click()
  await button(page, '开始').click({ trial: true })
  await view(page).getByRole('region', { name: '已保存的轨迹' }).getByRole('button', { name: '关闭轨迹' }).click()
  await expect.poll(() => shapes(page, LINES)).toBe(0)
  await expect(button(page, '开始')).toBeVisible()
})

test('if the user leaves the map while a track is being recorded, a message says that the phone keeps the track', async ({
  page,
  app,
  context,
}) => {
  await context.grantPermissions(['geolocation'])
  await context.setGeolocation({ longitude: 103.62, latitude: 31.02 })
  await app.signIn('field')
  await app.open('pages/application/application')
  await page.getByText('灾害地图', { exact: true }).click()
  await button(page, '轨迹').click()
  await button(page, '开始').click()
  await expect(button(page, '结束')).toBeVisible()
  await page.goBack()
  await expect(page.getByText('轨迹已保留在本机')).toBeVisible()
})
