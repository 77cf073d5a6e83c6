/* Starts a local web page, which the app shows in a frame. */
import { createApp, type Component, type Plugin } from 'vue'
import { emulateTouchWithMouse } from '@/platform/mouse'
import { watchTaps } from '@/platform/watchTaps'
import type { FrameWithBridge } from '@/platform/types'
import { webKitPlugin } from '@/webkit'
import StartFailed from './StartFailed.vue'
import { loadLayerCatalogue } from './view/catalogue'

/**
 * Mounts a web page. `scripts` are Vue plugins with further components, in addition to those that every web page has.
 */
export function startWebPage(page: Component, scripts: Plugin[] = []) {
  const bridge = (window.frameElement as FrameWithBridge | null)?.bridge
  if (!bridge) throw new Error('This page opens inside the app only')
  const app = createApp(page, { bridge }).use(webKitPlugin)
  for (const script of scripts) app.use(script)
  emulateTouchWithMouse()
  watchTaps(bridge.rememberTap, bridge.blockSecondTap)
  return app.mount('#app')
}

/** Mounts a page that shows a map. The page gets the bridge to the app as a prop. */
export async function startMapPage(page: Component, scripts?: Plugin[]) {
  // A hidden frame only preloads the code: don't create a map.
  if ((window.frameElement as HTMLElement | null)?.hidden) return undefined
  // Show a text immediately: if `#app` stays empty, the app believes that this script was not loaded.
  document.querySelector('#app')!.innerHTML = '<p style="padding-top: 30vh; text-align: center">加载中...</p>'
  return startWebPage((await loadLayerCatalogue()) ? page : StartFailed, scripts)
}
