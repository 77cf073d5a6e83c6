/* The page on which the ranges of a hazard point are drawn, within the app. */
import type { Frame, Page } from '@playwright/test'
import type OlMap from 'ol/Map.js'
import type VectorLayer from 'ol/layer/Vector.js'
import type { BridgeFrame } from '../src/platform/types'
import { expect, test, type App } from './fixture'

type Ground = Window & { map: OlMap }
const top = (page: Page) => page.locator('.page:not([inert])')
const view = (page: Page) => page.frameLocator('.webview iframe')
const button = (page: Page, name: string) => view(page).getByRole('button', { name, exact: true })

async function mapOf(page: Page): Promise<Frame> {
  const frame = (await (await page.waitForSelector('.webview iframe')).contentFrame())!
  await frame.waitForFunction(() => (window as unknown as Partial<Ground>).map?.isRendered())
  await expect(button(page, '保存')).toBeEnabled()
  return frame
}
async function openRanges(page: Page, app: App) {
  await app.signIn('field')
  await app.open('pages/application/dataCollection/selectXM')
  await top(page).getByText('都江堰市10万调查项目').click()
  await top(page).getByRole('listitem').first().getByRole('button', { name: '范围' }).click()
  return mapOf(page)
}
const TRIANGLE = [
  [90, 300],
  [220, 320],
  [200, 450],
]
async function draw(page: Page, corners = TRIANGLE) {
  await button(page, '多边形').click()
  for (const [x, y] of corners) await page.touchscreen.tap(x!, y!)
}

for (const [width, height] of [
  [320, 533],
  [640, 320],
] as const)
  test(`half of the map is free while one draws, and what lies around the point: ${width} x ${height}`, async ({
    page,
    app,
  }) => {
    await page.setViewportSize({ width, height })
    const frame = await openRanges(page, app)
    const map = view(page).locator('.ol-viewport').first()
    /** Where the point stands on the map. */
    const point = () =>
      frame.evaluate(() => {
        const { LONGITUDE, LATITUDE } = (window.frameElement as BridgeFrame).bridge!.self.extras.preload.rowData
        return (window as unknown as Ground).map.getPixelFromCoordinate([Number(LONGITUDE), Number(LATITUDE)])
      })
    /** What a finger meets on a fine grid, the hint counted as covering. */
    const free = async () => {
      const at = (await point()) as [number, number]
      return map.evaluate((_, [x, y]) => {
        document.querySelector<HTMLElement>('.mouse-tip')!.style.pointerEvents = 'auto'
        const isMap = (x: number, y: number) => document.elementFromPoint(x, y)?.tagName === 'CANVAS'
        let [all, open] = [0, 0]
        for (let x = 4; x < innerWidth; x += 8)
          for (let y = 4; y < innerHeight; y += 8) {
            all++
            if (isMap(x, y)) open++
          }
        const around = [-50, 0, 50].every((far) => isMap(x + far, y) && isMap(x, y + far))
        return { half: open / all >= 0.5, around }
      }, at)
    }
    await button(page, '多边形').click()
    const box = (await map.boundingBox())!
    for (const [right, down] of [
      [-25, -20],
      [25, -20],
      [0, 25],
    ] as const) {
      const [x, y] = (await point()) as [number, number]
      await page.touchscreen.tap(box.x + x + right, box.y + y + down)
    }
    await expect(button(page, '结束画图')).toBeVisible()
    await expect.poll(free).toEqual({ half: true, around: true })

    const tools = view(page).locator('.btn_item_list button')
    await expect(tools).toHaveCount(9)
    for (const tool of await tools.all()) {
      await tool.click({ trial: true })
      const size = (await tool.boundingBox())!
      expect(Math.min(size.width, size.height)).toBeGreaterThanOrEqual(40)
    }
  })

test('turned, the point stays in what is free of the map', async ({ page, app }) => {
  const frame = await openRanges(page, app)
  await page.setViewportSize({ width: 780, height: 360 })
  const isFree = () =>
    frame.evaluate(() => {
      const { map } = window as unknown as Ground
      const [x, y] = map.getPixelFromCoordinate(map.getView().getCenter()!) as [number, number]
      const far = [-50, 50].flatMap((by) => [
        document.elementFromPoint(x + by, y),
        document.elementFromPoint(x, y + by),
      ])
      return far.every((one) => one?.tagName === 'CANVAS')
    })
  await expect.poll(isFree).toBe(true)
})

test('after a save a tap on the shape chooses it', async ({ page, app }) => {
  const frame = await openRanges(page, app)
  await draw(page)
  await button(page, '保存').click()
  await expect(page.getByText('保存成功！')).toBeVisible()
  await page.touchscreen.tap(170, 345)
  await expect(view(page).getByTitle('删除要素')).toBeVisible()
  // As it was drawn: resting smooths nothing.
  const corners = await frame.evaluate(() => {
    const layer = (window as unknown as Ground).map.getAllLayers().find((one) => one.get('name') === 'drawLayer')
    const [shape] = (layer as VectorLayer).getSource()!.getFeatures()
    return (shape!.getGeometry() as unknown as { getCoordinates(): unknown[][] }).getCoordinates()[0]!.length
  })
  expect(corners).toBe(4)
})

test('the radius of a circle can be read beside its area', async ({ page, app }) => {
  await openRanges(page, app)
  await button(page, '圆形').click()
  await page.mouse.click(150, 350)
  await page.mouse.move(230, 350, { steps: 4 })
  const area = view(page).locator('.tooltip-measure')
  const radius = view(page).locator('#popup')
  await expect(area).toHaveText(/km²$/)
  await expect(radius).toHaveText(/km$/)
  const [a, r] = [(await area.boundingBox())!, (await radius.boundingBox())!]
  expect(r.y + r.height).toBeLessThanOrEqual(a.y)
})
