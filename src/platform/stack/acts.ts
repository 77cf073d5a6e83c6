import { askOn, loadingOn, messages } from '../messages'
import type { BridgeFrame, Files, PageActs } from '../types'
import { pages, whenOnTop, type Entry } from './stack'

/** Loaded when a file is first opened, to keep the start fast. */
const openFile: Files['open'] = async (...a) => (await import('../files')).files.open(...a)

/** Navigation and messages of one page; without a page those of the app. */
export function actsOf(entry?: Entry): PageActs {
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
    ...askOn(entry),
    loading: (text, blocks) => loadingOn(text, blocks, entry),
  }
}
