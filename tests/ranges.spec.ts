/*
 * Tests of the map on which users draw the ranges of a hazard point: its extent, the threatened area and the evacuation
 * routes.
 */
import type { Frame, Page } from '@playwright/test'
import type OlMap from 'ol/Map.js'
import type VectorLayer from 'ol/layer/Vector.js'
import type { RangeHostFunctions } from '../src/core/ranges'
import type { FrameWithBridge } from '../src/platform/types'
import { openSession } from '../backend/client'
import { demoPassword } from '../backend/seed/accounts'
import type { StandIn } from '../backend/server'
import { settings } from '../backend/settings'
import { expect, hears, test as base, type App } from './fixture'
import { answer, keptValues, localRows } from './forms'
import { createKillablePhone, type KillablePhone } from './killablePhone'

/**
 * Adds the fixture phone to the tests of this suite. Playwright sets up a fixture only for a test
 * that names it, so the other tests start no second browser. The code after use() runs when the
 * test ends, even if it failed, so phone.end() also cleans up after a failed expectation.
 */
const test = base.extend<{ phone: KillablePhone }>({
  phone: async ({ launchOptions }, use) => {
    const phone = createKillablePhone(launchOptions)
    await use(phone)
    await phone.end()
  },
})

type MapWindow = Window & { map: OlMap }
/**
 * Derives the type of the server fixture from the test function. For an overloaded function,
 * Parameters looks at the last signature, which has the test body as its third parameter. The
 * first parameter of that body is the object with the fixtures.
 */
type Server = Parameters<Parameters<typeof test>[2]>[0]['server']
/**
 * Leaves out pages with the attribute inert. Without this, a button such as 范围 on a page below the
 * current one could match too, and Playwright refuses to act on a locator with several matches.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
/**
 * Frame locators are strict: an action through view() or button() fails while two such iframes
 * exist. A test that opens a second map or reopens one therefore first waits until the earlier
 * iframe is gone.
 */
const view = (page: Page) => page.frameLocator('.webview iframe')
const button = (page: Page, name: string) => view(page).getByRole('button', { name, exact: true })

/**
 * Waits in three steps: for the iframe, for the global map to have rendered once, and for an
 * enabled save button. Most tests draw right after this, so they rely on the last step. A test
 * that holds back the saved shapes can't use this function, and waits only for the rendering.
 */
async function mapOf(page: Page): Promise<Frame> {
  const frame = (await (await page.waitForSelector('.webview iframe')).contentFrame())!
  // The global map does not exist until the script in the iframe has run. The optional chaining
  // then gives undefined, and waitForFunction tries again instead of failing.
  await frame.waitForFunction(() => (window as unknown as Partial<MapWindow>).map?.isRendered())
  await expect(button(page, '保存')).toBeEnabled()
  return frame
}
async function openRanges(page: Page, app: App) {
  await app.signIn('field')
  await app.open(PROJECTS)
  return openFirstPoint(page)
}
const PROJECTS = 'pages/application/dataCollection/selectXM'
/** Opens the map with the ranges of the first hazard point of a project. */
async function openFirstPoint(page: Page) {
  await top(page).getByText('都江堰市10万调查项目').click()
  await top(page).getByRole('listitem').first().getByRole('button', { name: '范围' }).click()
  return mapOf(page)
}
/**
 * Corners in pixels of the page, not in degrees. The first corner is not repeated at the end,
 * although the finished polygon does repeat it.
 */
const TRIANGLE = [
  [90, 300],
  [220, 320],
  [200, 450],
]
/**
 * Taps the corners but does not finish the shape. A test that needs a finished shape presses 结束画图,
 * chooses another tool or saves. With fewer than three corners, a save asks the user first.
 */
async function draw(page: Page, corners = TRIANGLE) {
  await button(page, '多边形').click()
  for (const [x, y] of corners) await page.touchscreen.tap(x!, y!)
}

test('the first tiles that the map loads show the area around its hazard point', async ({ page, app }) => {
  // The listener must be registered before the map opens, or the first requests would be missed.
  // The set keeps one entry per level: requests for levels 1 and 10 would give two entries and
  // fail the test. A matching URL without a level would add undefined, and fail it too.
  const levels = new Set<string | undefined>()
  page.on('request', (request) => {
    if (request.url().includes('Vorandel.Server')) levels.add(/L=(\d+)/.exec(request.url())?.[1])
  })
  await openRanges(page, app)
  expect([...levels]).toEqual(['10'])
})

for (const [width, height] of [
  [320, 533],
  [640, 320],
] as const)
  test(`on a screen of ${width} x ${height}, the drawing tools cover at most half of the map, and not the hazard point`, async ({
    page,
    app,
  }) => {
    await page.setViewportSize({ width, height })
    const frame = await openRanges(page, app)
    const map = view(page).locator('.ol-viewport').first()
    /** Position of the hazard point on the map, in pixels. */
    const point = () =>
      frame.evaluate(() => {
        // The code runs inside the iframe. Its frameElement is the iframe element in the app's
        // page, where the app attaches the bridge with the data of the point. The coordinates go
        // to OpenLayers as longitude first, then latitude, and Number() also accepts them as text.
        const { LONGITUDE, LATITUDE } = (window.frameElement as FrameWithBridge).bridge!.self.extras.preload.rowData
        return (window as unknown as MapWindow).map.getPixelFromCoordinate([Number(LONGITUDE), Number(LATITUDE)])
      })
    /**
     * Returns whether a tap reaches the map on at least half of the screen (`half`), and at the positions around the
     * hazard point (`around`). The hint text counts as an element that covers the map.
     */
    const free = async () => {
      // Asks for the position again on each call, because the map may move between two attempts of
      // the poll.
      const at = (await point()) as [number, number]
      return map.evaluate((_, [x, y]) => {
        // elementFromPoint skips elements with pointer-events: none. The hint must accept pointer
        // events here, or the map below it would count as free.
        document.querySelector<HTMLElement>('.mouse-tip')!.style.pointerEvents = 'auto'
        const isMap = (x: number, y: number) => document.elementFromPoint(x, y)?.tagName === 'CANVAS'
        let [all, open] = [0, 0]
        // Samples the centres of squares of 8 x 8 pixels. In a frame 320 pixels wide, x runs from
        // 4 to 316, which gives 40 columns. innerWidth and innerHeight are those of the iframe,
        // because the function runs there.
        for (let x = 4; x < innerWidth; x += 8)
          for (let y = 4; y < innerHeight; y += 8) {
            all++
            if (isMap(x, y)) open++
          }
        // Checks a cross of five positions: the point itself, and 50 pixels to the left, right,
        // top and bottom. For a position outside the frame, elementFromPoint returns null, which
        // counts as not free.
        const around = [-50, 0, 50].every((far) => isMap(x + far, y) && isMap(x, y + far))
        return { half: open / all >= 0.5, around }
      }, at)
    }
    await button(page, '多边形').click()
    const box = (await map.boundingBox())!
    // Offsets in pixels from the hazard point. The three corners form a small triangle around it,
    // so the tools are measured while a drawing is in progress at the very place that must stay
    // free.
    for (const [right, down] of [
      [-25, -20],
      [25, -20],
      [0, 25],
    ] as const) {
      const [x, y] = (await point()) as [number, number]
      // The position from OpenLayers is relative to the map, but a tap needs a position on the
      // page. The corner of the map's box is therefore added. The point is read again before each
      // tap, so a shift of the map does not displace the next corner.
      await page.touchscreen.tap(box.x + x + right, box.y + y + down)
    }
    await expect(button(page, '结束画图')).toBeVisible()
    await expect.poll(free).toEqual({ half: true, around: true })

    const tools = view(page).locator('.btn_item_list button')
    // all() does not wait for elements. Without this check of the count, the loop could run over
    // an empty list and the test would pass without measuring a button.
    await expect(tools).toHaveCount(9)
    for (const tool of await tools.all()) {
      // A trial click does the checks of a real click, for example that no other element covers
      // the button, but does not press it. The tool in use therefore stays the same during the
      // loop.
      await tool.click({ trial: true })
      const size = (await tool.boundingBox())!
      expect(Math.min(size.width, size.height)).toBeGreaterThanOrEqual(40)
    }
  })

test('on a small phone with text of double size, the user can reach the buttons for drawing and saving', async ({
  page,
  app,
}) => {
  await page.setViewportSize({ width: 320, height: 533 })
  // An init script runs in each new document, including the one in the iframe, so the large text
  // also applies to the map's buttons. It must be registered before the map opens. The script runs
  // before the document has a head, hence the wait for DOMContentLoaded.
  await page.addInitScript(() =>
    addEventListener('DOMContentLoaded', () => {
      const style = document.createElement('style')
      style.textContent = 'body * { -webkit-text-size-adjust: 200% !important }'
      document.head.append(style)
    }),
  )
  await openRanges(page, app)
  // Playwright scrolls to a button before it checks the click. A button that the user can reach
  // only by scrolling therefore passes, but one that stays covered does not.
  for (const name of ['多边形', '清除全部', '保存']) await button(page, name).click({ trial: true })
})

test('when the user rotates the phone, no button covers the hazard point on the map', async ({ page, app }) => {
  const frame = await openRanges(page, app)
  await page.setViewportSize({ width: 780, height: 360 })
  // Takes the centre of the view as the position of the hazard point, and checks the four
  // positions 50 pixels away from it. The poll repeats this, because the map needs a moment to
  // adapt to the new size.
  const isFree = () =>
    frame.evaluate(() => {
      const { map } = window as unknown as MapWindow
      const [x, y] = map.getPixelFromCoordinate(map.getView().getCenter()!) as [number, number]
      const far = [-50, 50].flatMap((by) => [
        document.elementFromPoint(x + by, y),
        document.elementFromPoint(x, y + by),
      ])
      return far.every((one) => one?.tagName === 'CANVAS')
    })
  await expect.poll(isFree).toBe(true)
})

test('after saving a drawn shape, the user can select the shape with a tap', async ({ page, app }) => {
  const frame = await openRanges(page, app)
  await draw(page)
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！')).toBeVisible()
  // This position lies inside TRIANGLE. At x = 170, the upper edge is at about y = 312 and the
  // lower edge at about y = 409, so y = 345 hits the area and not an edge or a corner.
  await page.touchscreen.tap(170, 345)
  await expect(view(page).getByTitle('删除要素')).toBeVisible()
  // The save must not smooth the shape.
  const corners = await frame.evaluate(() => {
    const layer = (window as unknown as MapWindow).map.getAllLayers().find((one) => one.get('name') === 'drawLayer')
    const [shape] = (layer as VectorLayer).getSource()!.getFeatures()
    return (shape!.getGeometry() as unknown as { getCoordinates(): unknown[][] }).getCoordinates()[0]!.length
  })
  // A polygon in OpenLayers repeats its first corner at the end, so three drawn corners give four
  // coordinates. Smoothing would add more.
  expect(corners).toBe(4)
})

test('the app asks the user before a save discards an unfinished shape', async ({ page, app, server }) => {
  const frame = await openRanges(page, app)
  const before = stored(server).length
  // Two corners are not enough for a polygon, so the save can't simply finish the shape and has to
  // ask.
  await draw(page, TRIANGLE.slice(0, 2))
  await button(page, '保存').click()
  await page.getByRole('button', { name: '继续画图' }).click()
  await hears(page)
  // This is the third corner of TRIANGLE. It completes the polygon only if the answer 继续画图 has
  // kept the first two corners.
  await page.touchscreen.tap(200, 450)
  // Choosing another tool finishes the polygon, which now has enough corners. The count of 1 shows
  // that the polygon has reached the layer before the next shape begins.
  await button(page, '线').click()
  await expect.poll(() => drawn(frame)).toBe(1)
  // A line with a single point is unfinished again. This time the user lets the app drop it, so
  // the new record must hold one shape: the polygon without the line.
  await page.touchscreen.tap(60, 190)
  await button(page, '保存').click()
  await page.getByRole('button', { name: '保存其他图形' }).click()
  await expect(page.getByText('保存成功！')).toBeVisible()
  expect(stored(server).slice(before)).toEqual([1])
})

test('while the user draws a circle on the map, the texts with its radius and its area do not overlap', async ({
  page,
  app,
}) => {
  await openRanges(page, app)
  await button(page, '圆形').click()
  // The first click sets the centre, and moving the mouse without a pressed button sets the
  // radius, here 80 pixels. The circle is never finished, because the test is about the texts that
  // appear during the drawing.
  await page.mouse.click(150, 350)
  await page.mouse.move(230, 350, { steps: 4 })
  const area = view(page).locator('.tooltip-measure')
  const radius = view(page).locator('#popup')
  // Both texts must be filled before their boxes are measured, as an empty box would say nothing
  // about an overlap. The pattern for the radius ends in km, so it can't match the text with km².
  await expect(area).toHaveText(/km²$/)
  await expect(radius).toHaveText(/km$/)
  const [a, r] = [(await area.boundingBox())!, (await radius.boundingBox())!]
  expect(r.y + r.height).toBeLessThanOrEqual(a.y)
})

/**
 * Counts the shapes in the layer drawLayer, both those loaded from a saved range and those newly
 * drawn. Loading takes time after the map has opened, so tests that expect loaded shapes poll this
 * function.
 */
const drawn = (frame: Frame) =>
  frame.evaluate(() => {
    const layer = (window as unknown as MapWindow).map.getAllLayers().find((one) => one.get('name') === 'drawLayer')
    return (layer as VectorLayer).getSource()!.getFeatures().length
  })
/**
 * Returns one number per range record, in the order of the table: how many shapes the record
 * holds. Two records with one shape and with none give [1, 0]. Comparing such lists shows whether
 * a save changed a record (its number grows) or added one (the list gets longer).
 */
const stored = (server: Server) =>
  server.store.rows('SPATIALINFO_HISTORY').map(({ BOUNDARY }) => JSON.parse(String(BOUNDARY)).length as number)
/**
 * Lies between y = 190 and y = 260, and TRIANGLE begins at y = 300. The two shapes do not overlap,
 * so a tap for one does not land on the other.
 */
const OTHER = [
  [60, 190],
  [200, 190],
  [150, 260],
]

test('after the phone closed the app, the user can restore all drawn shapes, even an unfinished shape', async ({
  phone,
  server,
}) => {
  // The app starts four times in this test. slow() triples the time limit.
  test.slow()
  const session = await openSession(server.origin, 'diaocha', demoPassword, settings.XYD)
  async function open() {
    const page = await phone.start()
    // localStorage belongs to an origin, so the page must be on the server's origin before the
    // session can be written. A JSON file has this origin too, but does not start the app, which
    // would otherwise run without a session first.
    await page.goto(`${server.origin}/settings.json`)
    await page.evaluate((session) => {
      for (const [key, value] of Object.entries(session)) localStorage.setItem(`app:${key}`, JSON.stringify(value))
    }, session)
    await page.goto(`${server.origin}/#/${PROJECTS}`)
    return { page, frame: await openFirstPoint(page) }
  }
  const before = stored(server).length
  const first = await open()
  await first.page.mouse.click(5, 200)
  // The layer may be offered as a button or as a checkbox. or() accepts whichever of the two is
  // there.
  await button(first.page, '威胁范围')
    .or(view(first.page).getByRole('checkbox', { name: '威胁范围' }))
    .click()
  await expect(button(first.page, '保存')).toBeEnabled()
  await button(first.page, '多边形').click()
  for (const [x, y] of TRIANGLE) await first.page.mouse.click(x!, y!)
  // Finishes the first shape. The second shape gets its three corners but no 结束画图, so the draft
  // has to cover one finished and one unfinished shape.
  await button(first.page, '结束画图').click()
  await button(first.page, '多边形').click()
  for (const [x, y] of OTHER) await first.page.mouse.click(x!, y!)
  // Nothing on the screen tells when the draft has been written. The pause gives the app time for
  // this before the phone is killed.
  await first.page.waitForTimeout(1500)
  await phone.kill()

  const { page, frame } = await open()
  // The draft must not be lost if the phone closes the app while the app asks whether to restore it.
  await expect(page.getByRole('button', { name: '恢复', exact: true })).toBeVisible()
  await phone.kill()
  const second = await open()
  await second.page.getByRole('button', { name: '恢复', exact: true }).click()
  // Both shapes must return, and the layer chosen before the kill must be selected again.
  // Otherwise the save below would store the shapes under another layer.
  await expect.poll(() => drawn(second.frame)).toBe(2)
  await expect(view(second.page).getByRole('checkbox', { name: '威胁范围' })).toBeChecked()
  await button(second.page, '保存').click()
  await expect(second.page.getByText('保存成功！')).toBeVisible()
  expect(stored(server).slice(before)).toEqual([2])
  // Marks the two variables as used. The second start is needed only for the question that it
  // shows.
  void [page, frame]

  await phone.kill()
  const last = await open()
  // toBeHidden() passes at once if the dialog has not appeared yet. The pause gives a leftover
  // draft time to bring up the question.
  await last.page.waitForTimeout(1000)
  await expect(last.page.getByRole('alertdialog')).toBeHidden()
})

test('a shape that the user draws while the saved shapes are still loading is kept as a draft', async ({
  page,
  app,
  server,
}) => {
  await openRanges(page, app)
  // The delay begins only after the first opening, because openRanges() needs the saved shapes to
  // be loaded. The reload brings the same map back, and its request then gets no answer for a
  // minute, so the drawing below happens during the loading.
  server.fail('GetDataLayer', { delay: 60_000 })
  await page.reload()
  const open = async () => {
    const frame = (await (await page.waitForSelector('.webview iframe')).contentFrame())!
    await frame.waitForFunction(() => (window as unknown as Partial<MapWindow>).map?.isRendered())
    return frame
  }
  const loading = await open()
  await loading.evaluate(() => {
    // Makes exactly one write to IndexedDB fail. The replacement first puts the original put()
    // back and then throws the error of a full storage, so the next write works again. Only the
    // prototype in the iframe's window is replaced.
    const { put } = IDBObjectStore.prototype
    IDBObjectStore.prototype.put = () => {
      IDBObjectStore.prototype.put = put
      throw new DOMException('No room', 'QuotaExceededError')
    }
  })
  await draw(page)
  await expect(page.getByText('手机存储空间不足')).toBeVisible()
  // Finishing the shape changes the drawing and leads to another write, which succeeds. The test
  // thus shows that one failed write does not stop the drafts that follow.
  await button(page, '结束画图').click()
  await expect.poll(() => keptValues(page, 'draft:')).toHaveLength(1)
  await page.goBack()
  await expect(page.getByRole('alertdialog')).toContainText('没保存的范围')
  await page.getByRole('button', { name: '继续画图' }).click()
  // From here on, the saved shapes load without the delay. The restored shape must then be on the
  // map next to whatever the server returns, and the server has no shape of this range yet: the
  // count is 1.
  server.fail('GetDataLayer', {})
  await page.reload()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  const frame = await open()
  await expect.poll(() => drawn(frame)).toBe(1)
})

/** Saves a range, which a colleague then replaces on the server, and draws another one. */
async function drawConflict(page: Page, app: App, server: StandIn) {
  await openRanges(page, app)
  await draw(page)
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！')).toBeVisible()
  const row = server.store.rows('SPATIALINFO_HISTORY').at(-1)!
  // The colleague's version copies all fields of the saved shape except its coordinates, so the
  // two versions differ only in place. Writing to the row directly bypasses the app: the open map
  // still holds the old version, and the next save meets a record that has changed since.
  const [mine] = JSON.parse(row.BOUNDARY)
  const theirs = { ...mine, Coordinates: 'POLYGON((103.61 31.01,103.62 31.01,103.62 31.02,103.61 31.01))' }
  row.BOUNDARY = JSON.stringify([theirs])
  // The user's version now has two shapes, mine and the new one, and the server's version has one,
  // theirs. The new shape is still unsaved when this function returns.
  await draw(page, OTHER)
  return { row, mine, theirs }
}

test('if a colleague has changed the same range meanwhile, the user can keep both versions', async ({
  page,
  app,
  server,
}) => {
  const { row, mine, theirs } = await drawConflict(page, app, server)
  await button(page, '保存').click()
  // Cancelling must write nothing, so the row still holds the colleague's shape alone. The next
  // save has to ask again.
  await page.getByRole('button', { name: '取消' }).click()
  expect(JSON.parse(row.BOUNDARY)).toEqual([theirs])
  await button(page, '保存').click()
  const both = page.getByRole('button', { name: '两个都保留' })
  await expect(both).toBeVisible()
  // The colleague saves again before the user has decided.
  const later = { ...mine, Coordinates: 'POLYGON((103.63 31.01,103.64 31.01,103.64 31.02,103.63 31.01))' }
  // The question on the screen was based on one shape on the server. Now there are two, so the
  // first answer must not be applied to the newer version. The app asks a second time, with the
  // new count.
  row.BOUNDARY = JSON.stringify([theirs, later])
  await both.click()
  await expect(page.getByText('服务器上的：2 个图形')).toBeVisible()
  await both.click()
  // Two shapes of the user and two of the colleague give four. The loop below also checks that the
  // three shapes known to the test are unchanged, and not only that the number is right.
  await expect.poll(() => JSON.parse(row.BOUNDARY).length).toBe(4)
  for (const shape of [mine, theirs, later]) expect(JSON.parse(row.BOUNDARY)).toContainEqual(shape)
})

test('if the network fails while the user decides about a conflict, the decision stays valid', async ({
  page,
  app,
  server,
}) => {
  await drawConflict(page, app, server)
  await button(page, '保存').click()
  const both = page.getByRole('button', { name: '两个都保留' })
  await expect(both).toBeVisible()
  // The requests fail only after the question has appeared, so the app already knows the
  // colleague's version but can no longer send the result.
  await page.route(/\/api\/|settings\.json/, (route) => route.abort())
  await both.click()
  await page.getByRole('button', { name: '离线继续' }).click()
  await expect(page.getByText('范围表修改成功！')).toBeVisible()
  const [{ BOUNDARY }] = await localRows(page, 'select BOUNDARY from tbl_spatialinfo_history')
  // The decision was to keep both versions: two shapes of the user and one of the colleague. If
  // the app dropped the decision when it changed to offline work, the phone would hold two.
  expect(JSON.parse(BOUNDARY)).toHaveLength(3)
})

test('if the network fails, an edited range is saved on the phone, and a later upload updates it on the server', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await openRanges(page, app)
  await draw(page)
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！')).toBeVisible()
  // Taken after the online save, so the last entry is the record that the offline edit will
  // change.
  const before = stored(server)

  // Only requests to the server fail. The files of the app still load, as on a phone, where the service worker has
  // stored them.
  const requests = /\/api\/|settings\.json/
  await page.route(requests, (route) => route.abort())
  await draw(page, OTHER)
  await button(page, '保存').click()
  await page.getByRole('button', { name: '离线继续' }).click()
  await expect(page.getByText('范围表修改成功！')).toBeVisible()
  await page.goBack()
  await expect(page.locator('.webview iframe')).toHaveCount(0)
  expect(stored(server)).toEqual(before)

  // Until the upload, the user sees their own version of the range, and a colleague sees the server version.
  await page.unroute(requests)
  await app.signIn('county')
  await app.open(PROJECTS)
  const other = await openFirstPoint(page)
  // The county user must see the one shape from the server, although this phone holds a newer
  // version with two shapes. The field user opens the range from the list of offline data and sees
  // both.
  await expect.poll(() => drawn(other)).toBe(1)
  await app.signIn('field')
  await app.open('pages/user/offlineData/offlineData')
  await expect(top(page).getByRole('article')).toContainText('灾害体范围')
  await top(page).getByRole('button', { name: '范围' }).click()
  const frame = await mapOf(page)
  await expect.poll(() => drawn(frame)).toBe(2)
  await page.goBack()
  await top(page).getByRole('button', { name: '上传', exact: true }).click()
  // The last record grows from one shape to two and no record is added. With before = [1], an
  // update gives [2], while an insert would give [1, 2]. The longer timeout leaves room for the
  // whole upload.
  await expect.poll(() => stored(server), { timeout: 40_000 }).toEqual([...before.slice(0, -1), 2])
})

test('offline, the map shows the ranges that the user opened online before, and reports ranges that are missing', async ({
  page,
  app,
}) => {
  const frame = await openRanges(page, app)
  const choose = (name: string) => view(page).getByRole('checkbox', { name }).click()
  await draw(page)
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！')).toBeVisible()
  await choose('威胁范围')
  // The layer must have finished loading while the network still works. It is empty, but the phone
  // has to remember that it was opened, because the test later expects an empty map for it and not
  // a message.
  await expect(button(page, '保存')).toBeEnabled()
  // Confirm the message about the failed layer. It may appear before or after the question about the network.
  const confirm = page.getByRole('button', { name: '确定' })
  await page.addLocatorHandler(confirm, () => confirm.click())
  // The network fails when the user opens a layer, not only during a save.
  await page.route(/\/api\/|settings\.json/, (route) => route.abort())
  // This layer was never opened online, so the phone can't know whether it has ranges. The app
  // must say so, and not show an empty map that looks like an answer.
  await choose('撤离路线')
  await page.getByRole('button', { name: '离线继续' }).click()
  await expect(page.getByText('手机上没有“撤离路线”')).toBeVisible()
  await choose('灾害体范围')
  await expect.poll(() => drawn(frame)).toBe(1)
  await choose('威胁范围')
  await expect(button(page, '保存')).toBeEnabled()
  // The layer was opened online and had no shapes. An empty map is therefore correct, and the
  // message about a missing layer must not appear.
  expect(await drawn(frame)).toBe(0)
  await expect(page.getByText('手机上没有“威胁范围”')).toBeHidden()
  await draw(page, OTHER)
  await button(page, '保存').click()
  await expect(page.getByText('范围表新增成功！')).toBeVisible()

  // After the upload of a range, the phone stores two keys for it: the key that the phone chose, and the key of the
  // server record. The next download must recognise the range by the server's key, and not store it twice.
  const rows = await frame.evaluate(async () => {
    const { db, self } = (window.frameElement as FrameWithBridge).bridge!
    const table = 'tbl_spatialinfo_history'
    // Puts the record into the state after an upload: SPATIALID now holds the server's key, while
    // GUID keeps the key that the phone chose.
    await db.run({ sql: `update ${table} set SPATIALID = 'there', ISUPLOAD = '2' where SPATIALNAME = '威胁范围'` })
    const range = { GUID: 'there', SPATIALID: 'there', SPATIALNAME: '威胁范围', BOUNDARY: '[]' }
    // Acts like a download of the same range, with the server's key in both fields. A comparison
    // by GUID alone would find no match and add a second row. The query must return one row with
    // the new, empty BOUNDARY.
    await (self.options.host as RangeHostFunctions).saveOnPhone([range])
    const result = await db.run({ sql: `select BOUNDARY from ${table} where SPATIALID = 'there'` })
    return result.ok && result.rows
  })
  expect(rows).toEqual([{ BOUNDARY: '[]' }])
})

test('offline, a layer from the server keeps its ranges, even if the map then showed a pending range from the phone', async ({
  page,
  app,
}) => {
  const frame = await openRanges(page, app)
  await draw(page)
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！')).toBeVisible()
  // The row inserted below must belong to exactly this point and this record. Its code and its key
  // therefore come from the data with which the app opened the map.
  const [code, recordKey] = await frame.evaluate(() => {
    const { rowData, Code } = (window.frameElement as FrameWithBridge).bridge!.self.extras.preload
    return [rowData.UNIFIEDCODE, Code]
  })
  await localRows(
    page,
    `insert into tbl_spatialinfo_history (GUID, SPATIALID, SUBCODE, SJLYID, BOUNDARY, SPATIALNAME, ISUPLOAD, DATASTATUS)
      values ('drawn', 'drawn', ?, ?, '[]', '威胁范围', '1', '1')`,
    [code, recordKey],
  )
  await view(page).getByRole('checkbox', { name: '威胁范围' }).click()
  // Confirms that the map now shows the pending range from the phone. Only then does the test cut
  // the network and return to the first layer, whose shape came from the server and must still be
  // there.
  await expect(page.getByText('这是手机上还没有上传的范围')).toBeVisible()
  await expect(button(page, '保存')).toBeEnabled()
  await page.route(/\/api\/|settings\.json/, (route) => route.abort())
  await answer(page, 'noAnswer', undefined)
  await page.getByRole('button', { name: '离线继续' }).click()
  await view(page).getByRole('checkbox', { name: '灾害体范围' }).click()
  await expect.poll(() => drawn(frame)).toBe(1)
})

test.describe('offline, if several records have ranges for one hazard point', () => {
  const CODE = '510181010001'
  /** Opens the range map for a record of the point. */
  async function openFor(page: Page, app: App, recordKey: string) {
    // The maps for different records get the same point and differ only in sjly. The phone stores
    // this value as SJLYID, which shapeCounts() reads.
    const point = { UNIFIEDCODE: CODE, LATITUDE: '31', LONGITUDE: '103.6', type: '滑坡' }
    await app.open('pages/application/dataCollection/setRange', { ...point, sjly: recordKey, origin: '3' })
    return mapOf(page)
  }
  async function drawAndSave(page: Page, corners?: number[][]) {
    await draw(page, corners)
    await button(page, '保存').click()
    // The two dots stand for 新增 or 修改, so the pattern fits the message for a new range as well as
    // the one for a changed range.
    await expect(page.getByText(/范围表..成功！/)).toBeVisible()
  }
  /** Returns how many shapes each record has on the phone. */
  async function shapeCounts(page: Page) {
    // The order by SJLYID makes the result independent of the order of the inserts: check comes
    // before survey.
    const rows = await localRows(page, 'select SJLYID, BOUNDARY from tbl_spatialinfo_history order by SJLYID')
    return rows.map(({ SJLYID, BOUNDARY }) => [SJLYID, JSON.parse(BOUNDARY).length])
  }
  // The sign-in needs the server, so it comes before the requests are blocked. The stored value of
  // isOnline then makes the app work offline without asking about the network in each test.
  test.beforeEach(async ({ page, app }) => {
    await app.signIn('field')
    await app.open('pages/index')
    await page.route(/\/api\/|settings\.json/, (route) => route.abort())
    await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  })

  test('a pending range stays with its record', async ({ page, app }) => {
    await openFor(page, app, 'check')
    await drawAndSave(page)
    const frame = await openFor(page, app, 'survey')
    // The pending shape belongs to the record check, so the map for survey starts empty. After the
    // second save, each record must have its own row with one shape. A shared row would have two.
    expect(await drawn(frame)).toBe(0)
    await drawAndSave(page, OTHER)
    await expect
      .poll(() => shapeCounts(page))
      .toEqual([
        ['check', 1],
        ['survey', 1],
      ])
  })

  test('a range that was downloaded for one record stays one range after a change for another record', async ({
    page,
    app,
  }) => {
    const first = await openFor(page, app, 'survey')
    await first.evaluate(async (SUBCODE) => {
      const { host } = (window.frameElement as FrameWithBridge).bridge!.self.options
      const shape = {
        GeoType: 'Polygon',
        Coordinates: 'POLYGON((103.61 31.01,103.62 31.01,103.62 31.02,103.61 31.01))',
      }
      const keys = { GUID: 'theirs', SPATIALID: 'theirs', SUBCODE, SJLYID: 'check' }
      const range = { ...keys, SPATIALNAME: '灾害体范围', BOUNDARY: JSON.stringify([shape]) }
      // Stores the range through the same function of the host that takes over downloaded ranges,
      // as this test has no network. The map that is open has already loaded its layer, so the
      // test opens it again to see the range.
      await (host as RangeHostFunctions).saveOnPhone([range])
    }, CODE)
    const frame = await openFor(page, app, 'survey')
    await expect.poll(() => drawn(frame)).toBe(1)
    await drawAndSave(page)
    // The downloaded shape and the new one are in a single row, which now belongs to survey. A
    // second row would show the first shape twice on the map. The map for check still has to show
    // both shapes.
    await expect.poll(() => shapeCounts(page)).toEqual([['survey', 2]])
    const other = await openFor(page, app, 'check')
    await expect.poll(() => drawn(other)).toBe(2)
  })
})

test('shapes that the user drew offline are added to the shapes on the server, and do not replace them', async ({
  page,
  app,
  server,
}) => {
  await openRanges(page, app)
  await draw(page)
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！')).toBeVisible()
  const before = stored(server)
  await page.goBack()
  // Waits until the first map has left the document. Otherwise mapOf() below could take the old
  // iframe for the new one.
  await expect(page.locator('.webview iframe')).toHaveCount(0)

  const requests = /\/api\/|settings\.json/
  const confirm = page.getByRole('button', { name: '确定' })
  // Playwright runs this handler when the message appears and stands in the way of an action or a
  // check. The test therefore need not know at which moment the message comes.
  await page.addLocatorHandler(confirm, () => confirm.click())
  await page.route(requests, (route) => route.abort())
  await top(page).getByRole('listitem').first().getByRole('button', { name: '范围' }).click()
  await page.getByRole('button', { name: '离线继续' }).click()
  await mapOf(page)
  await draw(page, OTHER)
  // The draft must be on the phone before the test leaves this map. draw() does not finish the
  // shape, so the draft here comes from a polygon that is still being drawn.
  await expect.poll(async () => JSON.stringify(await keptValues(page, 'draft:'))).toContain('POLYGON')

  await page.unroute(requests)
  const frame = await openRanges(page, app)
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  // One shape comes from the server and one from the draft, which was made on a map that could not
  // load the server's shape. Saving the draft alone would give 1 and lose the earlier shape.
  await expect.poll(() => drawn(frame)).toBe(2)
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！')).toBeVisible()
  expect(stored(server)).toEqual([...before.slice(0, -1), 2])
})

test('if the phone goes online while the map is open, a save adds the new shapes to the shapes on the server', async ({
  page,
  app,
  server,
}) => {
  await openRanges(page, app)
  await draw(page)
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！')).toBeVisible()
  const before = stored(server)
  await page.goBack()
  await expect(page.locator('.webview iframe')).toHaveCount(0)

  const requests = /\/api\/|settings\.json/
  const confirm = page.getByRole('button', { name: '确定' })
  await page.addLocatorHandler(confirm, () => confirm.click())
  await page.route(requests, (route) => route.abort())
  await top(page).getByRole('listitem').first().getByRole('button', { name: '范围' }).click()
  await page.getByRole('button', { name: '离线继续' }).click()
  const frame = await mapOf(page)
  await draw(page, OTHER)
  await page.unroute(requests)
  // Blocking requests with route() does not change the browser's own online state, so unblocking
  // them fires no event. The test sends the event itself, and the app then offers to go online
  // again.
  await page.evaluate(() => dispatchEvent(new Event('online')))
  await page.getByRole('button', { name: '恢复在线' }).click()
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！', { exact: true })).toBeVisible()
  // The open map has to take in the shape from the server that it could not load offline. The save
  // then updates the one record with both shapes, and leaves no row on the phone that a later
  // upload would send again.
  expect(await drawn(frame)).toBe(2)
  expect(stored(server)).toEqual([...before.slice(0, -1), 2])
  expect(await localRows(page, 'select BOUNDARY from tbl_spatialinfo_history')).toEqual([])
})

/** Signs in, and stores a landslide on the phone that was added offline and never uploaded. */
async function storeNewPoint(page: Page, app: App, code: string) {
  await app.signIn('field')
  await app.open('pages/user/offlineData/offlineData')
  // Makes sure that the phone has nothing to upload yet. What the list shows later then comes from
  // the rows added here.
  await expect(top(page).getByText('暂无数据')).toBeVisible()
  // The values follow the order of the first six columns in the statement below, from GUID to
  // LATITUDE. The point needs a row in two tables with the same GUID and code. Only the last
  // column differs, and its name is part of the SQL text because a placeholder can stand for a
  // value, but not for a column.
  const point = ['new', code, '3', '1', '103.6', '31']
  for (const [table, extra, text] of [
    ['tbl_landslip_history', 'DISASTERUNITNAME', '后山滑坡'],
    ['tbl_hazardbasicinfo_history', 'DISASTERTYPE', '滑坡'],
  ])
    await localRows(
      page,
      `insert into ${table} (GUID, UNIFIEDCODE, SJLY, ISUPLOAD, LONGITUDE, LATITUDE, ${extra}) values (?, ?, ?, ?, ?, ?, ?)`,
      [...point, text],
    )
}
/** Stores a pending range without shapes on the phone. */
const storeRange = (page: Page, { GUID, SUBCODE, SJLYID, SJLY = '3' }: Record<string, string>) =>
  localRows(
    page,
    `insert into tbl_spatialinfo_history (GUID, SPATIALID, SUBCODE, SJLYID, SJLY, SPATIALNAME, BOUNDARY, ISUPLOAD, DATASTATUS)
      values (?1, ?1, ?2, ?3, ?4, '灾害体范围', '[]', '1', '1')`,
    [GUID, SUBCODE, SJLYID, SJLY],
  )
/** Only requests to the server fail. The files of the app still load. */
const REQUESTS = /\/api\/|settings\.json/
/** Opens the ranges of the new point offline. */
async function openNewPointOffline(page: Page, app: App) {
  // Expects that storeNewPoint() has run, because the list then shows the point from the phone.
  // The map is opened from this list and not by its address, so that the app passes on the data
  // that marks the point as new.
  await page.route(REQUESTS, (route) => route.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await app.open('pages/application/dataCollection/dataCollection')
  await top(page).getByRole('listitem').first().getByRole('button', { name: '范围' }).click()
  await mapOf(page)
}
/** Opens the ranges of a point in the server's list. */
async function openServerPoint(page: Page, app: App, name: string) {
  await app.open(PROJECTS)
  await top(page).getByText('都江堰市10万调查项目').click()
  await top(page).getByPlaceholder('请输入灾情名称').fill(name)
  await top(page).getByRole('button', { name: '搜索' }).click()
  // The search result arrives later than the click. Waiting for a single entry ensures that the
  // button 范围 below belongs to the point with this name.
  await expect(top(page).getByRole('listitem')).toHaveCount(1)
  await top(page).getByRole('button', { name: '范围' }).click()
  return mapOf(page)
}
/**
 * The requests must work again before the event is sent, because the app may contact the server as
 * soon as it hears of the connection.
 */
async function reconnect(page: Page) {
  await page.unroute(REQUESTS)
  await page.evaluate(() => dispatchEvent(new Event('online')))
}

test('a range of a new point stays on the phone until the upload, even if the phone goes online while the map is open', async ({
  page,
  app,
  server,
}) => {
  await storeNewPoint(page, app, '510181019001')
  const before = stored(server)
  await openNewPointOffline(page, app)
  await draw(page)
  await reconnect(page)
  await page.getByRole('button', { name: '恢复在线' }).click()
  await button(page, '保存').click()
  // The server does not know the point before its upload, so a range sent now would belong to no
  // record there. The online state alone must not decide where a range is saved.
  await expect(page.getByText('已保存在手机上，有网络后请到“离线数据”上传')).toBeVisible()
  expect(await localRows(page, 'select SUBCODE from tbl_spatialinfo_history')).toEqual([{ SUBCODE: '510181019001' }])
  expect(stored(server)).toEqual(before)
})

test('a range that was drawn for a check goes to the server, even if a new point on the phone has the same code', async ({
  page,
  app,
  server,
}) => {
  // Takes a code that exists on the server, and gives the new point on the phone the same one. The
  // code alone then no longer tells which of the two points a range belongs to.
  const { UNIFIEDCODE } = server.store.rows('HAZARDBASICINFO')[0]!
  await storeNewPoint(page, app, UNIFIEDCODE)
  await page.route(REQUESTS, (route) => route.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  // A check does not know the key of its point.
  await app.open('pages/application/dataCollection/setRange', { UNIFIEDCODE, sjly: 'check', origin: '7' })
  await mapOf(page)
  await reconnect(page)
  await page.getByRole('button', { name: '恢复在线' }).click()
  await draw(page)
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！', { exact: true })).toBeVisible()
  // For an array, toMatchObject() also compares the length. The table must therefore hold exactly
  // this one range, stored for the check.
  expect(server.store.rows('SPATIALINFO_HISTORY')).toMatchObject([{ SJLYID: 'check' }])
})

test('while a new point on the phone has the code of another point, the other point keeps its own ranges', async ({
  page,
  app,
  server,
}) => {
  const { UNIFIEDCODE: code, DISASTERNAME } = server.store.rows('HAZARDBASICINFO')[0]!
  await storeNewPoint(page, app, code)
  // A pending range of the new point, recognisable by its GUID and its empty BOUNDARY. The test
  // reads it again after each save: any change would mean that a range of the other point was
  // written to the new point.
  await storeRange(page, { GUID: 'own', SUBCODE: code, SJLYID: code })
  const onPhone = () => localRows(page, 'select GUID, BOUNDARY from tbl_spatialinfo_history')

  await openServerPoint(page, app, DISASTERNAME)
  await draw(page)
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！', { exact: true })).toBeVisible()
  expect(server.store.rows('SPATIALINFO_HISTORY').filter(({ SUBCODE }) => SUBCODE === code)).toHaveLength(1)
  expect(await onPhone()).toEqual([{ GUID: 'own', BOUNDARY: '[]' }])

  // If the network fails, the phone can't store the range: the upload would send it to the new point.
  await view(page).getByRole('checkbox', { name: '威胁范围' }).click()
  await expect(button(page, '保存')).toBeEnabled()
  await draw(page, OTHER)
  await page.route(REQUESTS, (route) => route.abort())
  await button(page, '保存').click()
  await page.getByRole('button', { name: '离线继续' }).click()
  await expect(page.getByText('手机上有统一编号相同的灾害点还没有上传')).toBeVisible()
  await page.getByRole('button', { name: '知道了' }).click()
  await expect(page.getByText(/保存失败/)).toBeVisible()
  expect(await onPhone()).toEqual([{ GUID: 'own', BOUNDARY: '[]' }])
  await reconnect(page)
  await page.getByRole('button', { name: '恢复在线' }).click()
  // The shape was not saved anywhere, so it must still be on the map. This save follows without a
  // new drawing and adds the second layer of the point on the server.
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！', { exact: true })).toBeVisible()
  expect(server.store.rows('SPATIALINFO_HISTORY').filter(({ SUBCODE }) => SUBCODE === code)).toHaveLength(2)

  // Offline, the phone does not show the ranges of the new point in their place.
  await page.route(REQUESTS, (route) => route.abort())
  await answer(page, 'noAnswer', undefined)
  await page.getByRole('button', { name: '离线继续' }).click()
  await view(page).getByRole('checkbox', { name: '灾害体范围' }).click()
  await expect(page.getByText('手机上有统一编号相同的灾害点还没有上传')).toBeVisible()
  await page.getByRole('button', { name: '知道了' }).click()
  // The app offers to load the layer again instead of showing an empty map, on which the user
  // could think that the point has no ranges.
  await expect(button(page, '重新加载')).toBeVisible()
})

test('if the app restarts online with the map of a new point, the ranges still stay on the phone', async ({
  page,
  app,
  server,
}) => {
  const { UNIFIEDCODE: code } = server.store.rows('HAZARDBASICINFO')[0]!
  await storeNewPoint(page, app, code)
  const before = stored(server)
  await openNewPointOffline(page, app)
  await page.unroute(REQUESTS)
  // Here the app starts online with the map already open, so there is no change from offline to
  // online that could tell it where the range belongs. It must find out from the phone that the
  // point was never uploaded.
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await page.reload()
  await mapOf(page)
  await draw(page)
  await button(page, '保存').click()
  await expect(page.getByText('已保存在手机上，有网络后请到“离线数据”上传')).toBeVisible()
  expect(await localRows(page, 'select SUBCODE from tbl_spatialinfo_history')).toEqual([{ SUBCODE: code }])
  expect(stored(server)).toEqual(before)
})

test('a new point gets another code only after the user has saved its ranges and closed the map', async ({
  page,
  app,
  server,
}) => {
  // The code is taken by a landslide on the server, so the upload of the new point has to ask for
  // another code.
  const { UNIFIEDCODE: code } = server.store.rows('DCXM_LANDSLIP')[0]!
  await storeNewPoint(page, app, code)
  // The user has also drawn a range during a check of the other point.
  await storeRange(page, { GUID: 'ofCheck', SUBCODE: code, SJLYID: 'check', SJLY: '7' })
  await openNewPointOffline(page, app)
  await draw(page)
  await reconnect(page)
  await page.getByRole('button', { name: '去上传' }).click()
  const upload = () => top(page).getByRole('button', { name: '上传', exact: true }).click()
  await upload()
  // The open map still has the old code and an unsaved shape. If the point got a new code now, a
  // later save from this map would use a code that belongs to the other point.
  await expect(page.getByRole('dialog').getByText('请返回地图，保存范围并关闭地图')).toBeVisible()
  await page.getByRole('button', { name: '关闭', exact: true }).click()
  await page.goBack()
  await button(page, '保存').click()
  await expect(page.getByText('已保存在手机上，有网络后请到“离线数据”上传')).toBeVisible()
  await page.goBack()
  await app.open('pages/user/offlineData/offlineData')
  // The list does not repeat what the user has already done.
  await expect(top(page).getByRole('article')).toContainText('未上传')
  await expect(top(page).getByRole('article')).not.toContainText('地图')
  await upload()
  await page.getByRole('button', { name: '改用新编号', exact: true }).click()
  await expect(page.getByText('全部上传完成。')).toBeVisible()
  // The GUID stays the same when the code changes, so it finds the uploaded point. The range of
  // the check must keep the old code, as it belongs to the other point, and the range of the new
  // point must follow to the new code.
  const { UNIFIEDCODE } = server.store.find('DCXM_LANDSLIP', 'GUID', 'new')!
  expect(server.store.rows('SPATIALINFO_HISTORY').map(({ SUBCODE }) => SUBCODE)).toEqual([code, UNIFIEDCODE])
  expect(UNIFIEDCODE).not.toBe(code)
})

test('if the app restarts with two maps of a point, the user sees the map that was on top, and then the other one', async ({
  page,
  app,
}) => {
  await storeNewPoint(page, app, '510181019001')
  await openNewPointOffline(page, app)
  await reconnect(page)
  await page.getByRole('button', { name: '去上传' }).click()
  // The pages now lie on each other as map, list of offline data, map. After the reload, each step
  // back must bring up the next one in this order, although the two maps belong to the same point.
  await top(page).getByRole('button', { name: '范围' }).click()
  await mapOf(page)
  await page.reload()
  await mapOf(page)
  await page.goBack()
  await expect(top(page).getByRole('article')).toBeVisible()
  await page.goBack()
  await mapOf(page)
})

test('while two points have the same code, the unsaved ranges of each are restored only on its own map', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { UNIFIEDCODE: code, DISASTERNAME } = server.store.rows('HAZARDBASICINFO')[0]!
  const restore = page.getByRole('button', { name: '恢复', exact: true })
  // Waits until one more draft exists than before the drawing. If the drafts of the two points
  // shared a key, the second would overwrite the first, and the count would stay at 1 instead of
  // reaching 2.
  const drawAndLeave = async (corners?: number[][]) => {
    const count = (await keptValues(page, 'draft:')).length
    await draw(page, corners)
    await expect.poll(() => keptValues(page, 'draft:')).toHaveLength(count + 1)
  }
  const upload = () => top(page).getByRole('button', { name: '上传', exact: true }).click()
  await storeNewPoint(page, app, code)
  await openNewPointOffline(page, app)
  await drawAndLeave()
  await page.unroute(REQUESTS)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  const other = await openServerPoint(page, app, DISASTERNAME)
  // The point from the server has the same code, but neither the unsaved shape of the new point
  // nor the question about it may appear here.
  expect(await drawn(other)).toBe(0)
  await expect(restore).toBeHidden()
  await drawAndLeave(OTHER)

  await app.open('pages/user/offlineData/offlineData')
  await upload()
  // Although the map is closed, its draft still blocks the upload: a new code would leave the
  // draft without its point. The user first has to restore and save it.
  await expect(page.getByRole('dialog').getByText('这个灾害点的范围还没有保存')).toBeVisible()
  await page.getByRole('button', { name: '关闭', exact: true }).click()
  await top(page).getByRole('button', { name: '范围' }).click()
  await restore.click()
  await button(page, '保存').click()
  await expect(page.getByText('已保存在手机上，有网络后请到“离线数据”上传')).toBeVisible()
  await page.goBack()
  await upload()
  await page.getByRole('button', { name: '改用新编号', exact: true }).click()
  await expect(page.getByText('全部上传完成。')).toBeVisible()

  await openServerPoint(page, app, DISASTERNAME)
  await restore.click()
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！', { exact: true })).toBeVisible()
  const { UNIFIEDCODE: newCode } = server.store.find('DCXM_LANDSLIP', 'GUID', 'new')!
  // The new point was uploaded first, with its new code. The draft of the other point survived
  // this upload and was saved under the old code.
  expect(server.store.rows('SPATIALINFO_HISTORY').map(({ SUBCODE }) => SUBCODE)).toEqual([newCode, code])
})

test('the user can restore shapes right after clearing the map, but not after switching to another layer', async ({
  page,
  app,
  server,
}) => {
  const frame = await openRanges(page, app)
  await draw(page)
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！')).toBeVisible()
  const before = stored(server)
  await draw(page, OTHER)
  // The text contains the number of cleared shapes: one saved and one new. If the second tap on
  // 清除全部 replaced the remembered shapes with the now empty map, no button with this text would be
  // left.
  const restore = view(page).getByRole('button', { name: '已清除 2 个图形，恢复' })
  await button(page, '清除全部').click()
  expect(await drawn(frame)).toBe(0)
  // The user taps "清除全部" twice. They must still be able to restore the shapes.
  await button(page, '清除全部').click()
  await restore.click()
  await expect(restore).toBeHidden()
  expect(await drawn(frame)).toBe(2)
  await button(page, '保存').click()
  await expect.poll(() => stored(server)).toEqual([...before.slice(0, -1), 2])
  // Waits until the save has ended, so that the next clearing does not fall into it.
  await expect(button(page, '保存')).toBeEnabled()

  await button(page, '清除全部').click()
  await expect(restore).toBeVisible()
  await view(page).getByRole('checkbox', { name: '威胁范围' }).click()
  // Clearing counts as an unsaved change, so the app asks before it switches the layer. After
  // that, the button for restoring must go: it would bring the shapes of one layer into another.
  await page.getByRole('button', { name: '不保存' }).click()
  await expect(restore).toBeHidden()
})

test('a range that is saved online is also stored on the phone if its hazard point was downloaded', async ({
  page,
  app,
  server,
}) => {
  const frame = await openRanges(page, app)
  const code = await frame.evaluate(async () => {
    const { db, self } = (window.frameElement as FrameWithBridge).bridge!
    const { UNIFIEDCODE } = self.extras.preload.rowData
    // A row for the point in this table is what marks it as downloaded. Without such a row, an
    // online save leaves nothing on the phone, as another test expects.
    await db.run({ sql: 'insert into tbl_hazardbasicinfo_history (UNIFIEDCODE) values (?)', values: [UNIFIEDCODE] })
    return UNIFIEDCODE
  })
  const onPhone = async () => {
    const rows = await localRows(page, 'select BOUNDARY from tbl_spatialinfo_history where SUBCODE = ?', [code])
    return rows.map(({ BOUNDARY }) => JSON.parse(BOUNDARY).length)
  }
  for (const [at, corners] of [TRIANGLE, OTHER].entries()) {
    await draw(page, corners)
    await button(page, '保存').click()
    // The first save gives [1] and the second [2], so the phone updates its row. A row per save
    // would give two numbers.
    await expect.poll(onPhone).toEqual([at + 1])
  }
  // A colleague's record of the same layer is stored on the phone too.
  const ownRange = server.store.rows('SPATIALINFO_HISTORY').at(-1)!
  // The copy differs in its key and is empty, so it can be told from the user's own range.
  // Switching to another layer and back makes the app load the layer again, and the phone must
  // then hold both records: [2, 0].
  server.store.rows('SPATIALINFO_HISTORY').push({ ...ownRange, GUID: 'theirs', BOUNDARY: '[]' })
  await view(page).getByRole('checkbox', { name: '威胁范围' }).click()
  await expect(button(page, '保存')).toBeEnabled()
  await view(page).getByRole('checkbox', { name: '灾害体范围' }).click()
  await expect.poll(onPhone).toEqual([2, 0])
})

test('if the user leaves the map during the save of a range, the range is still saved', async ({
  page,
  app,
  server,
}) => {
  await openRanges(page, app)
  const before = stored(server).length
  await draw(page)
  // Before the app saves a range, it loads the saved shapes of the layer. Delay this request, so that the user can
  // leave during the save.
  const release = server.hold('GetDataLayer')
  await button(page, '保存').click()
  // The first step back shows that the save is still running, but asks nothing, because the shape
  // is not unsaved. The second step leaves the map. The iframe must live on until the save has
  // ended, since the server gets the shape only after the release.
  await page.goBack()
  await expect(page.getByText('正在保存')).toBeVisible()
  await expect(page.getByRole('alertdialog')).toBeHidden()
  await page.goBack()
  await expect(top(page).getByRole('listitem').first()).toBeVisible()
  release()
  await expect.poll(() => stored(server).slice(before)).toEqual([1])
  await expect(page.locator('.webview iframe')).toHaveCount(0)
  await top(page).getByRole('listitem').first().getByRole('button', { name: '范围' }).click()
  const frame = await mapOf(page)
  await expect.poll(() => drawn(frame)).toBe(1)
  await expect(page.getByRole('alertdialog')).toBeHidden()
})

test('if the user opens the map again before the save of a range has ended, the map shows the saved range', async ({
  page,
  app,
  server,
}) => {
  await openRanges(page, app)
  const before = stored(server).length
  await draw(page)
  // Holds back the request that writes the range, so the map is opened again at a moment when the
  // server may not have the new shape yet.
  const release = server.hold('SaveFormSH')
  await button(page, '保存').click()
  await page.goBack()
  await expect(page.getByText('正在保存')).toBeVisible()
  await page.goBack()
  await top(page).getByRole('listitem').first().getByRole('button', { name: '范围' }).click()
  // The first map is still saving while the second one already exists. When the first has gone,
  // the second must show the saved shape and not the state from before the save.
  await expect(page.locator('.webview iframe')).toHaveCount(2)
  release()
  await expect(page.locator('.webview iframe')).toHaveCount(1)
  const frame = await mapOf(page)
  await expect.poll(() => drawn(frame)).toBe(1)
  await expect(page.getByRole('alertdialog')).toBeHidden()
  await draw(page, OTHER)
  await button(page, '保存').click()
  // The new map works on the record that the first save created. The second save therefore extends
  // it to two shapes, without a question about a conflict and without a second record.
  await expect.poll(() => stored(server).slice(before)).toEqual([2])
})

test('if the user draws a shape during a save, the app warns that this shape is not saved', async ({
  page,
  app,
  server,
}) => {
  await openRanges(page, app)
  await draw(page)
  const release = server.hold('SaveFormSH')
  await button(page, '保存').click()
  // The running save contains only the first shape. Its success must not mark the whole map as
  // saved, or leaving it would lose the second shape without a question.
  await draw(page, OTHER)
  await button(page, '结束画图').click()
  release()
  await expect(page.getByText('保存成功！')).toBeVisible()
  await page.goBack()
  await expect(page.getByRole('alertdialog')).toContainText('没保存的范围')
})

test('the map of an on-site check moves to its hazard point, even if the point loads after the map', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open('pages/application/onCheck/onCheck')
  await view(page).getByRole('listitem').nth(1).getByRole('button', { name: '详情' }).click()
  await expect(top(page).locator('[data-field="UNIFIEDCODE"]')).toContainText(/\d{12}/)
  await page.getByRole('tab', { name: '灾害点范围' }).click()
  const map = page.frameLocator('iframe[src*="mapDraw"]')
  const scale = map.locator('.ol-scale-line-inner')
  // The scale line serves as a sign of how far the map is zoomed in. Metres mean that the map has
  // moved to the point, and kilometres that it still shows a wide area.
  await expect(scale).toHaveText(/^\d+ m$/)

  // The phone closes the app, and restores it with the same tab.
  const release = server.hold('GetFormJson')
  await page.reload()
  await expect(scale).toHaveText(/km$/)
  release()
  await expect(scale).toHaveText(/^\d+ m$/)
})

test('if a drawn range is not saved when the user submits an on-site check, the app asks what to do with the range', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open('pages/application/onCheck/onCheck')
  await view(page).getByRole('listitem').first().getByRole('button', { name: '详情' }).click()
  await page.getByRole('tab', { name: '灾害点范围' }).click()
  // The page of a check can hold more than one embedded page, so the helpers view() and button()
  // don't fit here. The last visible one is the map.
  const map = page.frameLocator('.webview:visible iframe').last()
  await expect(map.getByRole('button', { name: '保存', exact: true })).toBeEnabled()
  await map.getByRole('button', { name: '多边形', exact: true }).click()
  for (const [x, y] of TRIANGLE) await page.touchscreen.tap(x!, y!)
  await map.getByRole('button', { name: '结束画图', exact: true }).click()
  await page.getByRole('tab', { name: '核查' }).click()
  const submit = top(page).getByRole('button', { name: '提交', exact: true })
  await submit.click()
  // Without a result, the check is not submitted, and the message about this comes first. The
  // question about the range appears only once the form is complete.
  await expect(page.getByText('请选择核查结果！')).toBeVisible()
  await page.getByText('通过', { exact: true }).first().click()
  await page.getByRole('textbox', { name: '核查意见' }).fill('范围已重画')

  const results = () => server.calls('AuditHcGL').length
  // Counts only drafts that contain LAYERID, because other drafts, for example of the form, may be
  // kept under the same prefix.
  const ranges = () => keptValues(page, 'draft:').then((all) => all.filter((text) => text.includes('LAYERID')).length)
  await submit.click()
  await page.getByRole('button', { name: '继续画图' }).click()
  await expect(submit).toBeEnabled()
  // With 继续画图, the user returns to the range, so nothing may have been sent to the server.
  expect(results()).toBe(0)
  // The app discards the drawn range only after the server has accepted the result of the check.
  server.fail('AuditHcGL', { status: 500, times: 1 })
  // The server refuses one request and accepts the next. After the refusal, the draft must still
  // exist, although the user has already chosen 不保存, and the second attempt asks again.
  await submit.click()
  await page.getByRole('button', { name: '不保存' }).click()
  await expect(page.getByText('提交失败！')).toBeVisible()
  await expect.poll(ranges).toBe(1)
  await submit.click()
  await page.getByRole('button', { name: '不保存' }).click()
  await expect(page.getByText('提交成功！')).toBeVisible()
  await expect.poll(ranges).toBe(0)
})

test('if the session expires while the user draws a range, the app offers to restore the range after the next sign-in', async ({
  page,
  app,
  server,
}) => {
  await openRanges(page, app)
  await draw(page)
  // Answers the requests to the interface with 401, as for an expired session. The app then shows
  // the sign-in page while the map still has an unsaved shape. reset() must come before the new
  // sign-in, which would otherwise fail too.
  server.fail('/api/', { status: 401 })
  await button(page, '保存').click()
  await expect(top(page).getByPlaceholder('请输入密码')).toBeVisible()
  server.reset()
  await app.signIn('field')
  await app.open(PROJECTS)
  await openFirstPoint(page)
  await expect(page.getByRole('alertdialog')).toContainText('是否恢复')
})
