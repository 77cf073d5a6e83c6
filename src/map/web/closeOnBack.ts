/* The back key closes what is open over a web page before the page itself. */
import { onUnmounted, watch } from 'vue'
import type { BridgeFrame } from '@/platform/types'

export function closeOnBack(isOpen: () => boolean, close: () => void): void {
  const { bridge } = (window.frameElement as BridgeFrame | null) ?? {}
  let release: (() => void) | undefined
  watch(isOpen, (open) => {
    release?.()
    release = open ? bridge?.overlay(close) : undefined
  })
  onUnmounted(() => release?.())
}
