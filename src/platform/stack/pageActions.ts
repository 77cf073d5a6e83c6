import { dialogsOf, showLoading, messages } from '../messages'
import type { BridgeFrame, Files, PageActions } from '../types'
import { pages, whenOnTop, type PageEntry } from './stack'

/** Loaded when a file is first opened, to keep the start fast. */
const openFile: Files['open'] = async (...a) => (await import('../files')).files.open(...a)

/** Navigation and messages of one page; without a page those of the app. */
export function actionsOf(entry?: PageEntry): PageActions {
  // A framed web page uses those of its host page.
  const bridge = (window.frameElement as BridgeFrame | null)?.bridge
  if (bridge) return { ...bridge.pages, ...bridge.messages, openFile: bridge.files.open }
  if (!entry) return { ...pages, ...messages, openFile }
  const onTop =
    <A extends unknown[], T>(act: (...a: A) => T) =>
    (...a: A) =>
      whenOnTop(entry, () => act(...a))
  return {
    push: onTop(pages.push),
    replace: onTop(pages.replace),
    relaunch: onTop(pages.relaunch),
    back: onTop(pages.back),
    toast: onTop(messages.toast),
    openFile: onTop(openFile),
    ...dialogsOf(entry),
    loading: (text, blocks) => showLoading(text, blocks, entry),
  }
}
