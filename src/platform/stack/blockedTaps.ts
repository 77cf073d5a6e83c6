/* Decides where taps are blocked after the content of the screen has changed. The pane in PageHost.vue blocks them. */
import { computed, ref } from 'vue'
import { contentChangeCount } from './stack'

/** Radius of the circle around a tap in which a second tap is blocked. A tap outside the circle is intended. */
export const BLOCKED_RADIUS_PX = 32

let lastTap: { x: number; y: number; time: number; changeCount: number } | undefined

/** The last tap before the latest change. `undefined`: the user has not tapped recently, so block the whole screen. */
export const tapBeforeChange = computed(() => {
  // `lastTap` is not reactive. So this value stays the same until the next change, whatever the user taps meanwhile.
  void contentChangeCount.value
  return lastTap && performance.now() - lastTap.time < 1000 ? lastTap : undefined
})

/** The `contentChangeCount` of the change whose block has ended. */
const endedChangeCount = ref(-1)
/** Whether the user has tapped elsewhere since the latest change. The next tap is then no second tap. */
export const isBlockEnded = computed(() => endedChangeCount.value === contentChangeCount.value)

/** Remembers a tap in the app, or in a framed web page. */
export function rememberTap(x: number, y: number) {
  // Read this before `lastTap` is replaced: the value may not have been computed since the change.
  const previous = tapBeforeChange.value
  if (previous && Math.hypot(x - previous.x, y - previous.y) > BLOCKED_RADIUS_PX)
    endedChangeCount.value = contentChangeCount.value
  lastTap = { x, y, time: performance.now(), changeCount: contentChangeCount.value }
}

/** Blocks a second tap at the place of the last tap, unless a change since that tap already does. */
export function blockSecondTap() {
  if (lastTap?.changeCount === contentChangeCount.value) contentChangeCount.value++
}
