import { onScopeDispose, shallowRef } from 'vue'
import { offText } from '@/core/accuracy'
import type { Place } from '@/hazard/map/shapes'
import { device } from '@/platform/device'
import type { Page } from '@/platform/types'

const EVERY = 10_000

/** Where the phone is, while the page is on the screen. */
export function useOwnPlace(page: Page) {
  const own = shallowRef<Place>()
  let shown = false
  let asking = false
  let said = false
  async function find() {
    if (asking || !shown || document.hidden) return
    asking = true
    const found = await device.locate({ datum: 'wgs84' })
    asking = false
    if (!found) return
    own.value = found
    const off = offText(found.accuracy)
    // Once, not at every look.
    if (off && !said) page.toast(off)
    said = !!off
  }
  page.onShow(() => {
    shown = true
    void find()
  })
  page.onHide(() => void (shown = false))
  const timer = setInterval(find, EVERY)
  onScopeDispose(() => clearInterval(timer))
  return own
}
