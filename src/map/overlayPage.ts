/* Opens a web page on top of the current web page, which stays open. */
import type { FrameWithBridge, FrameBridge } from '@/platform/types'
import { isPageLoaded, LOAD_FAILED_TEXT } from '@/platform/webview/isPageLoaded'

export type OverlayBridge = FrameBridge & {
  /** Closes this page and shows the page under it. Missing if no page is under it. */
  close?: () => void
}

export function openOverlayPage(bridge: FrameBridge, address: string, title: string, closed: () => void): void {
  const container = document.createElement('div')
  container.textContent = '加载中...'
  container.style.cssText = 'position:fixed;inset:0;z-index:500;background:#fff;line-height:60vh;text-align:center'
  const frame = document.createElement('iframe') as FrameWithBridge
  frame.style.cssText = 'position:absolute;inset:0;width:100%;height:100%;border:0'
  const close = () => {
    release()
    container.remove()
    bridge.self.style({ coveredTitle: undefined })
    closed()
  }
  const release = bridge.overlay(close)
  frame.bridge = { ...bridge, close } as OverlayBridge
  frame.src = address
  frame.onload = () => {
    frame.style.background = '#fff'
    if (isPageLoaded(frame)) return
    close()
    bridge.messages.toast(LOAD_FAILED_TEXT)
  }
  container.append(frame)
  document.body.append(container)
  bridge.self.style({ coveredTitle: title })
}
