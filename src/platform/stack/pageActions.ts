import { dialogFunctionsOf, showLoading, messages } from '../messages'
import type { FrameWithBridge, Files, PageActions } from '../types'
import { pages, runWhenOnTop, type PageEntry } from './stack'

/** Loads the module for files only when a file is first opened, to keep the start fast. */
const openFile: Files['open'] = async (...a) => (await import('../files')).files.open(...a)

/** Returns the functions with which a page navigates and shows messages. Without `entry`, returns those of the app. */
export function pageFunctionsOf(entry?: PageEntry): PageActions {
  // A framed web page uses the functions of its host page.
  const bridge = (window.frameElement as FrameWithBridge | null)?.bridge
  if (bridge) return { ...bridge.pages, ...bridge.messages, openFile: bridge.files.open }
  if (!entry) return { ...pages, ...messages, openFile }
  const onTop =
    <A extends unknown[], T>(act: (...a: A) => T) =>
    (...a: A) =>
      runWhenOnTop(entry, () => act(...a))
  return {
    push: onTop(pages.push),
    replace: onTop(pages.replace),
    relaunch: onTop(pages.relaunch),
    back: onTop(pages.back),
    toast: onTop(messages.toast),
    openFile: onTop(openFile),
    ...dialogFunctionsOf(entry),
    loading: (text, blocks) => showLoading(text, blocks, entry),
  }
}
