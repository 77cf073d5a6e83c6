/*
 * Checks that the drawing page starts without a network once the service worker has stored the
 * app, with a small imitation of the bridge instead of the real one.
 */
import type { FrameWithBridge, FrameBridge } from '../src/platform/types'
import { expect, test } from './fixture'

test.use({ serviceWorkers: 'allow' })

test('the page for drawing on the map can be opened offline', async ({ page, app, context }) => {
  test.slow() // the service worker stores the whole build on the phone
  await app.open('pages/login/login')
  await page.evaluate(async () => void (await navigator.serviceWorker.ready))
  // The reload happens under the active service worker, before the network is cut.
  await page.reload()
  await context.setOffline(true)
  await page.evaluate(() => {
    const doNothing = () => () => {}
    const preload = { userInfo: {}, rowData: {}, isEdit: true, loginflag: false }
    const frame = document.createElement('iframe') as FrameWithBridge
    frame.style.cssText = 'position:fixed;inset:0;width:100%;height:100%;z-index:9999'
    // The bridge must be set before `src`, so that the page finds it when its scripts start.
    frame.bridge = {
      self: { extras: { preload }, options: {} },
      overlay: doNothing,
      db: { run: async () => ({ ok: true, rows: [], changes: 0 }) },
      files: { list: async () => [] },
      messages: { toast: doNothing },
    } as unknown as FrameBridge
    frame.src = 'hybrid/html/views/mapDraw/page.html'
    document.body.append(frame)
  })
  await expect(page.frameLocator('iframe').getByRole('button', { name: '保存' })).toBeEnabled()
})
