/* The stack of open pages: opens and closes pages, calls their hooks, and handles back presses. history.ts stores the
   stack in the browser's history, so that it can be restored after a reload. */
import { markRaw, nextTick, ref, shallowReactive, shallowRef, type Component, type Ref, type ShallowRef } from 'vue'
import { createEventHub, type EventHub } from '../bus'
import type { FrameWithBridge, PageRef, Pages, Query, QueryInput, Route } from '../types'
import { clearReloadMark, needsReload, reloadIfScriptsMissing, watchScripts } from '../update'
import { onWindowChange, watchWindowSize, windowInfo } from '../viewport'
import { readAddress, toQueryObject } from './address'
import { syncHistory, type StoredPage } from './history'
import { reportContentChange } from './tapBlock'

export interface PageOptions {
  /** Colour of the title bar, white by default. `none`: the page draws its own header. */
  bar?: 'blue' | 'none'
  /** Texts of the buttons at the right of the title bar. */
  buttons?: string[]
  /** The back key leaves the app from this page, even if other pages lie below it. */
  quit?: true
  /** Marks a page of the main tab bar. No code reads it. */
  tab?: true
  /** Marks a page with a native map. No code reads it. */
  native?: true
  /** The edge from which the page slides in; by default the right edge. */
  from?: 'bottom'
  /** Background of the page, as a CSS colour. */
  ground?: string
  /**
   * Query keys that only the previous page may set: secrets, decisions, server addresses. They are removed from an
   * address that another app or site has opened.
   */
  internalKeys?: readonly string[]
}
export type PageTable = readonly (readonly [route: string, title: string, options?: PageOptions])[]

export interface StartOptions {
  /** The first row is the entry page. */
  table: PageTable
  /**
   * Returns the component of a route. If the component is already loaded, returns it without a promise, so that the
   * page appears immediately.
   */
  load: (route: string) => Component | Promise<Component>
  /** Whether a page may open. If not, the entry page opens instead. */
  isAllowed?: (route: string) => boolean
  /** Can delay a page: it is created after the returned promise has ended, with or without an error. */
  beforeOpen?: (route: string) => Promise<unknown> | undefined
  /** Called on a fresh start, before the first page is chosen. */
  onFreshStart?: () => void
  /**
   * Called after a reload, with the routes of the previous pages. Returns the route to open in their place; `undefined`
   * restores the pages.
   */
  replaceRestored?: (routes: string[]) => string | undefined
  /** Called after a reload, when the previous pages are restored or `replaceRestored` has replaced them. */
  onRestored?: () => void
  /** Called when the user pressed back on the first page and only the next press closes the app. */
  onCannotLeave?: () => void
}

type Moment = 'load' | 'ready' | 'show' | 'hide' | 'unload' | 'back' | 'button' | 'resize' | 'scroll' | 'bottom'
export interface Hook {
  moment: Moment
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  f: (x: any) => unknown
  wasCalled?: boolean
}

export interface PageEntry extends PageRef {
  alive: boolean
  readonly options: PageOptions
  readonly title: Ref<string>
  readonly buttons: Ref<string[]>
  readonly view: ShallowRef<Component | undefined>
  readonly failed: Ref<boolean>
  /** Whether the page's components are mounted and its `load` hooks were called. */
  isStarted: boolean
  /** The loading of the page's code. `undefined`: loading has not started. */
  loading?: Promise<void>
  readonly hooks: Hook[]
  readonly local: EventHub
  el?: HTMLElement
  scroller?: HTMLElement
  /** The window size at the page's last `resize`. */
  size: string
  /** The query with which the page is restored after a reload. */
  queryAfterReload: Query
  /** Actions that wait until the page is on top again. */
  readonly waiting: (() => void)[]
}

export const stack = shallowReactive<PageEntry[]>([])
const top = () => stack.at(-1)
/** The open pages, the first one at the bottom. Every page stays mounted. */
export const getOpenPages = (): readonly PageRef[] => stack
/** Components drawn over all pages, added by the modules that need them. */
export const layersOverPages = shallowReactive<Component[]>([])
export const addLayerOverPages = (layer: Component) => void layersOverPages.push(markRaw(layer))
const closeListeners: ((page: PageEntry) => void)[] = []
/** Registers a listener for closed pages. Use this for parts that belong to a page but are displayed outside it. */
export const onPageClosed = (f: (page: PageEntry) => void) => void closeListeners.push(f)
let startSettings: StartOptions
let pageRows: Map<string, PageTable[number]>
let browserHistory: ReturnType<typeof syncHistory> | undefined
let lastId = 0
let lastPushTime = 0

export function createPageEntry(
  requestedRoute: string,
  requestedQuery: Query,
  opener?: PageEntry,
  id = ++lastId,
): PageEntry {
  const allowed = startSettings?.isAllowed?.(requestedRoute) ?? true
  const [route, query] = allowed ? [requestedRoute, requestedQuery] : [startSettings.table[0]![0], {}]
  const [, title = '', options = {}] = pageRows?.get(route) ?? []
  lastId = Math.max(lastId, id)
  return markRaw({
    id,
    route,
    query,
    opener,
    alive: true,
    api: {},
    options,
    title: ref(title),
    buttons: ref(options.buttons ?? []),
    view: shallowRef(),
    failed: ref(false),
    isStarted: false,
    hooks: [],
    local: createEventHub(),
    size: '',
    queryAfterReload: query,
    waiting: [],
  })
}

export function rememberPageValues(entry: PageEntry, changed: QueryInput) {
  entry.queryAfterReload = { ...entry.queryAfterReload, ...toQueryObject(changed) }
  if (stack.includes(entry)) browserHistory?.updateQueryAt(stack.indexOf(entry) + 1)
}

// ---- events of pages
export function callHooks(entry: PageEntry, moment: Moment, x?: unknown) {
  for (const hook of [...entry.hooks]) if (hook.moment === moment) callHook(hook, x)
}
function callHook(hook: Hook, x?: unknown) {
  const isFirstCall = !hook.wasCalled
  hook.wasCalled = true
  try {
    return hook.f(hook.moment === 'show' ? isFirstCall : x)
  } catch (error) {
    reportError(error) // report the error, so that a failing hook doesn't stop the page stack
  }
}
const windowSize = () => `${windowInfo.width}x${windowInfo.height}`

function showPage(entry: PageEntry) {
  if (!entry.isStarted) return void loadPage(entry)
  callHooks(entry, 'show')
  if (entry.size !== windowSize()) {
    entry.size = windowSize()
    callHooks(entry, 'resize', windowInfo)
  }
}

/**
 * Call this after the components of a page are mounted. Runs the page's `load` and `ready` hooks, and its `show` hooks
 * if the page is on top.
 */
export function startMountedPage(entry: PageEntry) {
  if (entry.isStarted || !entry.alive) return
  entry.isStarted = true
  entry.size = windowSize()
  callHooks(entry, 'load', entry.query)
  if (entry === top()) {
    // Block a second tap once more: a slow phone may have been busy with drawing, and handles the second tap only now.
    reportContentChange()
    showPage(entry)
  }
  void nextTick(() => callHooks(entry, 'ready'))
}

/**
 * Calls the hooks of a component that was mounted later than its page, for the events that the component has missed.
 */
export function callMissedHooks(entry: PageEntry, hooks: Hook[]) {
  if (!entry.isStarted) return
  const missed = (moment: Moment, x?: unknown) =>
    hooks.filter((hook) => hook.moment === moment && !hook.wasCalled).forEach((hook) => callHook(hook, x))
  missed('load', entry.query)
  if (entry === top() || !stack.includes(entry)) missed('show')
  void nextTick(() => missed('ready'))
}

// ---- loading a page's code
export function loadPage(entry: PageEntry): Promise<void> {
  return (entry.loading ??= fetchView(entry))
}

async function fetchView(entry: PageEntry) {
  entry.failed.value = false
  const isOnTop = () => entry === top()
  // A page that handles back presses may contain input. Its draft would survive a reload, but not the rest.
  const coversInput = () => stack.some((page) => page !== entry && page.hooks.some(({ moment }) => moment === 'back'))
  const ready = startSettings.beforeOpen?.(entry.route)?.catch(() => {})
  try {
    const found = startSettings.load(entry.route)
    const view = found instanceof Promise ? await found : found
    if (ready) await ready
    if (needsReload() && !coversInput() && (await reloadIfScriptsMissing(isOnTop))) return
    if (entry.alive) entry.view.value = markRaw(view)
    clearReloadMark()
  } catch (error) {
    console.warn(`The page ${entry.route} did not load`, error)
    if (await reloadIfScriptsMissing(isOnTop)) return
    entry.failed.value = true
    entry.loading = undefined // the next call tries again
  }
}

// ---- changes of the page stack
export function setPageElements(entry: PageEntry, el: HTMLElement, scroller: HTMLElement) {
  Object.assign(entry, { el, scroller })
  updateVisibility(entry)
}

function updateVisibility(entry: PageEntry) {
  if (!entry.el) return
  const covered = entry !== top()
  entry.el.style.display = covered ? 'none' : ''
  entry.el.inert = covered
}

/** The page whose `unload` hooks are running. It is already closed, but may still navigate and show messages. */
let unloadingPage: PageEntry | undefined

/**
 * Replaces the open pages, and calls the hooks of the pages that are shown, hidden or closed. If a hook navigates, it
 * calls this function again before the first call has ended. Therefore the stack changes before any hook runs, and the
 * first call must ask `top()` again after the hooks.
 */
function replaceStack(nextStack: PageEntry[], byAddress = false) {
  reportContentChange()
  const previousTop = top()
  const closed = stack.filter((entry) => !nextStack.includes(entry)).reverse()
  stack.splice(0, stack.length, ...nextStack)
  for (const entry of closed) entry.alive = false
  stack.forEach(updateVisibility)
  if (previousTop?.alive && previousTop !== top() && previousTop.isStarted) callHooks(previousTop, 'hide')
  for (const entry of closed) {
    unloadingPage = entry
    if (entry.isStarted) callHooks(entry, 'unload', byAddress)
    unloadingPage = undefined
    entry.hooks.length = entry.waiting.length = 0
    for (const f of closeListeners) f(entry)
  }
  const newTop = top()
  // If a hook has navigated, that call has already shown the page on top.
  if (newTop && newTop !== previousTop && newTop === nextStack.at(-1)) showPage(newTop)
  browserHistory?.followStack()
  // An action may navigate, too. The others then wait until the page is on top again.
  while (newTop && newTop === top() && newTop.waiting.length) newTop.waiting.shift()!()
}

/**
 * Runs an action of a page: immediately if the page is on top, later if the page is covered, and never if the page is
 * closed.
 */
export function runWhenOnTop<T>(entry: PageEntry, act: () => T): T | undefined {
  if (entry === top() || entry === unloadingPage) return act()
  if (entry.alive) entry.waiting.push(act)
  return undefined
}

/** Returns the page `n` levels below (1 by default), if that page is still open. */
export function pageBelow(of: PageRef, n = 1): PageRef | undefined {
  let page: PageRef | undefined = of
  for (; n > 0; n--) page = page?.opener
  return page?.alive ? page : undefined
}

function resolveTarget(url: string, query?: object): [route: string, query: Query] | undefined {
  const { route, query: written } = readAddress(url)
  if (pageRows.has(route)) return [route, { ...written, ...toQueryObject(query) }]
  console.error(`There is no page ${route}`)
  return undefined
}

/** Makes TypeScript accept a computed address as a route. An unknown route is refused when it is opened. */
export const addressAsRoute = <R extends Route>(address: string) => address as R

export const pages: Pages = {
  get stack() {
    return stack
  },
  push(url: string, query?: object) {
    const to = resolveTarget(url, query)
    if (!to) return undefined
    const from = top()
    const isSamePage = from?.route === to[0] && JSON.stringify(from.query) === JSON.stringify(to[1])
    if (isSamePage && performance.now() - lastPushTime < 500) return from // ignore a double tap
    lastPushTime = performance.now()
    const entry = createPageEntry(...to, from)
    replaceStack([...stack, entry])
    return entry
  },
  replace(url: string, query?: object) {
    const to = resolveTarget(url, query)
    if (!to) return undefined
    const entry = createPageEntry(...to, top()?.opener as PageEntry | undefined)
    replaceStack([...stack.slice(0, -1), entry])
    return entry
  },
  relaunch(url: string, query?: object) {
    const to = resolveTarget(url, query)
    if (!to) return undefined
    const entry = createPageEntry(...to)
    replaceStack([entry])
    return entry
  },
  back(n = 1) {
    if (stack.length > 1 && n > 0) replaceStack(stack.slice(0, Math.max(1, stack.length - n)))
  },
}

// ---- back
const overlays: { close: () => void; over?: PageEntry }[] = []

/**
 * Registers an overlay over a page, or over all pages. A back press calls `close` of the newest overlay. Returns a
 * function to call after the overlay was closed. `covers`: `false` for something that only handles the back press, such
 * as a drawing in progress.
 */
export function registerOverlay(close: () => void, over?: PageEntry, covers = true): () => void {
  // A framed web page has no page stack: register the overlay with the app around it.
  const bridge = (window.frameElement as FrameWithBridge | null)?.bridge
  if (bridge) return bridge.overlay(close, covers)
  const overlayEntry = { close, over }
  overlays.push(overlayEntry)
  if (covers) reportContentChange()
  return () => {
    const at = overlays.indexOf(overlayEntry)
    if (at < 0) return
    overlays.splice(at, 1)
    // The page beneath is visible again.
    if (covers) reportContentChange()
  }
}

/** Handles a press on the back key or on the arrow in the title bar. */
export function handleBackPress(by: 'key' | 'bar') {
  const page = top()!
  const topOverlay = overlays.findLast(({ over }) => !over || over === page)
  if (topOverlay) return topOverlay.close()
  const backHooks = page.hooks.filter((hook) => hook.moment === 'back').reverse()
  if (backHooks.some((hook) => callHook(hook, by) === true)) return
  if (stack.length === 1 || (by === 'key' && page.options.quit)) browserHistory?.leaveApp()
  // A hook may have closed the page itself.
  else if (page === top()) pages.back()
}

/**
 * Query keys with which pages remember their own state. They are restored from the history, but never read from an
 * address.
 */
const REMEMBERED_KEYS = ['typed', 'asks']

/**
 * Reads an address from outside the app, such as a link from a stranger. The address may open any page, but the page's
 * `internalKeys` and the `REMEMBERED_KEYS` are removed from the query.
 */
function parseExternalAddress(address: string): [route: string, query: Query] | undefined {
  const { route, query } = readAddress(address)
  const row = pageRows.get(route)
  if (!row) return undefined
  const removedKeys = [...REMEMBERED_KEYS, ...(row[2]?.internalKeys ?? [])]
  return [route, Object.fromEntries(Object.entries(query).filter(([key]) => !removedKeys.includes(key)))]
}

/**
 * Starts the page stack: restores the pages from before a reload, or opens the page of the address. Without such a
 * page, opens the entry page.
 */
export function startPages(startOptions: StartOptions) {
  startSettings = startOptions
  pageRows = new Map(startOptions.table.map((row) => [row[0], row]))
  watchScripts()
  watchWindowSize()
  onWindowChange(() => {
    const page = top()
    if (!page?.isStarted) return
    page.size = windowSize()
    callHooks(page, 'resize', windowInfo)
  })
  const entryPage = startOptions.table[0]![0]
  browserHistory = syncHistory({
    stack: () => stack.map(({ id, route, queryAfterReload }): StoredPage => ({ id, route, query: queryAfterReload })),
    onBack: () => handleBackPress('key'),
    onAddress: (address) => {
      const to = parseExternalAddress(address)
      if (to) replaceStack([createPageEntry(...to)], true)
    },
    onCannotLeave: () => startOptions.onCannotLeave?.(),
  })
  const address = location.hash.slice(1)
  const restoredPages = browserHistory.restore()
  if (!restoredPages) startOptions.onFreshStart?.()
  // If `replaceRestored` names a page to open in place of the previous pages, this page needs an unused id. Otherwise
  // the history would take it for a previous page.
  lastId = Math.max(0, ...(restoredPages ?? []).map(({ id }) => id))
  const replacementRoute = restoredPages && startOptions.replaceRestored?.(restoredPages.map(({ route }) => route))
  const previousPages = replacementRoute ? [{ id: ++lastId, route: replacementRoute, query: {} }] : restoredPages
  const pagesToRestore = previousPages?.filter(
    ({ route }) => pageRows.has(route) && (startOptions.isAllowed?.(route) ?? true),
  )
  if (!pagesToRestore?.length)
    return replaceStack([createPageEntry(...(parseExternalAddress(address) ?? ([entryPage, {}] as const)))])

  const entries: PageEntry[] = []
  for (const { route, query, id } of pagesToRestore) entries.push(createPageEntry(route, query, entries.at(-1), id))
  replaceStack(entries)
  startOptions.onRestored?.()
  // Also load the pages below the top page, because they may wait for a reply from the page above them.
  void (async () => {
    for (const entry of [...entries].reverse()) {
      if (entry.alive) await loadPage(entry)
      await new Promise((paint) => setTimeout(paint, 30))
    }
  })()
}
