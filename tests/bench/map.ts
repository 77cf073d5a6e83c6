/* Measures how soon a map is drawn, and how smoothly it moves with many polygons or bubbles. */
import type { Frame, Page } from '@playwright/test'
import { openSession } from '../../backend/client'
import { demoPassword } from '../../backend/seed/accounts'
import type { VectorEditor } from '../../src/map/editor/editor'
import type { Bench, Measure } from './bench'

type MapWindow = Window & { map: ReturnType<VectorEditor['getMap']>; mapCtlExt: VectorEditor }

const POINTS = 5000
const POLYGONS = 500

/**
 * Returns the time from a tap on the ranges of a hazard point until their map is drawn, for the first and the second
 * opening.
 */
async function openRanges({ server, open }: Bench): Promise<[first: number, again: number]> {
  // A new context for each call, so the first opening can't profit from the cache of an earlier
  // run.
  const { page, context } = await open()
  const session = await openSession(server.origin, 'diaocha', demoPassword, '')
  await page.addInitScript((session) => {
    // Init scripts also run in the frames of a page. Only the top window needs to write the
    // session.
    if (window !== top) return
    for (const [name, value] of Object.entries(session)) localStorage.setItem(`app:${name}`, JSON.stringify(value))
  }, session)
  await page.goto(`${server.origin}/#/pages/application/dataCollection/selectXM`)
  await page.getByText('都江堰市10万调查项目').click()
  const ranges = page.locator('.page:not([inert])').getByRole('listitem').first().getByRole('button', { name: '范围' })
  await ranges.waitFor()
  // Wait, like a user who looks at the list first. Meanwhile the app preloads the code of the maps.
  await page.waitForTimeout(6000)
  const tap = () =>
    ranges.evaluate(async (button: HTMLElement) => {
      const start = performance.now()
      button.click()
      // The frame and its map may not exist yet. The empty object then gives `undefined`, and the
      // loop looks again 5 ms later.
      const drawn = () => {
        const { map } = (document.querySelector('iframe')?.contentWindow ?? {}) as Partial<MapWindow>
        return map?.isRendered()
      }
      while (!drawn()) await new Promise((next) => setTimeout(next, 5))
      return performance.now() - start
    })
  const first = await tap()
  await page.waitForTimeout(1000)
  await page.goBack()
  await page.waitForTimeout(1000)
  const again = await tap()
  await context.close()
  return [first, again]
}

/**
 * Opens the map editor through the harness page instead of the app, so the drawing is measured
 * without the way to it. It returns the frame when its map has been rendered.
 */
async function openMap(page: Page, origin: string, userInfo: object): Promise<Frame> {
  const preload = { userInfo, Code: 'bench', Type: 7, isEdit: true, loginflag: true, rowData: {} }
  await page.goto(`${origin}/tests/harness/map.html`)
  await page.waitForFunction(() => 'm' in window)
  await page.evaluate(
    (extras) =>
      (window as unknown as { m: { open(name: string, id: string, extras: object): Promise<void> } }).m.open(
        'mapDraw',
        'mapDrawId',
        extras,
      ),
    { preload },
  )
  const frame = (await (await page.waitForSelector('.webview iframe')).contentFrame())!
  await frame.waitForFunction(() => (window as unknown as Partial<MapWindow>).map?.isRendered())
  return frame
}

/** Frames per second while the view moves as a finger would move it. */
function framesWhileMoving(frame: Frame, by: 'pan' | 'zoom', zoom: number): Promise<number> {
  return frame.evaluate(
    async ([kind, level]) => {
      const { map } = window as unknown as MapWindow
      const view = map.getView()
      view.setCenter([103.6, 31])
      view.setZoom(level)
      // Gives the map time to load and draw at the new position, so this work isn't counted as
      // part of the movement.
      await new Promise((done) => setTimeout(done, 1500))
      view.beginInteraction()
      const start = performance.now()
      let frames = 0
      while (performance.now() - start < 2000) {
        const t = (performance.now() - start) / 2000
        const swing = Math.sin(t * Math.PI * 4)
        // The view is in degrees, and the resolution is degrees per pixel. So the centre swings
        // 100 pixels to either side, twice in two seconds. A zoom instead swings one level up and
        // down, for example from 6 to 8 around 7.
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

const measure: Measure = async (bench) => {
  const { server, open, report } = bench
  const times: [number, number][] = []
  for (let i = 0; i < 5; i++) times.push(await openRanges(bench))
  // The shortest first and the shortest second opening are chosen separately and may come from
  // different runs. Other work on the machine can only make a run longer.
  report('tap until the first map is drawn', Math.min(...times.map(([first]) => first)), 'ms', 300)
  report('tap until the map is drawn again', Math.min(...times.map(([, again]) => again)), 'ms', 300)

  const { userInfo } = (await openSession(server.origin, 'diaocha', demoPassword, '')) as { userInfo: object }
  const { page } = await open()
  const frame = await openMap(page, server.origin, userInfo)
  await frame.evaluate((count) => {
    const { mapCtlExt } = window as unknown as MapWindow
    // Makes a circle of 12 corners with a radius of 0.002 degrees. The 13th point repeats the
    // first, because `12 % 12` is 0, and this closes the ring as a polygon in WKT requires.
    const ring = (x: number, y: number) =>
      Array.from({ length: 13 }, (_, i) => {
        const angle = ((i % 12) / 12) * 2 * Math.PI
        return `${x + 0.002 * Math.cos(angle)} ${y + 0.002 * Math.sin(angle)}`
      }).join(',')
    // Places the polygons in a grid of 25 columns and 20 rows around the centre of the view. The
    // columns are 0.008 degrees apart and a polygon is 0.004 wide, so they don't overlap.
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
  report(`${POLYGONS} drawn polygons, panned`, await framesWhileMoving(frame, 'pan', 7), 'fps', 30)
  report(`${POLYGONS} drawn polygons, zoomed`, await framesWhileMoving(frame, 'zoom', 7), 'fps', 30)

  await frame.evaluate((count) => {
    const { mapCtlExt } = window as unknown as MapWindow
    mapCtlExt.addDrawDataFeatrues([], true)
    // Spreads the points over 97 to 108.5 degrees of longitude and 26 to 34.3 of latitude, in the
    // same places at every run.
    const points = Array.from({ length: count }, (_, i) => [
      97 + ((i * 7919) % 1150) / 100,
      26 + ((i * 104729) % 830) / 100,
    ])
    // Groups the points into square cells of `size` degrees and returns one bubble for each cell
    // that isn't empty. With 0.6, the point (103.6, 31) falls into the cell "172,51". A bubble
    // stands at the first point found in its cell, not at the centre, and counts all points of the
    // cell.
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
    // Draw one bubble for each county: the other administrative levels have fewer bubbles.
    mapCtlExt.addMarkerCluster(bubbles(0.6))
  }, POINTS)
  report(`${POINTS} points as bubbles of counties, panned`, await framesWhileMoving(frame, 'pan', 5), 'fps', 30)
  report(`${POINTS} points as bubbles of counties, zoomed`, await framesWhileMoving(frame, 'zoom', 5.5), 'fps', 30)
}
export default measure
