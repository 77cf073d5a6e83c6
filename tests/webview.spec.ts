import type { Route, Webviews } from '../src/platform/types'
import { expect, test, type GroundPages } from './fixture'

declare const t: { log: string[]; pages: GroundPages }
declare const webviews: Webviews

test.beforeEach(async ({ page, app: _ }) => {
  await page.goto('/tests/harness/webview.html')
  await page.evaluate(() => t.pages.push('t/b'))
  await page.getByLabel('b 输入').waitFor()
})

/** Opens a local web page as a host page does: the local web page stays hidden until it has loaded. */
const open = (page: import('@playwright/test').Page) =>
  page.evaluate(
    () =>
      new Promise<void>((done) => {
        const style = { title: { text: '核查', buttons: [{ text: '新增', tap: () => void t.log.push('新增') }] } }
        const view = webviews.create('./frame', 'onCheckId', style, { preload: { userName: 'a', list: [1] } })
        view.onLoaded(() => {
          view.show()
          done()
        })
      }),
  )

test('a local web page keeps its input while another page covers it, and closes together with its host page', async ({
  page,
}) => {
  await open(page)
  const frame = page.frameLocator('iframe')
  await frame.getByLabel('页内输入').fill('画了一半')
  await page.getByRole('button', { name: '新增' }).last().click()
  expect(await page.evaluate(() => t.log)).toContain('新增')

  const takeCalls = () =>
    page.frames()[1]!.evaluate(() => (window as never as { received: unknown[] }).received.splice(0))
  // A component in the frame gets the events of a page that has just opened. `ready` is the last of them.
  await page
    .frames()[1]!
    .waitForFunction(() => String((window as never as { received: unknown[] }).received).includes('ready'))
  expect(await takeCalls()).toEqual(expect.arrayContaining([['load'], ['show'], ['ready']]))
  await page.evaluate(() => {
    const view = webviews.byId('onCheckId')!
    view.run('refreshList', [1, 2])
    view.run('notThere')
    view.style({ title: { text: '核查（2）' } })
  })
  expect(await takeCalls()).toEqual([['refresh', 2]])
  await expect(page.getByRole('heading', { name: '核查（2）' })).toBeVisible()
  expect(await page.evaluate(() => webviews.byId('onCheckId')!.options.lonlat)).toEqual(['104.060000', '30.670000'])

  // The local web page opens a page of the app. When that page closes, the local web page still has its input.
  await page.frames()[1]!.evaluate(() => {
    const { bridge } = window.frameElement as import('../src/platform/types').FrameWithBridge
    bridge!.pages.push('t/c' as Route, { secret: 'a' } as never)
  })
  await expect(page.getByLabel('c 输入')).toBeVisible()
  // The local web page is the previous page of the new page, so it may pass values that a URL can't pass.
  expect(await page.evaluate(() => t.pages.stack.at(-1)!.query)).toEqual({ secret: 'a' })
  await expect(page.locator('iframe')).toBeHidden()
  await page.goBack()
  await expect(frame.getByLabel('页内输入')).toHaveValue('画了一半')
  expect(await takeCalls()).toContainEqual(['resize', 360])

  await page.goBack()
  await expect(page.getByLabel('a 输入')).toBeVisible()
  await expect(page.locator('iframe')).toHaveCount(0)
})

test('opening a web page twice creates only one frame, and changing the URL of the frame adds no step for the back key', async ({
  page,
}) => {
  await open(page)
  await open(page)
  await expect(page.locator('iframe')).toHaveCount(1)
  await page.frames()[1]!.evaluate(() => {
    const { bridge } = window.frameElement as import('../src/platform/types').FrameWithBridge
    bridge!.load('./frame.html?next')
  })
  await expect.poll(() => page.frames()[1]!.url()).toContain('next')
  expect(await page.frames()[1]!.evaluate(() => 'bridge' in window.frameElement!)).toBe(true)
  await page.goBack()
  await expect(page.getByLabel('a 输入')).toBeVisible()
})

test('the back key first closes a panel that is open in a framed web page, and then the page around the frame', async ({
  page,
}) => {
  await open(page)
  await page.frames()[1]!.evaluate(() => {
    const { bridge } = window.frameElement as import('../src/platform/types').FrameWithBridge
    const closed = bridge!.overlay(() => {
      document.title = 'closed'
      closed()
    })
  })
  await page.goBack()
  await expect.poll(() => page.frames()[1]!.title()).toBe('closed')
  await expect(page.locator('iframe')).toBeVisible()
  await page.getByRole('button', { name: '返回' }).last().click()
  await expect(page.getByLabel('a 输入')).toBeVisible()
})
