/* A web page over another one, which stays as it is beneath. */
import type { BridgeFrame, FrameBridge } from '@/platform/types'

export type OverBridge = FrameBridge & {
  /** Back to the page beneath; absent when there is none. */
  close?: () => void
}

export function openOver(bridge: FrameBridge, address: string, title: string, closed: () => void): void {
  const frame = document.createElement('iframe') as BridgeFrame
  frame.style.cssText = 'position:fixed;inset:0;z-index:500;width:100%;height:100%;border:0;background:#fff'
  const close = () => {
    release()
    frame.remove()
    bridge.self.style({ over: undefined })
    closed()
  }
  const release = bridge.overlay(close)
  frame.bridge = { ...bridge, close } as OverBridge
  frame.src = address
  document.body.append(frame)
  bridge.self.style({ over: title })
}
