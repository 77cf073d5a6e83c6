/* Where taps are blocked after the content of the screen has changed. The pane in PageHost.vue blocks them. */
import { computed, shallowReactive } from 'vue'
import { contentChangeCount } from './stack'

/** Radius of the circle around a tap in which a second tap is blocked. A tap outside the circle is intended. */
export const BLOCKED_RADIUS_PX = 32

/** The last tap; `secondTaps.ts` stores it. That file is loaded after the first page. */
export const taps: { last?: { x: number; y: number; time: number; changeCount: number } } = {}

export const latestChange = computed(() => {
  // `taps` is not reactive. So `tap` stays the same until the next change, whatever the user taps meanwhile.
  void contentChangeCount.value
  const time = performance.now()
  return shallowReactive({
    /** When the block ends. A tap that ended earlier is ignored, even if a busy phone handles it later. */
    until: time + 350,
    /** The last tap before the change. `undefined`: the user has not tapped recently, so block the whole screen. */
    tap: taps.last && time - taps.last.time < 1000 ? taps.last : undefined,
    /** Whether the user has tapped elsewhere since the change. The next tap is then no second tap. */
    isBlockEnded: false,
  })
})
