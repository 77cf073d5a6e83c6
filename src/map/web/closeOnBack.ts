/* Makes the back key close an open sheet or dialog of a web page first, before it closes the page. */
import { onUnmounted, watch } from 'vue'
import type { FrameWithBridge } from '@/platform/types'

const ownBridge = () => (window.frameElement as FrameWithBridge | null)?.bridge

/**
 * Blocks the second tap of a double tap. Call this when a tap starts an animation that moves the content under the
 * finger. The app notices other changes itself.
 */
export const blockSecondTap = () => ownBridge()?.blockSecondTap()

export function closeOnBack(isOpen: () => boolean, close: () => void): void {
  const bridge = ownBridge()
  let release: (() => void) | undefined
  watch(isOpen, (open) => {
    release?.()
    release = open ? bridge?.overlay(close) : undefined
  })
  onUnmounted(() => release?.())
}
