import type { Page } from '@playwright/test'
import type OlMap from 'ol/Map.js'
import type { FrameWithBridge } from '../src/platform/types'
import { readTileColourAt } from '../backend/families/tiles'
import { expectColour } from './colours'
import { expect, hears, test } from './fixture'

const view = (page: Page) => page.frameLocator('.webview iframe')
const download = (page: Page) => view(page).frameLocator('iframe')
const button = (page: Page, name: string) => download(page).getByRole('button', { name, exact: true })
const dialog = (page: Page) => page.getByRole('alertdialog')
const confirm = (page: Page) => dialog(page).getByRole('button', { name: '确认' }).click()

async function openDownload(page: Page) {
  await view(page).getByRole('button', { name: '图层切换' }).click()
  await view(page).getByRole('button', { name: '下载', exact: true }).click()
}

test('a repeated download loads only the missing map tiles, and the maps of other pages show the tiles offline', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open('pages/user/myTodo/myTodo')
  await openDownload(page)
  await button(page, '下载').click()
  await expect(dialog(page)).toContainText('图层名称不能为空！')
  await confirm(page)
  await download(page).getByPlaceholder('请输入...').fill('a/b')
  await button(page, '下载').click()
  await expect(dialog(page)).toContainText('不能包含斜杠')
  await confirm(page)

  const type = async (name: string, value: string) => {
    await download(page).getByLabel(name, { exact: true }).fill(value)
    await download(page).getByLabel(name, { exact: true }).blur()
  }
  /** Whether the map shows the outline of a region: no tile contains its colour. */
  const hasOutline = () =>
    download(page)
      .locator('.map:visible canvas')
      .first()
      .evaluate((canvas: HTMLCanvasElement) => {
        const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height)
        return data.some((red, i) => i % 4 === 0 && red === 255 && data[i + 1] === 204 && data[i + 2] === 51)
      })
  await button(page, '行政区划').click()
  await button(page, '确认').click()
  await expect.poll(hasOutline).toBe(true)
  await download(page).getByPlaceholder('请输入...').fill('都江堰')
  for (const [side, value] of [
    ['北', '31.2'],
    ['南', '30.8'],
    ['西', '103.4'],
    ['东', '103.9'],
  ] as const)
    await type(side, value)
  await type('结束级', '99')
  await expect(download(page).getByLabel('结束级')).toHaveValue('18')
  await type('结束级', '8')
  await expect(download(page).getByText('共 20 张瓦片')).toBeVisible()
  // If the phone has no space for a tile, the download stops with a message.
  await page.evaluate(() => {
    const { files } = document.querySelector<FrameWithBridge>('.webview iframe')!.bridge!
    const { write } = files
    files.write = async () => {
      files.write = write
      throw new Error('手机存储空间不足')
    }
  })
  await button(page, '下载').click()
  await expect(dialog(page).getByText('手机存储空间不足', { exact: true })).toBeVisible()
  await confirm(page)
  server.fail('TileMatrix=7', { status: 500, times: 1 })
  await button(page, '下载').click()
  await expect(dialog(page)).toContainText('有 1 张瓦片没有下载成功')
  await confirm(page)
  await expect(button(page, '在线地图')).toBeVisible()

  // The form still contains the name, the area and the levels. So the user can tap "下载" again, and only the missing
  // tile is loaded.
  const before = server.calls('/wmts').length
  await button(page, '下载').click()
  await expect(dialog(page)).toContainText('下载成功！')
  await confirm(page)
  expect(server.calls('/wmts')).toHaveLength(before + 1)
  await expect(download(page).getByPlaceholder('请输入...')).toHaveValue('')

  // The successful download has cleared the form. So the page must find the area of the downloaded map in the stored
  // tiles.
  await button(page, '在线地图').click()
  await expect.poll(hasOutline).toBe(false)
  await button(page, '已下载（1）').click()
  await download(page).getByRole('checkbox', { name: '都江堰' }).click()
  const middle = () =>
    download(page)
      .locator('.map:visible canvas')
      .evaluate((canvas: HTMLCanvasElement) => {
        const { data } = canvas.getContext('2d')!.getImageData(canvas.width / 2, canvas.height / 2, 1, 1)
        return data[3]
      })
  await expect.poll(middle).toBe(255)

  await button(page, '返回').click()
  await expect(view(page).locator('iframe')).toHaveCount(0)
  await view(page).getByRole('button', { name: '图层切换' }).dblclick()
  // Wait: if the second click closed the list of base maps again, the list would disappear within this time.
  await page.waitForTimeout(500)
  await expect(view(page).getByRole('button', { name: '都江堰' })).toBeVisible()

  // Before the network fails, the user looks at the whole country. The map keeps this tile, which is too coarse to show
  // a river. The tile must not hide the downloaded tiles, which show the river.
  await app.open('pages/application/onCheck/onCheck')
  const showArea = (at: [number, number], zoom: number) =>
    view(page)
      .locator('body')
      .evaluate(
        (_, [zoom, at]) => {
          const { map } = window as unknown as { map: OlMap }
          map.getView().setCenter([...at])
          map.getView().setZoom(zoom)
        },
        [zoom, at] as const,
      )
  /** Colours of 30 pixels, from the middle of the map to the right: a single pixel could miss the narrow river. */
  const visibleColours = () =>
    view(page)
      .locator('body')
      .evaluate(() => {
        const { map } = window as unknown as { map: OlMap }
        const canvas = map.getTargetElement()!.querySelector('canvas')!
        const { data } = canvas.getContext('2d')!.getImageData(canvas.width / 2, canvas.height / 2, 30, 1)
        return Array.from({ length: 30 }, (_, n) => Array.from(data.slice(n * 4, n * 4 + 4)))
      })
  // Use an area without hazard points, because their markers would hide the tiles.
  const mountains: [number, number] = [97, 33.5]
  await showArea(mountains, 1)
  await expect(async () => expectColour(await visibleColours(), await readTileColourAt(mountains, 1))).toPass()
  server.fail('Vorandel.Server', { silent: true })
  const river: [number, number] = [103.5, 31.2]
  await showArea(river, 8)
  const blue = async () => Math.max(...(await visibleColours()).map(([red, , blue]) => blue! - red!))
  await expect.poll(blue).toBeGreaterThan(8)
})

test('the back key closes the open panels of a map page one after another before it leaves the page', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open('pages/user/myTodo/myTodo')
  await view(page).getByText('筛选').click()
  const drawer = view(page).getByRole('button', { name: '重置' })
  const wheels = view(page).locator('.van-picker')
  await view(page).getByRole('button', { name: '请选择...' }).first().click()
  await expect(wheels).toBeVisible()
  await page.goBack()
  await expect(wheels).toBeHidden()
  await expect(drawer).toBeVisible()
  await page.goBack()
  await expect(drawer).toBeHidden()

  const [title, refresh] = [page.locator('.webview h1'), page.locator('.webview').getByRole('button', { name: '刷新' })]
  await expect(refresh).toBeVisible()
  await openDownload(page)
  await expect(title).toHaveText('离线地图')
  await expect(refresh).toBeHidden()
  await download(page).getByPlaceholder('请输入...').fill('都江堰')
  await button(page, '行政区划').click()
  await expect(download(page).getByText('行政区划选择')).toBeVisible()
  await page.goBack()
  await expect(download(page).getByText('行政区划选择')).toBeHidden()
  await expect(download(page).getByPlaceholder('请输入...')).toHaveValue('都江堰')
  await page.goBack()
  await expect(view(page).locator('iframe')).toHaveCount(0)
  await expect(title).toContainText('我的待办')
  await expect(refresh).toBeVisible()
})

test('the page for map downloads keeps its zoom when the user switches from the plain map to satellite images', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open('pages/user/myTodo/myTodo')
  await openDownload(page)
  const scale = download(page).locator('.ol-scale-line-inner').first()
  await expect(scale).toHaveText('100 km')
  await button(page, '行政区划').click()
  await button(page, '确认').click()
  await expect(scale).toHaveText('50 km')
  const tiles = page.waitForResponse(/T=img_c/)
  await button(page, '影像').click()
  await tiles
  await expect(scale).toHaveText('50 km')
})

test('the page for map downloads offers levels that fit the area, but keeps a last level that the user has typed', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open('pages/user/myTodo/myTodo')
  await openDownload(page)
  const lastLevel = download(page).getByLabel('结束级')
  const type = async (name: string, value: string) => {
    await download(page).getByLabel(name, { exact: true }).fill(value)
    await download(page).getByLabel(name, { exact: true }).blur()
  }
  await expect(lastLevel).toHaveValue('4')
  await button(page, '行政区划').click()
  await button(page, '确认').click()
  await expect(lastLevel).toHaveValue('13')
  await expect(download(page).getByText('约 31 MB，16 分钟')).toBeVisible()
  await type('北', '30.2')
  await expect(lastLevel).toHaveValue('15')
  await type('结束级', '9')
  await type('北', '30.4')
  await expect(lastLevel).toHaveValue('9')
})

test('a double tap sets only one corner of the map area to download, not two corners', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/application/hazardMap/hazardMap')
  await openDownload(page)
  await expect(download(page).locator('.ol-scale-line-inner').first()).toHaveText('100 km')
  await hears(page)
  await button(page, '框选范围').click()
  await hears(page)
  await page.waitForTimeout(400)
  for (const [x, y] of [
    [100, 250],
    [101, 251],
  ] as const)
    await page.touchscreen.tap(x, y)
  await page.waitForTimeout(600)
  await page.touchscreen.tap(260, 420)
  const value = async (side: string) => Number(await download(page).getByLabel(side, { exact: true }).inputValue())
  await expect.poll(async () => (await value('北')) - (await value('南'))).toBeGreaterThan(0.5)
  await expect.poll(() => value('结束级')).toBeGreaterThan(4)
})

test('the back key stops a running map download', async ({ page, app, server }) => {
  await app.signIn('field')
  await app.open('pages/user/myTodo/myTodo')
  await openDownload(page)
  await download(page).getByPlaceholder('请输入...').fill('世界')
  server.fail('/wmts', { delay: 300 })
  await button(page, '下载').click()
  await expect(download(page).getByText(/^([3-9]|\d\d) \/ 340/)).toBeVisible()
  await page.goBack()
  await expect(page.getByText('已停止下载')).toBeVisible()
  await expect(button(page, '已下载（1）')).toBeVisible()
  await page.goBack()
  await expect(view(page).locator('iframe')).toHaveCount(0)
  await expect(view(page).getByRole('searchbox')).toBeVisible()
})

test('offline, the map shows downloaded tiles even if the same tiles had failed to load online before', async ({
  page,
  app,
}) => {
  await page.setViewportSize({ width: 320, height: 533 })
  await app.signIn('field')
  let network = false
  let failures = 0
  await page.route(/Vorandel\.Server/, (route) => {
    if (network) return route.continue()
    failures++
    return route.abort()
  })
  await app.open('pages/application/onCheck/onCheck')
  await expect.poll(() => failures).toBeGreaterThan(0)
  network = true

  const names = ['都江堰', '彭州', '汶川', '大邑', '崇州']
  await page.evaluate(async (names) => {
    const canvas = new OffscreenCanvas(256, 256)
    const pen = canvas.getContext('2d')!
    pen.fillStyle = '#f00'
    pen.fillRect(0, 0, 256, 256)
    const { files } = document.querySelector<FrameWithBridge>('.webview iframe')!.bridge!
    const tile = await canvas.convertToBlob()
    for (const name of names) await files.write(`_doc/offLineMap/${name}/vec/1/0000/0000_0001.png`, tile)
  }, names)
  await openDownload(page)
  await button(page, '返回').click()
  await view(page).getByRole('button', { name: '图层切换' }).click()
  for (const name of names) await view(page).getByRole('button', { name }).click({ trial: true })
  await page.goBack()

  network = false
  const visibleColours = () =>
    view(page)
      .locator('body')
      .evaluate(() => {
        const { map } = window as unknown as { map: OlMap }
        map.getView().setCenter([103.65, 31.02])
        map.getView().setZoom(2)
        const canvas = map.getTargetElement()!.querySelector('canvas')!
        return Array.from(canvas.getContext('2d')!.getImageData(10, canvas.height / 2, 1, 1).data)
      })
  await expect.poll(visibleColours).toEqual([255, 0, 0, 255])
})
