/* Recognises the second tap of a double tap. */
import { BLOCKED_RADIUS_PX, latestChange, taps } from './blockedTaps'
import { contentChangeCount } from './stack'

/**
 * Remembers a tap in the app, or in a framed web page. Returns whether it is a second tap, which must do nothing.
 * `waitMs`: how long the tap has waited for a busy phone. The pane may have disappeared meanwhile.
 */
export function rememberTap(x: number, y: number, waitMs: number): boolean {
  // Read this before `taps.last` is replaced: the value may not have been computed since the change.
  const change = latestChange.value
  const { tap } = change
  if (tap && Math.hypot(x - tap.x, y - tap.y) > BLOCKED_RADIUS_PX) change.isBlockEnded = true
  const time = performance.now()
  taps.last = { x, y, time, changeCount: contentChangeCount.value }
  return !change.isBlockEnded && time - waitMs < change.until
}

/** Blocks a second tap at the place of the last tap, unless a change since that tap already does. */
export function blockSecondTap() {
  if (taps.last?.changeCount === contentChangeCount.value) contentChangeCount.value++
}
