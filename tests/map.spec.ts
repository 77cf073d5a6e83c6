/*
 * Drives the map pages that the app shows in an iframe, and checks how users pick a position,
 * switch base maps, and draw ranges that are saved on the server or in the phone database. Every
 * test opens its map through `openMap`, which loads a harness page and returns the frame once the
 * map is rendered; `openRanges` adds a user and a hazard point to that. Results are read from the
 * map in the frame, from `window.m` in the harness page, or from the stored rows. Taps use page
 * coordinates, which start 48 pixels above the map, so conversions add or subtract 48.
 */
import type { Frame, Page } from '@playwright/test'
import sqlite3InitModule from '@sqlite.org/sqlite-wasm'
import { openSession } from '../backend/client'
import { readTileColourAt as drawnAt, PUBLIC_SERVICE_GRID } from '../backend/families/tiles'
import { settings } from '../backend/settings'
import type { VectorEditor } from '../src/map/editor/editor'
import { PUBLIC_GRID, fillTileTemplate, publicTileUrl, storedTilePathTemplate, tileAt } from '../src/map/tiles/address'
import type { FrameWithBridge, Database, Row, Webviews } from '../src/platform/types'
import { demoPassword } from '../backend/seed/accounts'
import { expectColour } from './colours'
import { expect, hears, test } from './fixture'

type OlMap = ReturnType<VectorEditor['getMap']>
/**
 * `map` and `mapCtlExt` exist in the window of the iframe, but `m` exists in the harness page. The
 * compiler sees one `Window` with all three, so it does not notice when a function is evaluated in
 * the wrong one.
 */
declare global {
  interface Window {
    map: OlMap
    mapCtlExt: VectorEditor
    m: {
      open(name: string, id: string, extras: object): Promise<void>
      webviews: Webviews
      database: Database
      initDataBase(): void
    }
  }
}

const AREA = 'POLYGON((103.42 30.74,103.79 30.74,103.79 31.37,103.42 31.37,103.42 30.74))'

/** Opens a local web page in its web view, and waits until its map is drawn. */
async function openMap(page: Page, name: string, id: string, extras: object, local = false): Promise<Frame> {
  // Loading the harness again discards everything that the previous map held in memory. A test
  // that opens a map twice therefore sees what was really stored.
  await page.goto('/tests/harness/map.html')
  // The database has to be set up before the map opens, because an offline map works with it from
  // the start.
  if (local) await page.evaluate(() => window.m.initDataBase())
  await page.evaluate(([n, i, e]) => window.m.open(n, i, e), [name, id, extras] as const)
  const frame = await (await page.waitForSelector('iframe')).contentFrame()
  // The `?.` is needed because the frame can exist before its script has created the map.
  await frame!.waitForFunction(() => window.map?.isRendered())
  await hears(page)
  return frame!
}

/** Waits until all tiles of the base map are drawn, and returns the colour at a position. */
function colourAt(frame: Frame, at: [number, number], zoom: number, container = '.mapDiv') {
  return frame.evaluate(
    async ([position, level, selector]) => {
      const { map } = window
      map.getView().setCenter(position)
      map.getView().setZoom(level)
      // Listen before rendering, so that the event can't be missed. The explicit `render()`
      // matters when centre and zoom are the same as before: a map at rest would draw nothing, and
      // the promise would stay pending.
      await new Promise((done) => {
        map.once('rendercomplete', done)
        map.render()
      })
      const canvas = document.querySelector<HTMLCanvasElement>(`${selector} .ol-layers canvas`)!
      const [x, y] = map.getPixelFromCoordinate(position) as [number, number]
      // The canvas can have more pixels than the map has CSS pixels. With a canvas width of 1080
      // and a map width of 360 the ratio is 3, and the map pixel (100, 200) is read at (300, 600).
      const ratio = canvas.width / map.getSize()![0]!
      return [...canvas.getContext('2d')!.getImageData(x * ratio, y * ratio, 1, 1).data]
    },
    [at, zoom, container] as const,
  )
}

test('the map for picking a position returns the last position that the user tapped, with six decimals', async ({
  page,
}) => {
  const frame = await openMap(page, 'mapSelect', 'mapSelectId', { preload: { wkt: AREA } })
  // The picked position is read from the options of the web view in the harness page, which is
  // where the map hands its result to the app.
  const picked = () => page.evaluate(() => window.m.webviews.byId('mapSelectId')!.options.lonlat)
  expect(await picked()).toBeUndefined()

  await page.touchscreen.tap(100, 300)
  await expect.poll(picked).toEqual([expect.stringMatching(/^10\d\.\d{6}$/), expect.stringMatching(/^3\d\.\d{6}$/)])
  const first = await picked()
  await page.touchscreen.tap(250, 500)
  // Wait until the second tap has replaced the first position, or the comparison below could read
  // the old one.
  await expect.poll(picked).not.toEqual(first)

  // The tap at y = 500 on the page is at y = 452 on the map.
  const shown = await frame.evaluate(() => window.map.getCoordinateFromPixel([250, 500 - 48]))
  expect(await picked()).toEqual(shown.map((degrees) => degrees.toFixed(6)))
})

test('the map for picking a position opens on the area of the user, or on the position of the record', async ({
  page,
}) => {
  // The text lists west, south, east and north. The expected centre is the middle: (102 + 102.6) /
  // 2 = 102.3 and (27.6 + 28.2) / 2 = 27.9.
  const preload = { areaExtend: '102,27.6,102.6,28.2' }
  // The second case has both an area and a position, and the position wins.
  for (const [extras, centre] of [
    [{ preload }, [102.3, 27.9]],
    [{ preload, at: [103.6, 31] }, [103.6, 31]],
  ] as const) {
    const frame = await openMap(page, 'mapSelect', 'mapSelectId', extras)
    const shown = await frame.evaluate(() => window.map.getView().getCenter()!)
    expect(shown.map((degrees) => Number(degrees.toFixed(4)))).toEqual(centre)
  }
})

test('the "定位" (locate) button centres the map on the current position of the phone, and selects this position', async ({
  page,
  context,
}) => {
  // The permission and the position must be set before the button is pressed, because the page
  // then asks the browser for them.
  await context.grantPermissions(['geolocation'])
  await context.setGeolocation({ longitude: 103.61, latitude: 30.95 })
  const frame = await openMap(page, 'mapSelect', 'mapSelectId', { preload: {} })
  await page.frameLocator('iframe').getByRole('button', { name: '定位' }).click()
  const view = () => frame.evaluate(() => [...window.map.getView().getCenter()!, window.map.getView().getZoom()!])
  await expect.poll(async () => (await view()).map((n) => Number(n.toFixed(4)))).toEqual([103.61, 30.95, 8])
  const picked = () => page.evaluate(() => window.m.webviews.byId('mapSelectId')!.options.lonlat)
  // The position is stored as text with six decimals, so 103.61 becomes `103.610000`.
  expect(await picked()).toEqual(['103.610000', '30.950000'])
})

test('each base map shows the correct tiles at the correct positions, without layers of the other base maps', async ({
  page,
}) => {
  const frame = await openMap(page, 'mapSelect', 'mapSelectId', { preload: {} })
  // Lists the base map layers by name. A layer without a name is tested as the text `undefined`,
  // and drops out. After each switch exactly two names must remain, so a layer left over from the
  // previous base map makes the test fail.
  const names = () =>
    frame.evaluate(() =>
      window.map
        .getLayers()
        .getArray()
        .map((layer) => layer.get('name'))
        .filter((name) => /Layer$/.test(name) && /base|zj/.test(name)),
    )
  // Compare the map with the picture that the stand-in draws, at five positions: an island, the strait behind the
  // island, the mainland, the open sea, and the other side of the world.
  for (const [at, zoom] of [
    [[109.8, 19.2], 4],
    [[109.9, 20.12], 4],
    [[110.05, 20.9], 5],
    [[112.3, 20.1], 3],
    [[-59.3, -12.1], 2],
  ] as [[number, number], number][])
    expectColour([await colourAt(frame, at, zoom)], await drawnAt(at, zoom), `${at}`)

  const ui = page.frameLocator('iframe')
  await ui.getByRole('button', { name: '图层切换' }).click()
  // Imagery comes twice, so that the test also covers the return to a base map that was shown
  // before.
  for (const [name, look] of [
    ['全国天地图影像', 'imagery'],
    ['全国天地图地图', 'map'],
    ['全国天地图影像', 'imagery'],
  ] as const) {
    await ui.getByRole('button', { name }).click()
    expect(await names()).toEqual(['baseLayer', 'zjLayer'])
    expectColour([await colourAt(frame, [104.3, 30.2], 4)], await drawnAt([104.3, 30.2], 4, { look }), name)
  }
})

test('offline, the user can select a downloaded map as the base map, and delete it', async ({ page }) => {
  const frame = await openMap(page, 'mapSelect', 'mapSelectId', { preload: {} })
  const centre: [number, number] = [104.3, 30.2]
  const tile = tileAt(PUBLIC_GRID, 8, centre)
  // Runs in the frame because the file storage is reached through the bridge on the iframe
  // element. It downloads the picture and writes it to the given path.
  const store = (path: string, url: string) =>
    frame.evaluate(
      async ([to, from]) => {
        const { files } = (window.frameElement as FrameWithBridge).bridge!
        await files.write(to, await (await fetch(from)).blob())
      },
      [path, url] as const,
    )
  // Puts a single tile in place, as if the map had been downloaded. The file path and the address
  // write the tile numbers differently, padded and plain, but both are filled from the same
  // `tile`.
  await store(
    fillTileTemplate(storedTilePathTemplate('_doc/offLineMap/都江堰/vec', 'png'), tile, 'padded'),
    fillTileTemplate(publicTileUrl('/tiles/DataServer', 'vec_c', settings.tileKey), tile, 'plain'),
  )
  await page.reload()
  const reopened = await openMap(page, 'mapSelect', 'mapSelectId', { preload: {} })
  // Block the tiles after the one above has been fetched. From here on, the picture of the
  // downloaded map can't come from the server.
  await page.context().route('**/tiles/**', (route) => route.abort())
  const ui = page.frameLocator('iframe')
  await ui.getByRole('button', { name: '图层切换' }).click()
  await ui.getByRole('button', { name: '都江堰' }).click()
  // Closes the list of layers. The click goes to the corner of the shade, so that it does not hit
  // the list itself.
  await ui.locator('.layer-shade').click({ position: { x: 5, y: 5 } })
  // Repeats the reading until the stored file is drawn. The view has zoom 4, but the expected
  // colour is taken at level 8 of the public grid, because that is the level of the stored tile.
  await expect(async () =>
    expectColour([await colourAt(reopened, centre, 4)], await drawnAt(centre, 8, { grid: PUBLIC_SERVICE_GRID })),
  ).toPass()
  await hears(page)
  await page.touchscreen.tap(100, 300)
  await expect
    .poll(() => page.evaluate(() => window.m.webviews.byId('mapSelectId')!.options.lonlat))
    .toEqual([expect.stringMatching(/^10\d\.\d{6}$/), expect.stringMatching(/^3\d\.\d{6}$/)])

  await ui.getByRole('button', { name: '图层切换' }).click()
  await ui.getByRole('button', { name: '删除' }).click()
  // The question appears in the harness page and not in the iframe, hence `page` instead of `ui`.
  await page.getByRole('button', { name: '确定' }).click()
  await expect(page.getByText('删除成功！')).toBeVisible()
  await expect(ui.getByRole('button', { name: '都江堰' })).toHaveCount(0)
  // The app selects another base map instead of the deleted map.
  await expect(ui.locator('.base-maps .chosen')).toHaveCount(1)
})

// ---- Ranges: the areas of a hazard point that users draw on the map

const POINT = {
  UNIFIEDCODE: '510181010001',
  DISASTERNAME: '后山滑坡',
  DISASTERTYPE: '滑坡',
  LONGITUDE: '103.6',
  LATITUDE: '31.0',
}
/**
 * A triangle whose first corner is repeated at the end to close the ring. Its right angle is at
 * (103.6, 30.99), and the middle of its bounding box, (103.595, 30.995), lies on the long side.
 */
const SHAPE = {
  FeatureName: '',
  Coordinates: 'POLYGON((103.59 30.99,103.6 30.99,103.6 31,103.59 30.99))',
  GeoType: 'Polygon',
  lineType: 'solid' as const,
  FillColor: 'rgba(255,0,0,0.8)',
  LineColor: 'rgba(255,0,0,0.8)',
  LineWidth: 2,
}
/**
 * Rows that are seeded with this layer and with `SJLYID` 'c1', the `Code` in `openRanges`, appear
 * on the map as its stored shapes.
 */
const LAYERID = '1bdad8b0-a2d8-46f7-afb8-1c732f91194c'

/**
 * Opens the drawing map for `POINT`, online unless `more` says otherwise: it is spread last, so
 * its `loginflag` replaces the default. Without a login, `openMap` also sets up the phone
 * database. `drawn` counts the shapes anew at each call, so it can be polled.
 */
async function openRanges(page: Page, origin: string, more: { loginflag?: boolean } = {}) {
  const { userInfo } = (await openSession(origin, 'diaocha', demoPassword, '')) as { userInfo: Row }
  const preload = { userInfo, Code: 'c1', Type: 7, isEdit: true, loginflag: true, rowData: POINT, ...more }
  const frame = await openMap(page, 'mapDraw', 'mapDrawId', { preload }, !preload.loginflag)
  return { frame, ui: page.frameLocator('iframe'), drawn: async () => (await extents(frame)).length }
}
/** The extent of each drawn shape. */
const extents = (frame: Frame) =>
  frame.evaluate(() => {
    // Shapes are found through the layer's name. A shape that is still being drawn is not in this
    // source, so it does not count until it is finished.
    const layer = window.map.getAllLayers().find((one) => one.get('name') === 'drawLayer')!
    const source = layer.getSource() as unknown as { getFeatures(): { getGeometry(): { getExtent(): number[] } }[] }
    return source.getFeatures().map((feature) => feature.getGeometry().getExtent())
  })

/**
 * Positions on the page. On the map they are 48 pixels higher: (100, 330) becomes (100, 282).
 */
const CORNERS = [
  [100, 330],
  [210, 340],
  [190, 460],
] as const
/**
 * Leaves the polygon unfinished after three corners. The tests then either press the button that
 * finishes it or save directly, which finishes it too.
 */
async function drawPolygon(page: Page) {
  await page.frameLocator('iframe').getByRole('button', { name: '多边形' }).click()
  for (const [x, y] of CORNERS) await page.touchscreen.tap(x, y)
}

test('the range of a hazard point that a user draws on the map is saved, and shown when the map is opened again', async ({
  page,
  server,
}) => {
  const { ui, frame } = await openRanges(page, server.origin)
  await drawPolygon(page)
  await expect(ui.getByRole('status')).toHaveText('单击确定至少三个点，双击完成或移到开始点单击完成')
  await expect(ui.locator('.tooltip-measure')).toHaveText(/^0\.\d+ km²$/)
  await ui.getByRole('button', { name: '结束画图' }).click()
  // Convert the corners while the map still has the view in which they were tapped.
  const expected = await frame.evaluate(
    (corners) => corners.map(([x, y]) => window.map.getCoordinateFromPixel([x, y - 48]).join(' ')),
    CORNERS,
  )
  // The server creates the record, but the response is lost. The next save finds out that the record exists.
  await page.route(/SaveFormSH/, async (route) => {
    await route.fetch()
    await route.abort()
  })
  await ui.getByRole('button', { name: '保存' }).click()
  await expect(page.locator('.messages')).toContainText(/保存失败！.*不确定是否成功/)
  await page.unroute(/SaveFormSH/)
  await ui.getByRole('button', { name: '保存' }).click()
  await expect(page.getByText('保存成功！')).toBeVisible()
  const rows = () => server.store.rows('SPATIALINFO_HISTORY').filter((row) => row.SJLYID === 'c1')
  const [polygon] = JSON.parse(rows()[0]!.BOUNDARY) as (typeof SHAPE)[]
  // Three taps give four positions, because the first corner is repeated to close the ring.
  expect(polygon!.Coordinates).toBe(`POLYGON((${[...expected, expected[0]].join(',')}))`)

  // Another save changes this record, and does not create a second one.
  await drawPolygon(page)
  await ui.getByRole('button', { name: '保存' }).click()
  // Polls the stored row and not the message, since the message of the previous save could still
  // be visible.
  await expect.poll(() => JSON.parse(rows()[0]!.BOUNDARY).length).toBe(2)
  expect(rows()).toHaveLength(1)

  const reopened = await openRanges(page, server.origin)
  await expect.poll(reopened.drawn).toBe(2)
})

test("the user can move and delete a drawn shape, but can't select it while drawing another shape", async ({
  page,
  server,
}) => {
  server.store.rows('SPATIALINFO_HISTORY').push({
    GUID: 'g1',
    SJLYID: 'c1',
    LAYERID,
    BOUNDARY: JSON.stringify([SHAPE]),
  })
  const { ui, frame, drawn } = await openRanges(page, server.origin)
  await expect.poll(drawn).toBe(1)
  // Wait until the map has moved to the hazard point. Then move the map so that the whole shape is visible.
  await expect.poll(() => frame.evaluate(() => window.map.getView().getAnimating())).toBe(false)
  await frame.evaluate(() => window.map.getView().animate({ center: [103.597, 30.993], duration: 0 }))
  // Converts a map position to a position on the page, where the map starts at y = 48. Call it
  // again after the map has moved, because earlier results no longer fit.
  const pixel = (at: number[]) =>
    frame.evaluate((position) => {
      const [x, y] = window.map.getPixelFromCoordinate(position) as [number, number]
      return { x, y: y + 48 }
    }, at)
  const extent = () => extents(frame)

  const inside = await pixel([103.597, 30.993])
  // With the drawing tool active, the tap inside the shape sets a corner and must not select the
  // shape. Ending the drawing after this single corner leaves no new shape, so the extents are the
  // same as before.
  await ui.getByRole('button', { name: '多边形' }).click()
  const before = await extent()
  await page.touchscreen.tap(inside.x, inside.y)
  await expect(ui.getByTitle('删除要素')).toBeHidden()
  await ui.getByRole('button', { name: '结束绘画' }).click()
  expect(await extent()).toEqual(before)

  // A tap slightly beside the shape selects it too.
  const corner = await pixel([103.6, 30.99])
  await page.touchscreen.tap(corner.x + 6, corner.y)
  await page.waitForTimeout(400)
  await expect(ui.getByTitle('删除要素')).toBeVisible()
  // The handle for moving is in the middle of the shape's bounding box.
  await expect(async () => {
    // A failed attempt can have cleared the selection or moved the map. Each attempt therefore
    // selects the shape again if necessary, and calculates the positions anew.
    if (await ui.getByTitle('删除要素').isHidden()) {
      const { x, y } = await pixel([103.6, 30.99])
      await page.touchscreen.tap(x, y)
      await page.waitForTimeout(400)
    }
    const middle = await pixel([103.595, 30.995])
    await page.mouse.move(middle.x, middle.y)
    await page.mouse.down()
    await page.mouse.move(middle.x + 30, middle.y + 40, { steps: 4 })
    await page.mouse.up()
    // If the icon of the handle was not loaded yet, the drag has moved the map and not the shape. Then drag again.
    expect(await extent()).not.toEqual(before)
  }).toPass()

  await ui.getByTitle('删除要素').click()
  await expect.poll(drawn).toBe(0)
  await ui.getByRole('button', { name: '保存' }).click()
  // The row stays and gets an empty list. Deleting the last shape does not delete the record.
  await expect.poll(() => server.store.find('SPATIALINFO_HISTORY', 'GUID', 'g1')?.BOUNDARY).toBe('[]')
})

test('a tap on the map does not press a button that appears under the finger during this tap', async ({
  page,
  server,
}) => {
  const { ui, frame, drawn } = await openRanges(page, server.origin)
  await expect(ui.getByRole('button', { name: '保存' })).toBeEnabled()
  // The first shape serves to find out where the button appears, which the test needs for the
  // second shape.
  await drawPolygon(page)
  const finish = ui.getByRole('button', { name: '结束画图' })
  const box = (await finish.boundingBox())!
  await finish.click()
  expect(await drawn()).toBe(1)

  // The user taps the third corner of a shape exactly where the button appears after this tap.
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  await ui.getByRole('button', { name: '多边形' }).click()
  await page.touchscreen.tap(60, 300)
  await page.touchscreen.tap(x + 20, 400)
  await page.touchscreen.tap(x, y)
  await expect(finish).toBeVisible()
  // Leaves time for a click that the browser sends after the tap. If it reached the button, the
  // second shape would be finished and the count would already be 2.
  await page.waitForTimeout(400)
  expect(await drawn()).toBe(1)
  await finish.click()
  expect(await drawn()).toBe(2)

  // A tap selects a tall shape, and the delete button appears under the finger. The tap must not delete the shape.
  await frame.evaluate((shape) => {
    const [width, height] = window.map.getSize() as [number, number]
    const corner = (x: number, y: number) => window.map.getCoordinateFromPixel([x, y]).join(' ')
    const [left, right, low] = [width * 0.25, width * 0.5, height - 120]
    const ring = [corner(left, 250), corner(right, 250), corner(right, low), corner(left, low), corner(left, 250)]
    // `true` makes the new shape replace the two drawn ones, which is why the count below is 1.
    window.mapCtlExt.addDrawDataFeatrues([{ ...shape, Coordinates: `POLYGON((${ring.join()}))` }], true)
  }, SHAPE)
  // On the map this is (165, 547). It is inside the shape if the map is between 330 and 660 pixels
  // wide and at least 667 high.
  await page.touchscreen.tap(165, 595)
  await expect(ui.getByTitle('删除要素')).toBeVisible()
  await page.waitForTimeout(400)
  expect(await drawn()).toBe(1)
  await ui.getByTitle('删除要素').tap()
  await expect.poll(drawn).toBe(0)
})

test('shapes that the user has drawn on the map are not lost if a save fails', async ({ page, server }) => {
  // The closing brackets are missing, so the map can't draw this entry. A save must keep it
  // nevertheless.
  const unreadable = { GeoType: 'Polygon', Coordinates: 'POLYGON((1 2' }
  const store = (GUID: string, list: unknown[]) =>
    server.store.rows('SPATIALINFO_HISTORY').push({ GUID, SJLYID: 'c1', LAYERID, BOUNDARY: JSON.stringify(list) })
  store('g1', [SHAPE, unreadable])
  store('g2', [SHAPE])
  const stored = (GUID: string) => JSON.parse(server.store.find('SPATIALINFO_HISTORY', 'GUID', GUID)!.BOUNDARY)
  server.fail('GetDataLayer', { status: 500, times: 2 })

  const { ui, drawn } = await openRanges(page, server.origin)
  await page.getByRole('button', { name: '确定' }).click()
  // As long as the stored shapes are not loaded, there is no button for saving, so a save can't
  // replace rows whose content the map does not know.
  await expect(ui.getByRole('button', { name: '保存' })).toHaveCount(0)
  await ui.getByRole('button', { name: '重新加载' }).click()
  // One shape from each row. The unreadable entry is not drawn.
  await expect.poll(drawn).toBe(2)

  await drawPolygon(page)
  server.fail('SaveFormSH', { status: 500, times: 1 })
  await ui.getByRole('button', { name: '保存' }).click()
  await expect(page.locator('.messages')).toContainText('保存失败！')
  expect(await drawn()).toBe(3)
  // Switching to another range would discard the unsaved shape, so the app asks first, and all
  // three shapes stay when the user continues drawing.
  await ui.getByRole('checkbox', { name: '威胁范围' }).click()
  await page.getByRole('button', { name: '继续画图' }).click()
  expect(await drawn()).toBe(3)

  await ui.getByRole('button', { name: '保存' }).click()
  await expect(page.getByText('保存成功！')).toBeVisible()
  // 'g1' now holds its own shape, the unreadable entry and the new shape. 'g2' keeps its one
  // shape, so the shapes of the two rows are not mixed.
  expect(stored('g1')).toHaveLength(3)
  expect(stored('g1')).toContainEqual(unreadable)
  expect(stored('g2')).toEqual([SHAPE])

  // After the successful save nothing is unsaved, so the same switch works without a question and
  // shows the other range, which is empty.
  await ui.getByRole('checkbox', { name: '威胁范围' }).click()
  await expect.poll(drawn).toBe(0)
  await expect(ui.getByRole('checkbox', { name: '威胁范围' })).toBeChecked()
})

test('the app asks the user before the back key discards an unsaved drawing', async ({ page, server }) => {
  const { ui } = await openRanges(page, server.origin)
  await expect(ui.getByRole('button', { name: '保存' })).toBeEnabled()
  await drawPolygon(page)
  await page.goBack()
  await page.getByRole('button', { name: '继续画图' }).click()
  await expect(ui.getByRole('button', { name: '保存' })).toBeVisible()
  await page.goBack()
  await page.getByRole('button', { name: '不保存' }).click()
  await expect(page.locator('iframe')).toHaveCount(0)

  await openRanges(page, server.origin)
  await expect(ui.getByRole('button', { name: '保存' })).toBeEnabled()
  // A tap without a drawing tool changes nothing. The back key must then close the map at once; a
  // question would keep the iframe open and fail the test.
  await page.touchscreen.tap(100, 300)
  await page.goBack()
  await expect(page.locator('iframe')).toHaveCount(0)
})

test('offline, the range that a user draws for a hazard point is saved in the phone database', async ({
  page,
  server,
}) => {
  const sqlite3 = await sqlite3InitModule()
  const db = new sqlite3.oo1.DB(':memory:')
  // The database that the app gets instead of its own file. It contains the hazard point with
  // `ISUPLOAD` '2', but no table for ranges, although the test reads one after the save.
  db.exec(`create table shipped_complete (x); insert into shipped_complete values (1);
    create table tbl_hazardbasicinfo (GUID text, UNIFIEDCODE text, ISUPLOAD text);
    insert into tbl_hazardbasicinfo values ('p', '${POINT.UNIFIEDCODE}', '2')`)
  const body = Buffer.from(sqlite3.capi.sqlite3_js_db_export(db.pointer!))
  // Must be in place before `openRanges`, which sets up the database of the app.
  await page.context().route('**/uni_name.db', (route) => route.fulfill({ body }))
  const rows = async (table: string) => {
    const ran = await page.evaluate((name) => window.m.database.run({ sql: `select * from ${name}` }), table)
    // A failed query gives an empty list, so a missing table looks like an empty one. The checks
    // below still fail then, because they expect a row.
    return ran.ok ? ran.rows : []
  }
  const offline = { loginflag: false }

  const { ui } = await openRanges(page, server.origin, offline)
  await drawPolygon(page)
  await ui.getByRole('button', { name: '保存' }).click()
  await expect(page.getByText('范围表新增成功！')).toBeVisible()
  const [row] = await rows('tbl_spatialinfo_history')
  expect(row).toMatchObject({ SUBCODE: POINT.UNIFIEDCODE, SPATIALNAME: '灾害体范围', ISUPLOAD: '1', DATASTATUS: '1' })
  // Saving a range also changes the record of its hazard point, from '2' to '3'.
  expect((await rows('tbl_hazardbasicinfo'))[0]).toMatchObject({ ISUPLOAD: '3' })

  const reopened = await openRanges(page, server.origin, offline)
  await expect.poll(reopened.drawn).toBe(1)
  await reopened.ui.getByRole('button', { name: '清除全部' }).click()
  await reopened.ui.getByRole('button', { name: '保存' }).click()
  await expect(page.getByText('范围表修改成功！')).toBeVisible()
  // Comparing the whole list shows that the second save changed the same row, emptied its shapes,
  // set `DATASTATUS` from '1' to '2', and left the other columns alone.
  expect(await rows('tbl_spatialinfo_history')).toEqual([{ ...row, BOUNDARY: '[]', DATASTATUS: '2' }])
  expect(server.calls('SPATIALINFO')).toEqual([])
})
