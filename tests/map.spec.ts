import type { Frame, Page } from '@playwright/test'
import { groundOf } from '../backend/families/tiles'
import type { VectorEditor } from '../src/map/editor/editor'
import { tileAt, type GridSpec } from '../src/map/tiles/address'
import type { Webviews } from '../src/platform/types'
import { expect, test } from './fixture'

type OlMap = ReturnType<VectorEditor['getMap']>
declare global {
  interface Window {
    map: OlMap
    mapCtlExt: VectorEditor
    m: { open(name: string, id: string, extras: object): void; webviews: Webviews }
  }
}

const SERVER_GRID: GridSpec = { kind: 'south-west', tilesize: 512, zerolevelsize: 36, levels: 19 }
const AREA = 'POLYGON((103.42 30.74,103.79 30.74,103.79 31.37,103.42 31.37,103.42 30.74))'

/** Opens a web page in its web-view and waits for its map. */
async function openMap(page: Page, name: string, id: string, extras: object): Promise<Frame> {
  await page.goto('/tests/harness/map.html')
  await page.evaluate(([n, i, e]) => window.m.open(n, i, e), [name, id, extras] as const)
  const frame = await (await page.waitForSelector('iframe')).contentFrame()
  await frame!.waitForFunction(() => window.map?.isRendered())
  return frame!
}

/** Colour of the map's lowest picture at a position, once everything has arrived. */
function colourAt(frame: Frame, at: [number, number], zoom: number, place = '.mapDiv') {
  return frame.evaluate(
    async ([position, level, selector]) => {
      const { map } = window
      map.getView().setCenter(position)
      map.getView().setZoom(level)
      await new Promise((done) => {
        map.once('rendercomplete', done)
        map.render()
      })
      const canvas = document.querySelector<HTMLCanvasElement>(`${selector} .ol-layers canvas`)!
      const [x, y] = map.getPixelFromCoordinate(position) as [number, number]
      const ratio = canvas.width / map.getSize()![0]!
      return [...canvas.getContext('2d')!.getImageData(x * ratio, y * ratio, 1, 1).data]
    },
    [at, zoom, place] as const,
  )
}

test('a tapped position comes back with six decimals, the last one only', async ({ page }) => {
  const frame = await openMap(page, 'mapSelect', 'mapSelectId', { preload: { wkt: AREA } })
  const picked = () => page.evaluate(() => window.m.webviews.byId('mapSelectId')!.options.lonlat)
  expect(await picked()).toBeUndefined()

  await page.touchscreen.tap(100, 300)
  await expect.poll(picked).toEqual([expect.stringMatching(/^10\d\.\d{6}$/), expect.stringMatching(/^3\d\.\d{6}$/)])
  const first = await picked()
  await page.touchscreen.tap(250, 500)
  await expect.poll(picked).not.toEqual(first)

  const shown = await frame.evaluate(() => window.map.getCoordinateFromPixel([250, 500 - 48]))
  expect(await picked()).toEqual(shown.map((degrees) => degrees.toFixed(6)))
})

test('every base map shows the right tile at the right place, and only its own layers', async ({ page }) => {
  const frame = await openMap(page, 'mapSelect', 'mapSelectId', { preload: {} })
  const names = () =>
    frame.evaluate(() =>
      window.map
        .getLayers()
        .getArray()
        .map((layer) => layer.get('name'))
        .filter((name) => /Layer$/.test(name) && /base|zj/.test(name)),
    )
  for (const [at, zoom] of [
    [[103.6, 30.9], 4],
    [[-59.3, -12.1], 2],
    [[116.4, 39.9], 7],
  ] as [[number, number], number][])
    expect(await colourAt(frame, at, zoom), `${at}`).toEqual(groundOf(tileAt(SERVER_GRID, zoom, at)))

  const ui = page.frameLocator('iframe')
  await ui.getByRole('button', { name: '图层切换' }).click()
  for (const [name, imagery] of [
    ['全国天地图影像', true],
    ['全国天地图地图', false],
    ['全国天地图影像', true],
  ] as [string, boolean][]) {
    await ui.getByRole('button', { name }).click()
    expect(await names()).toEqual(['baseLayer', 'zjLayer'])
    expect(await colourAt(frame, [103.6, 30.9], 4)).toEqual(groundOf(tileAt(SERVER_GRID, 4, [103.6, 30.9]), imagery))
  }
})
