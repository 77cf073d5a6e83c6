/* The map pages: how soon a map stands, and how smoothly it moves under a finger with much on it. */
import type { Frame, Page } from '@playwright/test'
import { openSession } from '../../backend/client'
import { demoPassword } from '../../backend/seed/accounts'
import type { VectorEditor } from '../../src/map/editor/editor'
import { median, type Measure } from './bench'

type Ground = Window & { map: ReturnType<VectorEditor['getMap']>; mapCtlExt: VectorEditor }

const POINTS = 5000
const POLYGONS = 500

async function openMap(page: Page, origin: string, userInfo: object): Promise<{ frame: Frame; ms: number }> {
  const preload = { userInfo, Code: 'bench', Type: 7, isEdit: true, loginflag: true, rowData: {} }
  await page.goto(`${origin}/tests/harness/map.html`)
  await page.waitForFunction(() => 'm' in window)
  // The app around it has long been at rest, and has fetched the maps ahead.
  await page.evaluate(() => (window as unknown as { m: { ahead(): Promise<void> } }).m.ahead())
  await page.waitForTimeout(2000)
  const ms = await page.evaluate(
    async (extras) => {
      const { m } = window as unknown as { m: { open(name: string, id: string, extras: object): Promise<void> } }
      const start = performance.now()
      await m.open('mapDraw', 'mapDrawId', extras)
      const drawn = () => {
        const { map } = (document.querySelector('iframe')?.contentWindow ?? {}) as Partial<Ground>
        return map?.isRendered()
      }
      while (!drawn()) await new Promise((next) => setTimeout(next, 5))
      return performance.now() - start
    },
    { preload },
  )
  return { frame: (await (await page.$('iframe'))!.contentFrame())!, ms }
}

/** Frames a second while the view moves as a finger would move it. */
function moving(frame: Frame, by: 'pan' | 'zoom', zoom: number): Promise<number> {
  return frame.evaluate(
    async ([kind, level]) => {
      const { map } = window as unknown as Ground
      const view = map.getView()
      view.setCenter([103.6, 31])
      view.setZoom(level)
      await new Promise((done) => setTimeout(done, 1500))
      view.beginInteraction()
      const start = performance.now()
      let frames = 0
      while (performance.now() - start < 2000) {
        const t = (performance.now() - start) / 2000
        const swing = Math.sin(t * Math.PI * 4)
        if (kind === 'pan') view.setCenter([103.6 + swing * 100 * view.getResolution()!, 31])
        else view.setZoom(level + swing)
        await new Promise(requestAnimationFrame)
        frames++
      }
      view.endInteraction()
      return frames / 2
    },
    [by, zoom] as const,
  )
}

const measure: Measure = async ({ server, open, report }) => {
  const { userInfo } = (await openSession(server.origin, 'diaocha', demoPassword, '')) as { userInfo: object }
  const first = await median(3, async () => {
    const { page } = await open()
    const { ms } = await openMap(page, server.origin, userInfo)
    await page.close()
    return ms
  })
  report('map page opened until its map is drawn', first, 'ms', 300)
  const { page } = await open()
  await openMap(page, server.origin, userInfo)
  const again = await median(9, async () => (await openMap(page, server.origin, userInfo)).ms)
  report('the same with the page in the browser cache', again, 'ms', 300)

  const { frame } = await openMap(page, server.origin, userInfo)
  await frame.evaluate((count) => {
    const { mapCtlExt } = window as unknown as Ground
    const ring = (x: number, y: number) =>
      Array.from({ length: 13 }, (_, i) => {
        const angle = ((i % 12) / 12) * 2 * Math.PI
        return `${x + 0.002 * Math.cos(angle)} ${y + 0.002 * Math.sin(angle)}`
      }).join(',')
    mapCtlExt.addDrawDataFeatrues(
      Array.from({ length: count }, (_, i) => ({
        GeoType: 'Polygon',
        Coordinates: `POLYGON((${ring(103.5 + (i % 25) * 0.008, 30.9 + Math.floor(i / 25) * 0.01)}))`,
        lineType: 'solid' as const,
        FillColor: 'rgba(255,0,0,0.3)',
        LineColor: 'rgba(255,0,0,1)',
        LineWidth: 2,
      })),
      true,
    )
  }, POLYGONS)
  report(`${POLYGONS} drawn polygons, panned`, await moving(frame, 'pan', 7), 'fps', 30)
  report(`${POLYGONS} drawn polygons, zoomed`, await moving(frame, 'zoom', 7), 'fps', 30)

  await frame.evaluate((count) => {
    const { mapCtlExt } = window as unknown as Ground
    mapCtlExt.addDrawDataFeatrues([], true)
    const points = Array.from({ length: count }, (_, i) => [
      97 + ((i * 7919) % 1150) / 100,
      26 + ((i * 104729) % 830) / 100,
    ])
    const bubbles = (size: number) => {
      const cells = new Map<string, { location: [number, number]; dataCount: number }>()
      for (const [x, y] of points as [number, number][]) {
        const key = `${Math.floor(x / size)},${Math.floor(y / size)}`
        const cell = cells.get(key)
        if (cell) cell.dataCount++
        else cells.set(key, { location: [x, y], dataCount: 1 })
      }
      return [...cells.values()]
    }
    // County level, the one with the most bubbles.
    mapCtlExt.addMarkerCluster(bubbles(0.6))
  }, POINTS)
  report(`${POINTS} points as bubbles of counties, panned`, await moving(frame, 'pan', 5), 'fps', 30)
  report(`${POINTS} points as bubbles of counties, zoomed`, await moving(frame, 'zoom', 5.5), 'fps', 30)
}
export default measure
