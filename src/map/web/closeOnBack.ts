/* Lets the back key close what is open over a web page (a sheet, a dialog) before it closes the page itself. */
import { onUnmounted, watch } from 'vue'
import type { BridgeFrame } from '@/platform/types'

const ownBridge = () => (window.frameElement as BridgeFrame | null)?.bridge

/** Call this when the content under a finger changes: the app then ignores the second tap of a double tap. */
export const ignoreSecondTap = () => ownBridge()?.overlay(() => undefined)()

export function closeOnBack(isOpen: () => boolean, close: () => void): void {
  const bridge = ownBridge()
  let release: (() => void) | undefined
  watch(isOpen, (open) => {
    release?.()
    release = open ? bridge?.overlay(close) : undefined
  })
  onUnmounted(() => release?.())
}
