/* How a local web page starts inside its web-view. */
import { createApp, type Component } from 'vue'
import type { BridgeFrame, FrameBridge } from '@/platform/types'
import StartFailed from './StartFailed.vue'
import { loadCatalogue } from './view/catalogue'

const given = () => (window.frameElement as BridgeFrame | null)?.bridge

/** Mounts a page that shows a map; each gets the bridge to the app around it. */
export async function openFrame(page: Component, bridge: FrameBridge | undefined = given()) {
  if (!bridge) throw new Error('This page opens inside the app only')
  const ready = await loadCatalogue()
  return createApp(ready ? page : StartFailed, { bridge }).mount('#app')
}
