/* Measures how smoothly the hazard map and its list move, with as many visible points as a province has. */
import type { Frame } from '@playwright/test'
import { openSession } from '../../backend/client'
import { demoPassword } from '../../backend/seed/accounts'
import type OlMap from 'ol/Map.js'
import type VectorLayer from 'ol/layer/Vector.js'
import type { Measure } from './bench'

type MapWindow = Window & { map: OlMap }
const POINTS = 10_000

/** Frames per second while the map or the list moves for two seconds. */
const framesOf = (frame: Frame, kind: 'pan' | 'scroll') =>
  frame.evaluate(async (moving) => {
    const { map } = window as unknown as MapWindow
    const view = map.getView()
    const list = document.querySelector('.map-list')!
    const [x, y] = view.getCenter() as [number, number]
    // Tells OpenLayers that a user is moving the view, so that its layers behave as they do under
    // a finger.
    if (moving === 'pan') view.beginInteraction()
    const start = performance.now()
    let frames = 0
    while (performance.now() - start < 2000) {
      const t = (performance.now() - start) / 2000
      // `t` runs from 0 to 1 in two seconds, so the sine makes two full swings. The resolution
      // converts 100 pixels into map units: at t = 1/8 the centre lies 100 pixels beside its
      // start.
      if (moving === 'pan') view.setCenter([x + Math.sin(t * Math.PI * 4) * 100 * view.getResolution()!, y])
      else list.scrollTo(0, t * 16_000)
      await new Promise(requestAnimationFrame)
      frames++
    }
    if (moving === 'pan') view.endInteraction()
    return frames / 2
  }, kind)

const measure: Measure = async ({ server, open, report }) => {
  const points = server.store.rows('HAZARDBASICINFO')
  const { DISASTERNAME, DISASTERTYPE, LOCATION, PROVINCE, CITY, COUNTY } = points[0]!
  // Empties the array of the store in place, so the server works with the new points. The fields
  // of the first point must be copied before this line.
  points.length = 0
  // The multiplications scatter the points over a small area without random numbers, so every run
  // measures the same map. For i = 1 the longitude is 103.56 + 0.0719 and the latitude is 30.96 +
  // 0.0229.
  for (let i = 0; i < POINTS; i++)
    points.push({
      DISASTERNAME,
      DISASTERTYPE,
      LOCATION,
      PROVINCE,
      CITY,
      COUNTY,
      GUID: `point-${i}`,
      UNIFIEDCODE: `5101810${String(i).padStart(5, '0')}`,
      LONGITUDE: 103.56 + ((i * 7919) % 900) / 10_000,
      LATITUDE: 30.96 + ((i * 104729) % 1900) / 10_000,
    })
  const { page } = await open()
  const session = await openSession(server.origin, 'diaocha', demoPassword, '')
  await page.context().setStorageState({
    cookies: [],
    origins: [
      {
        origin: server.origin,
        localStorage: Object.entries(session).map(([name, value]) => ({
          name: `app:${name}`,
          value: JSON.stringify(value),
        })),
      },
    ],
  })
  await page.goto(`${server.origin}/#/pages/application/hazardMap/hazardMap`)
  const frame = (await (await page.waitForSelector('.webview iframe')).contentFrame())!
  await frame.getByText('隐患点').first().waitFor()
  await frame.evaluate(() => (window as unknown as MapWindow).map.getView().setZoom(8))
  // Measuring must not begin before one layer holds all the points, or a half-empty map would look
  // fast.
  await frame.waitForFunction(
    (count) =>
      (window as unknown as MapWindow).map
        .getLayers()
        .getArray()
        .some((layer) => (layer as VectorLayer).getSource()?.getFeatures?.().length === count),
    POINTS,
  )
  await page.waitForTimeout(2000)
  report(`${POINTS} points on the hazard map, panned`, await framesOf(frame, 'pan'), 'fps', 30)

  await frame.getByText('请输入您的查询内容').click()
  await frame.locator('.map-row').first().waitFor()
  await page.waitForTimeout(2000)
  report(`list of ${POINTS} hazard points, scrolled`, await framesOf(frame, 'scroll'), 'fps', 30)
  // Counts the rows that exist in the document after scrolling. A list that drew all its points
  // would show 10,000 here.
  report('drawn rows of this list', await frame.locator('.map-row').count(), 'rows', 20)
}
export default measure
