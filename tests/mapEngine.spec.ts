/*
 * Tests of parts of the map engine without the pages that use them: the shape editor, the map kit and the bottom sheet.
 */
import type { Page } from '@playwright/test'
import type { VectorEditor } from '../src/map/editor/editor'
import type { DrawFeature } from '../src/map/editor/shapes'
import type { EditorOptions } from '../src/map/editor/options'
import type { addMark, mapTool } from '../src/map/kit/mapTool'
import { drag, expect, fingerOn, hears, test, way } from './fixture'

interface Harness {
  map: ReturnType<VectorEditor['getMap']>
  mapCtlExt: VectorEditor
  tool: ReturnType<typeof mapTool>
  addMark: typeof addMark
  log: string[]
  calls: unknown[]
  m: { editor(o: EditorInput): Promise<void>; kit(): Promise<void>; sheet(): void }
}
type MapWindow = Window & Harness

type EditorInput = Omit<Partial<EditorOptions>, 'vectorLayerList' | 'pointSelectData'>

async function openEditor(page: Page, options: EditorInput) {
  await page.goto('/tests/harness/map.html')
  await page.evaluate((o) => (window as unknown as MapWindow).m.editor(o), options)
  await page.waitForFunction(() => (window as unknown as MapWindow).map.isRendered())
}
const exported = (page: Page) => page.evaluate(() => (window as unknown as MapWindow).mapCtlExt.getFeatrues())
/** Returns where a map position is on the screen. Waits until the map accepts taps. */
async function pixelOf(page: Page, position: [number, number]) {
  await hears(page)
  return page.evaluate((place) => {
    const [x, y] = (window as unknown as MapWindow).map.getPixelFromCoordinate(place) as [number, number]
    return [x, y + 48] as [number, number]
  }, position)
}

const SQUARE: DrawFeature = {
  FeatureName: '甲',
  Coordinates: 'POLYGON((103.59 30.99,103.602 30.99,103.602 31.003,103.59 31.003,103.59 30.99))',
  GeoType: 'Polygon',
  lineType: 'solid',
  FillColor: 'rgba(255,0,0,0.3)',
  LineColor: 'rgba(255,0,0,1)',
  LineWidth: 2,
}

const CORNERS: [[number, number], [number, number], [number, number]] = [
  [60, 300],
  [160, 330],
  [120, 430],
]

test('each drawing tool draws its type of shape, and exported shapes can be imported again without a change', async ({
  page,
}) => {
  await openEditor(page, { isHideTreeLayer: true, isShowEditTool: true })
  const tools: [name: string, taps: number][] = [
    ['点', 1],
    ['线', 3],
    ['多边形', 3],
    ['矩形', 2],
    ['圆形', 2],
    ['箭头', 3],
    ['剖面线', 3],
  ]
  for (const [name, count] of tools) {
    await page.getByRole('button', { name, exact: true }).click()
    for (const [x, y] of CORNERS.slice(0, count)) await page.touchscreen.tap(x, y)
    await page.getByRole('button', { name: '结束绘画' }).click()
  }
  const list = await exported(page)
  expect(list.map((one) => one.GeoType).sort()).toEqual(
    ['Point', 'LineString', 'Polygon', 'Polygon', 'Circle', 'Arrow', 'LineStringA'].sort(),
  )
  expect(list.find((one) => one.GeoType === 'Arrow')!.ArrowIcon).toContain('/Content/map/arrow.png')
  expect(
    list.filter((one) => one.Coordinates.match(/POLYGON/)).map((one) => one.Coordinates.split(',').length),
  ).toEqual(expect.arrayContaining([4, 5]))
  const imported = await page.evaluate((shapes) => {
    const { mapCtlExt } = window as unknown as MapWindow
    mapCtlExt.addDrawDataFeatrues(shapes, true)
    return mapCtlExt.getFeatrues()
  }, list)
  const texts = (shapes: DrawFeature[]) => shapes.map((one) => JSON.stringify(one)).sort()
  // An imported point can have another colour on the map than before, but its data stay the same.
  expect(texts(imported)).toEqual(texts(list))

  // The clear button also removes an unfinished shape, and the drawing tool stays active.
  await page.getByRole('button', { name: '多边形' }).click()
  for (const [x, y] of CORNERS) await page.touchscreen.tap(x, y)
  await page.getByRole('button', { name: '清除全部' }).click()
  await expect(page.locator('.tooltip-measure')).toHaveCount(0)
  expect(await exported(page)).toEqual([])
  for (const [x, y] of CORNERS) await page.touchscreen.tap(x, y)
  expect(await exported(page)).toHaveLength(1)
})

test('a user who taps every corner twice draws the same shapes as others', async ({ page }) => {
  await openEditor(page, { isHideTreeLayer: true, isShowEditTool: true })
  const touch = await fingerOn(page)
  /** Returns the shapes that a tool has drawn. The second tap is a few pixels beside the first one. */
  const draw = async (tool: string, corners: number, isTwice: boolean) => {
    await page.getByRole('button', { name: tool, exact: true }).click()
    for (const [x, y] of CORNERS.slice(0, corners)) {
      const taps = isTwice
        ? [
            { x, y },
            { x: x + 5, y: y - 4 },
          ]
        : [{ x, y }]
      await Promise.all(taps.flatMap((place) => [touch('touchStart', place), touch('touchEnd')]))
    }
    await page.getByRole('button', { name: '结束绘画' }).click()
    const shapes = (await exported(page)).map((shape) => shape.Coordinates)
    await page.getByRole('button', { name: '清除全部' }).click()
    return shapes
  }
  for (const [tool, corners] of [
    ['点', 1],
    ['线', 3],
    ['多边形', 3],
    ['矩形', 2],
    ['圆形', 2],
  ] as const) {
    const shapes = await draw(tool, corners, false)
    expect(shapes, tool).toHaveLength(1)
    expect(await draw(tool, corners, true), tool).toEqual(shapes)
  }
})

for (const tool of ['线', '多边形'])
  test(`a double tap at the last corner completes a shape of the tool ${tool}`, async ({ page }) => {
    await openEditor(page, { isHideTreeLayer: true, isShowEditTool: true })
    await page.getByRole('button', { name: tool, exact: true }).click()
    for (const [x, y] of CORNERS) await page.touchscreen.tap(x, y)
    // While the user draws, the map says how to complete the shape.
    await expect(page.getByRole('status')).toBeVisible()
    await page.touchscreen.tap(...CORNERS[2])
    await expect(page.getByRole('status')).toBeHidden()
    expect(await exported(page)).toHaveLength(1)
  })

test('for a short time after clearing the map, the user can restore the deleted shapes with their names', async ({
  page,
}) => {
  await page.clock.install()
  await openEditor(page, {
    isHideTreeLayer: true,
    isShowEditTool: true,
    isShowFeatureName: true,
    vectorDataList: [SQUARE],
  })
  const texts = page.locator('.ol-overlaycontainer')
  const clear = () => page.getByRole('button', { name: '清除全部' }).click()
  const restore = page.getByRole('button', { name: '恢复' })
  await expect(texts).toHaveText(/km²甲|甲.*km²/)
  await clear()
  await expect(texts).toHaveText('')
  await restore.click()
  await expect(texts).toHaveText(/km²甲|甲.*km²/)
  expect(await exported(page)).toEqual([SQUARE])
  await clear()
  await page.clock.fastForward('01:00')
  await expect(restore).toBeHidden()
})

test('smoothing the corners of a drawn shape twice does not add more points than smoothing them once', async ({
  page,
}) => {
  await openEditor(page, { isHideTreeLayer: true, isShowEditTool: true, vectorDataList: [SQUARE] })
  const openEditDialog = async () => {
    await page.touchscreen.tap(...(await pixelOf(page, [103.594, 30.993])))
    await page.getByTitle('修改要素').click()
  }
  await openEditDialog()
  await expect(page.getByLabel('图形')).toHaveValue('矩形')
  await expect(page.getByLabel('名称')).toHaveValue('甲')
  await page.getByLabel('名称').fill('乙')
  await page.getByLabel('虚线').check()
  await page.getByLabel('无填充').check()
  await page.getByLabel('线宽').fill('4.7')
  await page.getByRole('button', { name: '保存' }).click()
  expect((await exported(page))[0]).toEqual({
    ...SQUARE,
    FeatureName: '乙',
    lineType: 'dash',
    FillColor: 'rgba(255,0,0, 0)',
    LineColor: 'rgb(255, 0, 0)',
    LineWidth: 4,
  })

  const sizes: number[] = []
  for (const shift of [20, -20]) {
    await page.touchscreen.tap(...(await pixelOf(page, [103.59, 30.996])))
    await page.getByTitle('修改要素').click()
    await page.getByRole('button', { name: '编辑形状' }).click()
    const [x, y] = await page.evaluate(() => {
      const { map } = window as unknown as MapWindow
      const marks = map
        .getAllLayers()
        .find((layer) => layer.get('name') === 'pointLayer')!
        .getSource()
      const corner = (marks as unknown as { getFeatures(): { getGeometry(): { getCoordinates(): number[] } }[] })
        .getFeatures()[1]!
        .getGeometry()
        .getCoordinates()
      const [px, py] = map.getPixelFromCoordinate(corner) as [number, number]
      return [px, py + 48] as const
    })
    await hears(page)
    await page.mouse.move(x, y)
    await page.mouse.down()
    await page.mouse.move(x + shift, y + shift, { steps: 5 })
    await page.mouse.up()
    await expect(page.getByRole('button', { name: '结束画图' })).toBeVisible()
    await page.getByRole('button', { name: '结束画图' }).click()
    sizes.push((await exported(page))[0]!.Coordinates.split(',').length)
  }
  expect(sizes).toEqual([81, 81])
})

test('the delete button deletes the shape that the user has tapped, not the shape that was edited before', async ({
  page,
}) => {
  const triangle = { ...SQUARE, Coordinates: 'POLYGON((103.59 31.01,103.6 31.01,103.6 31.02,103.59 31.01))' }
  await openEditor(page, { isHideTreeLayer: true, isShowEditTool: true, vectorDataList: [SQUARE, triangle] })
  await page.touchscreen.tap(...(await pixelOf(page, [103.594, 30.993])))
  await page.getByTitle('修改要素').click()
  await page.getByRole('button', { name: '编辑形状' }).click()
  await page.getByRole('button', { name: '结束绘画' }).click()
  await page.touchscreen.tap(...(await pixelOf(page, [103.597, 31.013])))
  await page.getByTitle('删除要素').click()
  expect(await exported(page)).not.toContainEqual(triangle)
})

const TOOLBAR = (names: string[]) => `<div class="map_container"><div class="mapDiv" id="newMap"></div>
  <div class="map_controller_btn"><ul class="btn_item_list">
  ${names.map((name) => `<li><button type="button" class="${name}">${name}</button></li>`).join('')}</ul></div></div>`

test('the user can copy the border of a village as a shape, and type the name of a shape on the map', async ({
  page,
}) => {
  const ring = [
    [103.59, 30.99],
    [103.6, 30.99],
    [103.6, 31],
    [103.59, 30.99],
  ]
  const border = { type: 'Feature', properties: { name: '甲村' }, geometry: { type: 'Polygon', coordinates: [ring] } }
  await page.route('**/border.json', (route) => route.fulfill({ json: border }))
  await openEditor(page, {
    isHideTreeLayer: true,
    isShowFeatureName: true,
    customHtml: TOOLBAR(['map_borderselect', 'map_point', 'map_end']),
  })
  await page.evaluate(() => (window as unknown as MapWindow).mapCtlExt.setPointSelectArea('/border.json'))
  await page.getByRole('button', { name: 'map_borderselect' }).click()
  await page.waitForTimeout(300)
  await page.touchscreen.tap(...(await pixelOf(page, [103.597, 30.993])))
  await expect
    .poll(async () => (await exported(page)).map((one) => one.Coordinates))
    .toEqual([`POLYGON((${ring.map((position) => position.join(' ')).join(',')}))`])

  await page.getByRole('button', { name: 'map_point' }).click()
  await page.touchscreen.tap(80, 300)
  await page.getByRole('button', { name: 'map_end' }).click()
  await page.keyboard.type('裂缝起点')
  await page.keyboard.press('Enter')
  await expect(page.locator('.feat-name')).toHaveText('裂缝起点')
  expect((await exported(page)).map((one) => one.FeatureName)).toContain('裂缝起点')
})

test('the user can select shapes by dragging a box, and the cut tool removes everything outside the allowed area', async ({
  page,
}) => {
  const line = { ...SQUARE, GeoType: 'LineString', Coordinates: 'LINESTRING(103.55 31.02,103.65 31.02)' }
  const circle = { ...SQUARE, GeoType: 'Circle', Coordinates: '0.002,103.6,30.97' }
  const outside = { ...SQUARE, GeoType: 'Point', Coordinates: 'POINT(103.9 31)' }
  await openEditor(page, {
    isHideTreeLayer: true,
    isShowEditTool: true,
    customHtml: TOOLBAR(['map_boxselect', 'map_cut']),
    vectorDataList: [SQUARE, line, circle, outside],
    boundWKT: ['POLYGON((103.58 30.95,103.6 30.95,103.6 31.03,103.58 31.03,103.58 30.95))'],
  })
  await page.getByRole('button', { name: 'map_boxselect' }).click()
  const [left, top] = await pixelOf(page, [103.588, 31.004])
  const [right, bottom] = await pixelOf(page, [103.603, 30.965])
  await page.mouse.move(left, top)
  await page.mouse.down()
  await page.mouse.move(right, bottom, { steps: 5 })
  await page.mouse.up()
  await expect(page.getByLabel('图形')).toHaveValue('矩形0,圆1')
  await page.getByRole('button', { name: '保存' }).click()

  await page.getByRole('button', { name: 'map_cut' }).click()
  await expect
    .poll(async () => (await exported(page)).map((one) => one.GeoType).sort())
    .toEqual(['LineString', 'Polygon', 'Polygon'])
  const cut = await exported(page)
  expect(cut.find((one) => one.GeoType === 'LineString')!.Coordinates).toBe('LINESTRING(103.58 31.02,103.6 31.02)')
  expect(cut.filter((one) => one.GeoType === 'Polygon').map((one) => [one.FillColor, one.LineColor])).toEqual([
    ['rgba(255,255,0,1)', 'rgb(0, 0, 255)'],
    ['rgba(255,255,0,1)', 'rgb(0, 0, 255)'],
  ])
})

test('while the user zooms, the map requests the counts of hazard points only once for each administrative level', async ({
  page,
}) => {
  await page.goto('/tests/harness/map.html')
  await page.evaluate(async () => {
    const mapWindow = window as unknown as MapWindow
    mapWindow.calls = []
    await mapWindow.m.editor({
      zoom: 4,
      isHideTreeLayer: true,
      zoomEvent(zoom, XZJB, extent, addMarkerCluster) {
        mapWindow.calls.push([Math.round(zoom), XZJB, extent?.length ?? 0])
        addMarkerCluster([{ location: [103.6, 31], dataCount: 12 }])
      },
    })
  })
  const calls = () => page.evaluate(() => (window as unknown as MapWindow).calls)
  const zoom = async (...levels: number[]) => {
    await page.evaluate((all) => {
      const view = (window as unknown as MapWindow).map.getView()
      all.forEach((level) => view.setZoom(level))
    }, levels)
    await page.waitForTimeout(250)
  }
  await zoom(1, 3, 6)
  await expect.poll(calls).toEqual([[6, '区', 0]])
  await zoom(7)
  await zoom(8, 9)
  await page.evaluate(() => (window as unknown as MapWindow).map.getView().setCenter([110, 31]))
  await expect.poll(calls).toEqual([
    [6, '区', 0],
    [9, '数据', 4],
    [9, '数据', 4],
  ])
  const bubbles = await page.evaluate(
    () => (window as unknown as MapWindow).map.getAllLayers().filter((layer) => layer.getZIndex() === 70000).length,
  )
  expect(bubbles).toBe(1)
})

test('the user can hide a map layer in the layer tree, but not add a second layer with the same name', async ({
  page,
}) => {
  await page.setViewportSize({ width: 900, height: 700 })
  await openEditor(page, {})
  const visible = (name: string) =>
    page.evaluate(
      (wanted) =>
        (window as unknown as MapWindow).map
          .getAllLayers()
          .filter((layer) => layer.get('name') === wanted)
          .map((layer) => layer.getVisible()),
      name,
    )
  await page.getByLabel('底图注记').uncheck()
  expect(await visible('zjLayer')).toEqual([false])

  const add = async (name: string) => {
    await page.getByRole('button', { name: '添加图层' }).click()
    await page.getByLabel('服务key名称：').fill(name)
    await page.getByLabel('服务地址：').fill('/Vorandel.Server/Service/GIS/gis.ashx')
    await page.getByLabel('零级大小：').fill('36')
    await page.getByLabel('图层透明度：').fill('1.7')
    await page.getByRole('button', { name: '确定' }).click()
  }
  await add('县界')
  expect(await visible('县界')).toEqual([true])
  await add('县界')
  await expect(page.getByLabel('服务key名称：')).toHaveValue('命名重复，请重设图层名称！')
  expect(await visible('县界')).toEqual([true])
})

test('the map kit measures a distance, and returns the corners of a rectangle in the order in which they were drawn', async ({
  page,
}) => {
  await page.goto('/tests/harness/map.html')
  await page.evaluate(() => (window as unknown as MapWindow).m.kit())
  await page.waitForFunction(() => (window as unknown as MapWindow).map.isRendered())
  await page.evaluate(() => (window as unknown as MapWindow).tool.aboutDraw.surveyDistance())
  const tap = async (position: [number, number]) => {
    await page.touchscreen.tap(...(await pixelOf(page, position)))
    // Wait: two taps in quick succession would end the drawing.
    await page.waitForTimeout(350)
  }
  await tap([103.59, 31])
  await tap([103.6, 31])
  await tap([103.6, 31.01])
  await tap([103.6, 31.01])
  const labels = () => page.locator('.tooltip-static').allTextContents()
  await expect.poll(async () => (await labels()).sort()).toEqual(['2.07 km', '954.19 m', '起点'])

  const read = () => page.evaluate(() => (window as unknown as MapWindow).tool.aboutDraw.getCoordinateInfo())
  await page.evaluate(() => (window as unknown as MapWindow).tool.aboutDraw.rectangle())
  expect(await read()).toBeUndefined()
  for (const [from, to] of [
    [
      [103.59, 31.01],
      [103.61, 30.99],
    ],
    [
      [103.61, 30.99],
      [103.595, 31.005],
    ],
  ] as [[number, number], [number, number]][]) {
    await tap(from)
    await tap(to)
    const info = (await read()) as { xlist: string; ylist: string }
    const rounded = (text: string) => text.split(',').map((degrees) => Number(Number(degrees).toFixed(3)))
    expect(rounded(info.xlist)).toEqual([from[0], to[0]])
    expect(rounded(info.ylist)).toEqual([from[1], to[1]])
  }
})

test('a tap on a map marker calls the function that the page has set for this marker', async ({ page }) => {
  await page.goto('/tests/harness/map.html')
  await page.evaluate(async () => {
    const mapWindow = window as unknown as MapWindow
    await mapWindow.m.kit()
    mapWindow.calls = []
    const backFun = (...all: unknown[]) => mapWindow.calls.push(all)
    const markers = mapWindow.tool.aboutFeature
    mapWindow.addMark(markers, [{ lonlat: ['103.62', '31.02'], name: 'old' }])
    mapWindow.addMark(markers, [{ lonlat: ['103.6', '31'], name: 'markname3', id: 7, values: { i: 3, backFun } }])

    document.body.insertAdjacentHTML(
      'beforeend',
      `<div style="position:fixed;top:60px;left:45px"><div class="Map-Table-TopTd-layer">
        <a id="IndexLeft-Gislayer">GIS图层</a></div></div>`,
    )
    const leaf = (id: string) => ({ id, text: id, checked: false })
    mapWindow.tool.aboutLayer.addGisTree('ground', {
      TreeJson: JSON.stringify([{ id: 'g', text: '基础地理', checked: false, children: [leaf('公路'), leaf('水系')] }]),
      GlobeEntitys: ['公路', '水系'].map((LayerService) => ({
        LayerService,
        LayerUrl: '/Vorandel.Server/Service/GIS/gis.ashx',
      })),
    })
  })
  await page.waitForFunction(() => (window as unknown as MapWindow).map.isRendered())
  await page.touchscreen.tap(...(await pixelOf(page, [103.6, 31])))
  const calls = () => page.evaluate(() => (window as unknown as MapWindow).calls)
  await expect.poll(calls).toEqual([[3, [103.6, 31], undefined]])
  await page.evaluate(() => (window as unknown as MapWindow).tool.aboutFeature.removeMarkerById('7'))
  await page.touchscreen.tap(...(await pixelOf(page, [103.6, 31])))

  const overlays = () =>
    page.evaluate(() =>
      (window as unknown as MapWindow).map
        .getAllLayers()
        .filter((layer) => layer.getZIndex() === 99)
        .map((layer) => layer.get('name')),
    )
  await page.getByText('GIS图层').click()
  await page.getByText('基础地理').locator('input').check()
  await page.locator('summary').click({ position: { x: 3, y: 10 } })
  expect(await overlays()).toEqual(['公路', '水系'])
  await page.getByLabel('水系').uncheck()
  expect(await overlays()).toEqual(['公路'])
  expect(await calls()).toHaveLength(1)
})

test('the bottom sheet follows the finger, and reports taps and swipes as different gestures', async ({ page }) => {
  await page.goto('/tests/harness/map.html')
  await page.evaluate(() => (window as unknown as MapWindow).m.sheet())
  await hears(page)
  const top = () => page.locator('.bottom-sheet').evaluate((sheet) => parseInt(sheet.style.top))
  expect(await top()).toBe(468)
  await drag(page, way({ x: 50, y: 515 }, 0, -215))
  expect(await top()).toBe(80)
  await page.waitForTimeout(250)
  await drag(page, way({ x: 50, y: 110 }, 0, 640))
  expect(await top()).toBe(739)
  await page.getByRole('button', { name: '点击展开更多' }).click()
  expect(await top()).toBe(468)
  await page.waitForTimeout(250)
  await page.getByText('列表').tap()
  await drag(page, way({ x: 150, y: 500 }, -30, 0))
  expect(await page.evaluate(() => (window as unknown as MapWindow).log)).toEqual(['swipeup', 'tap', 'swipeleft'])
})
