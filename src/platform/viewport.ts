import { reactive, readonly } from 'vue'
import type { WindowInfo } from './types'

const info = reactive<WindowInfo>({ width: 0, height: 0, keyboardOpen: false, statusBar: 0, unit: 0 })
/** Size of the part of the window that the soft keyboard doesn't cover. */
export const windowInfo = readonly(info) as Readonly<WindowInfo>

const tallestByWidth = new Map<number, number>()
const listeners: (() => void)[] = []
export const onWindowChange = (f: () => void) => void listeners.push(f)

const isTyping = () => {
  const el = document.activeElement
  return el instanceof HTMLElement && (el.isContentEditable || /^(INPUT|TEXTAREA)$/.test(el.tagName))
}

/** Closes the soft keyboard, which would otherwise cover what appears next. */
export const closeKeyboard = () => (document.activeElement as HTMLElement | null)?.blur()

function measure() {
  const view = window.visualViewport
  // Ignore pinch zoom, which shrinks the visual viewport but not the space of the app.
  const height = Math.round(view && view.scale < 1.01 ? view.height : window.innerHeight)
  // On a wide screen the app takes only a column of the window.
  const width = document.body.clientWidth
  tallestByWidth.set(width, Math.max(height, tallestByWidth.get(width) ?? 0))
  // A device with a mouse has a real keyboard. If its window becomes lower, the user has resized or zoomed the window.
  const hasSoftKeyboard = !matchMedia('(pointer: fine)').matches
  const keyboardOpen = hasSoftKeyboard && isTyping() && height < tallestByWidth.get(width)! - 120
  if (height === info.height && width === info.width && keyboardOpen === info.keyboardOpen) return
  Object.assign(info, { width, height, keyboardOpen, unit: width / 750 })
  document.documentElement.style.setProperty('--window-height', `${height}px`)
  for (const f of listeners) f()
  if (keyboardOpen) showField()
}

/** Scrolls the focused field to a place where neither the title bar nor a button bar covers it. */
function showField() {
  const field = document.activeElement!
  const { top, bottom } = field.getBoundingClientRect()
  // If the field is higher than the screen, do nothing: the browser itself keeps the current line visible.
  if (bottom - top > info.height - 128) return
  if (top < 56 || bottom > info.height - 72) field.scrollIntoView({ block: 'center' })
}

export function watchWindowSize() {
  const probe = document.body.appendChild(document.createElement('div'))
  probe.style.cssText = 'position:fixed;height:env(safe-area-inset-top,0px)'
  info.statusBar = probe.offsetHeight
  probe.remove()
  measure()
  addEventListener('resize', measure)
  window.visualViewport?.addEventListener('resize', measure)
}
