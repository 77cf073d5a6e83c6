import { reactive, readonly } from 'vue'
import type { WindowInfo } from './types'

const info = reactive<WindowInfo>({ width: 0, height: 0, keyboardOpen: false, statusBar: 0, unit: 0 })
/** The part of the screen that the app has to itself: without the soft keyboard. */
export const windowInfo = readonly(info) as Readonly<WindowInfo>

const tallest = new Map<number, number>()
const listeners: (() => void)[] = []
export const onWindowChange = (f: () => void) => void listeners.push(f)

const typing = () => {
  const el = document.activeElement
  return el instanceof HTMLElement && (el.isContentEditable || /^(INPUT|TEXTAREA)$/.test(el.tagName))
}

/** It covers what comes next. */
export const closeKeyboard = () => (document.activeElement as HTMLElement | null)?.blur()

function measure() {
  const view = window.visualViewport
  // Zooming in with two fingers also makes the visual viewport smaller, but takes nothing from the app.
  const height = Math.round(view && view.scale < 1.01 ? view.height : window.innerHeight)
  // On a wide screen the app has a part of the window.
  const width = document.body.clientWidth
  tallest.set(width, Math.max(height, tallest.get(width) ?? 0))
  // Beside a mouse there is a keyboard that takes no room: the window was made lower, or its page larger.
  const isSoft = !matchMedia('(pointer: fine)').matches
  const keyboardOpen = isSoft && typing() && height < tallest.get(width)! - 120
  if (height === info.height && width === info.width && keyboardOpen === info.keyboardOpen) return
  Object.assign(info, { width, height, keyboardOpen, unit: width / 750 })
  document.documentElement.style.setProperty('--window-height', `${height}px`)
  for (const f of listeners) f()
  if (keyboardOpen) showField()
}

/** The field in hand stays in sight, clear of the title bar and of a button bar at the bottom. */
function showField() {
  const field = document.activeElement!
  const { top, bottom } = field.getBoundingClientRect()
  // Of a text that is taller the browser shows the line that is written.
  if (bottom - top > info.height - 128) return
  if (top < 56 || bottom > info.height - 72) field.scrollIntoView({ block: 'center' })
}

export function watchWindow() {
  const probe = document.body.appendChild(document.createElement('div'))
  probe.style.cssText = 'position:fixed;height:env(safe-area-inset-top,0px)'
  info.statusBar = probe.offsetHeight
  probe.remove()
  measure()
  addEventListener('resize', measure)
  window.visualViewport?.addEventListener('resize', measure)
}
