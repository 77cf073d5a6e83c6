/* Shows web pages in frames over a page of the app. A framed web page uses the functions of the app through its bridge
   (`FrameBridge` in types.ts). */
import { markRaw, reactive, shallowReactive } from 'vue'
import { bus } from './bus'
import { database } from './db'
import { device } from './device'
import { files } from './files'
import { blockSecondTap, rememberTap } from './stack/tapBlock'
import { pageFunctionsOf } from './stack/pageActions'
import { addLayerOverPages, onPageClosed, registerOverlay, stack, type PageEntry } from './stack/stack'
import type { FrameWithBridge, FrameBridge, PageRef, Webview, Webviews, WebviewStyle } from './types'
import { windowInfo } from './viewport'
import { isPageLoaded, LOAD_FAILED_TEXT } from './webview/isPageLoaded'
import WebviewLayer from './webview/WebviewLayer.vue'

export interface WebviewEntry {
  readonly key: number
  readonly owner?: PageEntry
  readonly address: string
  readonly bridge: FrameBridge
  readonly state: { shown: boolean; style: WebviewStyle }
  frame?: FrameWithBridge
  /** Callbacks that wait until the web page has loaded; `undefined` after the first load. */
  waiting?: ((isLoaded: boolean) => void)[]
  /** Unfinished work of the web page. A closed frame stays in the document until this work has ended. */
  readonly work: Set<Promise<unknown>>
  /** Nobody sees or finds a closed web page any more, but its frame may still be in the document. */
  closed?: true
}

export const webviewEntries = shallowReactive<WebviewEntry[]>([])
let lastKey = 0

const addressOf = (path: string) => new URL(path.endsWith('.html') ? path : `${path}.html`, document.baseURI).href
// Copy values: reactive objects can't be passed to another document, and neither side may change the other's data.
const copy = <T>(value: T): T => (value === undefined ? value : JSON.parse(JSON.stringify(value)))

/**
 * Creates a web page. The app uses `handle`, and the web page in the frame uses `view.bridge`. `view` is the entry in
 * `webviewEntries`. It is created after `handle`, but the functions of `handle` need it.
 */
function create(path: string, id: string, style: WebviewStyle, extras: object, ownerRef?: PageRef): Webview {
  webviews.byId(id)?.close()
  /** Functions that tell `registerOverlay` that an overlay was closed. */
  const overlayEnds: (() => void)[] = []
  const state = reactive({ shown: false, style: { ...style } })
  const handle: Webview = {
    id,
    extras: copy(extras),
    options: {},
    show() {
      state.shown = true
    },
    hide() {
      state.shown = false
    },
    close() {
      overlayEnds.splice(0).forEach((endOverlay) => endOverlay())
      state.shown = false
      view.closed = true
      if (!view.work.size) removeFrame()
    },
    style(s) {
      const title = s.title && { ...state.style.title, ...s.title }
      Object.assign(state.style, s, title && { title })
    },
    run(name, ...args) {
      const page = view.frame?.contentWindow as unknown as Record<string, unknown> | null | undefined
      const calledFunction = page?.[name]
      if (typeof calledFunction === 'function') calledFunction(...args.map(copy))
    },
    onLoaded(f) {
      if (view.waiting) view.waiting.push(f)
      else f(isPageLoaded(view.frame!))
    },
  }
  const removeFrame = () => {
    const at = webviewEntries.indexOf(view)
    if (at >= 0) webviewEntries.splice(at, 1)
  }
  const owner = (ownerRef as PageEntry | undefined) ?? stack.at(-1)
  const ownerActions = pageFunctionsOf(owner)
  const view: WebviewEntry = markRaw({
    key: ++lastKey,
    owner,
    address: addressOf(path),
    state,
    waiting: [],
    work: new Set(),
    bridge: {
      self: handle,
      pages: ownerActions,
      open(next, title, value) {
        // `create` first closes a web page with the same id, so a double tap opens only one page.
        const openedPage = create(next, `above:${next}`, { title: { text: title } }, { title, value }, owner)
        webviewEntries.at(-1)!.bridge.overlay(() => openedPage.close())
        openedPage.show()
        openedPage.onLoaded((isLoaded) => {
          if (isLoaded) return
          openedPage.close()
          ownerActions.toast(LOAD_FAILED_TEXT)
        })
      },
      // Use `replace`, which adds no entry to the browser's history. Otherwise the next back press would only return to
      // the previous web page of this frame.
      load: (next) => view.frame?.contentWindow?.location.replace(addressOf(next)),
      overlay(close, covers) {
        const endOverlay = registerOverlay(close, view.owner, covers)
        overlayEnds.push(endOverlay)
        return endOverlay
      },
      rememberTap(x, y, waitMs) {
        const { left, top } = view.frame!.getBoundingClientRect()
        return rememberTap(left + x, top + y, waitMs)
      },
      blockSecondTap,
      finish(work) {
        view.work.add(work)
        const ended = () => {
          view.work.delete(work)
          if (view.closed && !view.work.size) removeFrame()
        }
        void work.then(ended, ended)
      },
      noAnswer: () => bus.emit('noAnswer'),
      db: database,
      files,
      device,
      messages: ownerActions,
      window: windowInfo,
    },
  })
  webviewEntries.push(view)
  return handle
}

export const webviews: Webviews = {
  create,
  byId: (id) => webviewEntries.find((view) => !view.closed && view.bridge.self.id === id)?.bridge.self,
}

/** Attaches the bridge right after the frame is added to the document, before the web page's scripts run. */
export function attachBridge(view: WebviewEntry, frame: FrameWithBridge) {
  view.frame = frame
  frame.bridge = view.bridge
}

export function onFrameLoaded(view: WebviewEntry) {
  const callbacks = view.waiting ?? []
  view.waiting = undefined
  const isLoaded = isPageLoaded(view.frame!)
  callbacks.forEach((f) => f(isLoaded))
}

addLayerOverPages(WebviewLayer)
onPageClosed((page) => webviewEntries.filter((view) => view.owner === page).forEach((view) => view.bridge.self.close()))
