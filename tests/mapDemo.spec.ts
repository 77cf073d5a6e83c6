/* The sample page for developers, which combines all parts of the map kit. */
import type OlMap from 'ol/Map.js'
import type { DrawKit } from '../src/map/kit/aboutDraw'
import type { createSideMenuState } from '../src/webkit/demo/samples'
import { expect, test } from './fixture'

type SampleWindow = Window & {
  map: OlMap
  ready: boolean
  mapTool: { aboutDraw: DrawKit }
  toTheLonLat(): void
  shell: ReturnType<typeof createSideMenuState>
}

test.use({ viewport: { width: 1000, height: 700 }, isMobile: false })
test.beforeEach(async ({ page }) => {
  await page.goto('/tests/harness/mapDemo.html')
  await page.waitForFunction(() => (window as unknown as SampleWindow).ready)
})

test('the sample page of the map kit can switch the base map, and add and remove markers, charts and the legend', async ({
  page,
  server,
}) => {
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const layers = () =>
    page.evaluate(() =>
      (window as unknown as SampleWindow).map
        .getAllLayers()
        .map((layer) => layer.get('name'))
        .filter((name) => /^(baseLayer|zjLayer)$/.test(name)),
    )
  const markers = () =>
    page.evaluate(() =>
      (window as unknown as SampleWindow).map
        .getAllLayers()
        .filter((layer) => layer.getZIndex() === 28)
        .map((layer) => (layer.getSource() as unknown as { getFeatures(): [] }).getFeatures().length)
        .filter(Boolean),
    )
  await page.getByText('卫星').click()
  await page.getByText('卫星').click()
  await page.getByText('地图', { exact: true }).click()
  expect((await layers()).sort()).toEqual(['baseLayer', 'zjLayer'])
  await expect(page.locator('.cRed')).toHaveText('地图')

  await press('加标记')
  await press('加标记')
  expect(await markers()).toEqual([4])
  await page.evaluate(() => (window as unknown as SampleWindow).toTheLonLat())
  expect((await markers()).sort()).toEqual([1, 4])
  await press('删标记')
  expect(await markers()).toEqual([4])

  await press('图例')
  await expect(page.locator('#tuli')).toBeHidden()
  await press('柱图')
  await press('柱图')
  await press('线图')
  await press('饼图')
  await expect(page.locator('.chartbox canvas')).toHaveCount(3)
  await press('图例')
  await press('图例')
  await expect(page.locator('#tuliUl li')).toHaveCount(11)
  await press('删弹窗')
  await expect(page.locator('.chartbox')).toHaveCount(0)
  await expect(page.locator('#tuli')).toBeHidden()
  await page.getByTitle('距离测量').click()
  await page.locator('#map').hover()
  await expect(page.getByText('点击地图开始绘制')).toBeVisible()
  await press('柱图')
  await expect(page.locator('.chartbox canvas')).toHaveCount(1)

  await page.getByText('GIS图层').click()
  await page.getByText('基础地质').click()
  await page.getByText('卫星').click()
  await page.getByText('在线').click()
  await expect(page.locator('.cRed')).toHaveText('地图')
  await expect(page.locator('.chartbox')).toHaveCount(0)
  await expect.poll(() => server.calls('DataServer').some(({ query }) => query.T === 'cva_c')).toBe(true)
  await page.getByText('离线').click()
  await expect.poll(() => server.calls('全球天地图地图0-4').length).toBeGreaterThan(0)
  expect(await markers()).toEqual([])
})

test('the sample page reports the centre and radius of a drawn circle, and ignores a measured line', async ({
  page,
}) => {
  const messages: string[] = []
  page.on('dialog', (dialog) => {
    messages.push(dialog.message())
    void dialog.accept()
  })
  const map = page.locator('#map')
  await page.getByTitle('距离测量').click()
  await map.click({ position: { x: 200, y: 300 } })
  await map.dblclick({ position: { x: 300, y: 300 } })
  await page.getByRole('button', { name: '读取' }).click()
  expect(messages).toEqual([])
  await page.evaluate(() => (window as unknown as SampleWindow).mapTool.aboutDraw.circle())
  await map.click({ position: { x: 300, y: 300 } })
  await page.waitForTimeout(300)
  await map.click({ position: { x: 360, y: 300 } })
  await page.getByRole('button', { name: '读取' }).click()
  expect(messages).toEqual([expect.stringMatching(/^圆心:[\d.]+,[\d.]+ {2}, {2}半径:[\d.]+$/)])
})

test('the user can open and close the tree of sample pages, and the page moves to the right while the menu is open', async ({
  page,
}) => {
  await expect(page.getByText('三', { exact: true })).toBeHidden()
  await page.locator('.api_nav i').click()
  await expect(page.getByText('三', { exact: true })).toBeVisible()
  await page.locator('.api_nav i').click()
  await expect(page.getByText('三', { exact: true })).toBeHidden()

  const left = () => page.locator('#app').evaluate((app) => app.getBoundingClientRect().left)
  const toggle = () => page.evaluate(() => (window as unknown as SampleWindow).shell.menuToggle())
  const home = await left()
  await toggle()
  await expect.poll(left).toBe(home + 260)
  await toggle()
  await expect.poll(left).toBe(home)
})
