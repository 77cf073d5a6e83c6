/* How a local web page starts inside its web-view. */
import { createApp, type Component, type Plugin } from 'vue'
import { mouseAsFinger } from '@/platform/mouse'
import type { BridgeFrame } from '@/platform/types'
import { webKit } from '@/webkit'
import StartFailed from './StartFailed.vue'
import { loadCatalogue } from './view/catalogue'

/** `scripts`: components beyond those that every web page has. */
export function startFrame(page: Component, scripts: Plugin[] = []) {
  const bridge = (window.frameElement as BridgeFrame | null)?.bridge
  if (!bridge) throw new Error('This page opens inside the app only')
  const app = createApp(page, { bridge }).use(webKit)
  for (const script of scripts) app.use(script)
  mouseAsFinger()
  return app.mount('#app')
}

/** Mounts a page that shows a map; each gets the bridge to the app around it. */
export async function openFrame(page: Component, scripts?: Plugin[]) {
  if ((window.frameElement as HTMLElement | null)?.hidden) return undefined // its code is run ahead
  // The app around it sees by this that the script has come.
  document.querySelector('#app')!.innerHTML = '<p style="padding-top: 30vh; text-align: center">加载中...</p>'
  return startFrame((await loadCatalogue()) ? page : StartFailed, scripts)
}
