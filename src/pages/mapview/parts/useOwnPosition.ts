import { onScopeDispose, shallowRef } from 'vue'
import type { MapPosition } from '@/hazard/map/nativeMapTypes'
import { device } from '@/platform/device'
import type { Page } from '@/platform/types'

const INTERVAL_MS = 10_000

/** The position of the phone, updated while the page is visible. */
export function useOwnPosition(page: Page) {
  const position = shallowRef<MapPosition>()
  let shown = false
  let asking = false
  async function find() {
    if (asking || !shown || document.hidden) return
    asking = true
    const found = await device.locate({ datum: 'wgs84' })
    asking = false
    if (found) position.value = found
  }
  page.onShow(() => {
    shown = true
    void find()
  })
  page.onHide(() => void (shown = false))
  const timer = setInterval(find, INTERVAL_MS)
  onScopeDispose(() => clearInterval(timer))
  return position
}
