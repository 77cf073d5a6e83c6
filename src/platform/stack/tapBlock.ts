/*
 * Blocks second taps. Many users tap everything twice, and the second tap must not press what the first tap has put
 * under the finger. So when the content of the screen changes, taps near the last tap are blocked for a moment. If the
 * user has not tapped recently, the block covers the whole screen.
 *
 * During the block, a pane over the app catches the taps. But a busy phone may handle a tap only after the pane has
 * disappeared. So `watchTaps.ts` also asks `rememberTap` about each tap.
 */
import { shallowRef, watch } from 'vue'

/** How long a second tap is ignored. */
export const SECOND_TAP_MS = 350
/** Radius of the blocked circle around the last tap. A tap outside the circle is intended. */
export const RADIUS_PX = 32

let lastTap: { x: number; y: number; time: number } | undefined
/** Whether the content has changed since the last tap. Also `true` before the first tap. */
let hasChangedSinceTap = true
/**
 * The latest block. `until`: its end; 0 if the user has ended it, or if there was none yet. `centre`: the last tap
 * before the block; `undefined`: the whole screen is blocked.
 */
const block = shallowRef<{ until: number; centre?: typeof lastTap }>({ until: 0 })

/**
 * Begins a block. Call this when the content of the screen changes, for example when a page or an overlay opens. A local
 * web page calls `blockSecondTap` of its bridge instead.
 */
export function reportContentChange(): void {
  const now = performance.now()
  hasChangedSinceTap = true
  // `showBlocks` sets the exact end. Never wait for that: if the pane does not appear, no tap would count any more.
  block.value = { until: now + SECOND_TAP_MS, centre: lastTap && now - lastTap.time < 1000 ? lastTap : undefined }
}

/** Begins a block at the place of the last tap, unless a change since that tap has already done so. */
export function blockSecondTap(): void {
  if (!hasChangedSinceTap) reportContentChange()
}

/**
 * Remembers a tap in the app, or in a local web page. Returns whether it is a second tap, which must do nothing.
 * `waitMs`: how long the tap has waited for a busy phone.
 */
export function rememberTap(x: number, y: number, waitMs: number): boolean {
  const { centre } = block.value
  // After a tap elsewhere, the next tap is no second tap.
  if (centre && Math.hypot(x - centre.x, y - centre.y) > RADIUS_PX) block.value = { until: 0 }
  const time = performance.now()
  lastTap = { x, y, time }
  hasChangedSinceTap = false
  return time - waitMs < block.value.until
}

/**
 * Shows `pane` during each block. Otherwise the pane is hidden. Call this before `watchTaps`, which hides some events
 * from later listeners.
 */
export function showBlocks(pane: HTMLElement): void {
  // While a finger is on the screen, the pane lets events through, so that the user can scroll. When the finger is
  // lifted, the pane blocks again, before the browser sends the click. A touch that scrolls ends without `pointerup`.
  const onTouch = (event: Event) => {
    const { type, pointerType } = event as PointerEvent
    pane.style.pointerEvents = type === 'pointerdown' && pointerType === 'touch' ? 'none' : ''
  }
  for (const name of ['pointerdown', 'pointerup', 'touchend'])
    window.addEventListener(name, onTouch, { capture: true, passive: true })

  let animation: Animation | undefined
  function showPane() {
    animation?.cancel()
    const { until, centre } = block.value
    if (!until) return
    const { left } = document.body.getBoundingClientRect()
    pane.style.clipPath = centre ? `circle(${RADIUS_PX}px at ${centre.x - left}px ${centre.y}px)` : ''
    // Use no timer: Chromium delays timers while a finger is on the screen. `backwards`: show the pane before the next
    // frame, too.
    animation = pane.animate({ visibility: ['visible', 'visible'] }, { duration: SECOND_TAP_MS, fill: 'backwards' })
    // Start now. The browser would start with the last frame, which can be long ago on a slow phone. The limit keeps the
    // pane from blocking the app if the two clocks differ.
    const now = performance.now()
    animation.startTime = Math.min(now, Number(document.timeline.currentTime) + 1000)
    // Set the exact end of the block. This doesn't call `showPane` again: the watcher notices only a new `block.value`.
    block.value.until = now + SECOND_TAP_MS
  }
  watch(block, showPane, { flush: 'post', immediate: true })
}
