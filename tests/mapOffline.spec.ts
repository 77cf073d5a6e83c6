import type { BridgeFrame, FrameBridge } from '../src/platform/types'
import { expect, test } from './fixture'

test.use({ serviceWorkers: 'allow' })

test('a map page starts without a network', async ({ page, app, context }) => {
  test.slow() // the whole build goes onto the phone
  await app.open('pages/login/login')
  await page.evaluate(async () => void (await navigator.serviceWorker.ready))
  await page.reload()
  await context.setOffline(true)
  await page.evaluate(() => {
    const nothing = () => () => {}
    const preload = { userInfo: {}, rowData: {}, isEdit: true, loginflag: false }
    const frame = document.createElement('iframe') as BridgeFrame
    frame.style.cssText = 'position:fixed;inset:0;width:100%;height:100%;z-index:9999'
    frame.bridge = {
      self: { extras: { preload }, options: {} },
      overlay: nothing,
      db: { run: async () => ({ ok: true, rows: [], changes: 0 }) },
      files: { list: async () => [] },
      messages: { toast: nothing },
    } as unknown as FrameBridge
    frame.src = 'hybrid/html/views/mapDraw/page.html'
    document.body.append(frame)
  })
  await expect(page.frameLocator('iframe').getByRole('button', { name: '保存' })).toBeEnabled()
})
