/* The back key closes what is open over a web page before the page itself. */
import { onUnmounted, watch } from 'vue'
import type { BridgeFrame } from '@/platform/types'

const bridgeHere = () => (window.frameElement as BridgeFrame | null)?.bridge

/** Something else lies under the finger: it hears no second half of a double tap, as after what has been open. */
export const moved = () => bridgeHere()?.overlay(() => undefined)()

export function closeOnBack(isOpen: () => boolean, close: () => void): void {
  const bridge = bridgeHere()
  let release: (() => void) | undefined
  watch(isOpen, (open) => {
    release?.()
    release = open ? bridge?.overlay(close) : undefined
  })
  onUnmounted(() => release?.())
}
