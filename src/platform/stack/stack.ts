import { markRaw, nextTick, ref, shallowReactive, shallowRef, type Component, type Ref, type ShallowRef } from 'vue'
import { exchange, type Exchange } from '../bus'
import type { BridgeFrame, PageRef, Pages, Query, QueryIn, Route } from '../types'
import { hasLoaded, takeNewBuild } from '../update'
import { onWindowChange, watchWindow, windowInfo } from '../viewport'
import { readAddress, toQuery } from './address'
import { keepHistory, type Kept } from './history'

export interface PageStyle {
  /** White by default; none: the page draws its own header. */
  bar?: 'blue' | 'none'
  /** At the right of the title bar. */
  buttons?: string[]
  /** The back key leaves the app here, wherever the page stands. */
  quit?: true
  /** A page of the phone's own tab bar. */
  tab?: true
  /** Drawn by an engine of its own. */
  native?: true
  /** Where the page slides in from. */
  from?: 'bottom'
  ground?: string
  /** Keys of its query that only the page before hands over: secrets, decisions, addresses of servers. No link brings them. */
  handed?: readonly string[]
}
export type PageTable = readonly (readonly [route: string, title: string, style?: PageStyle])[]

export interface StartOptions {
  /** The first row is the entry page. */
  table: PageTable
  /** A page that is there already is drawn without a wait. */
  load: (route: string) => Component | Promise<Component>
  /** Whether a page may open at all. The entry page comes in place of one that may not. */
  allows?: (route: string) => boolean
  /** Awaited before a page is created; it cannot refuse the page. */
  before?: (route: string) => Promise<unknown> | undefined
  /** Nothing is there from before: called before the first page is chosen. */
  fresh?: () => void
  /** Where to start when the pages from before a reload, with these routes, are not to come back. */
  instead?: (routes: string[]) => string | undefined
  /** The pages from before a reload are back. */
  restored?: () => void
  /** Back was pressed on the first page, and only the next press closes the app. */
  staying?: () => void
}

type Moment = 'load' | 'ready' | 'show' | 'hide' | 'unload' | 'back' | 'button' | 'resize' | 'scroll' | 'bottom'
export interface Hook {
  moment: Moment
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  f: (x: any) => unknown
  told?: boolean
}

export interface Entry extends PageRef {
  alive: boolean
  readonly style: PageStyle
  readonly title: Ref<string>
  readonly buttons: Ref<string[]>
  readonly view: ShallowRef<Component | undefined>
  readonly failed: Ref<boolean>
  /** Its components are mounted and told. */
  up: boolean
  /** Its code is being fetched, or is there. */
  opening?: Promise<void>
  readonly hooks: Hook[]
  readonly local: Exchange
  el?: HTMLElement
  scroller?: HTMLElement
  /** Window size that the page was last told. */
  size: string
  /** What it is brought back with after a reload. */
  kept: Query
  /** What it wanted to do while it was covered. */
  readonly waiting: (() => void)[]
}

export const stack = shallowReactive<Entry[]>([])
const top = () => stack.at(-1)
/** Bottom first; every page stays mounted. */
export const openPages = (): readonly PageRef[] => stack
/** What is drawn over the pages, brought along by the modules that need it. */
export const layers = shallowReactive<Component[]>([])
export const addLayer = (layer: Component) => void layers.push(markRaw(layer))
/** How often something has come into sight. */
export const arrivals = ref(0)
const closing: ((page: Entry) => void)[] = []
/** For what belongs to a page without standing in it. */
export const onClosed = (f: (page: Entry) => void) => void closing.push(f)
let options: StartOptions
let styles: Map<string, PageTable[number]>
let history: ReturnType<typeof keepHistory> | undefined
let lastId = 0
let pushedAt = 0

export function makeEntry(asked: string, given: Query, opener?: Entry, id = ++lastId): Entry {
  const allowed = options?.allows?.(asked) ?? true
  const [route, query] = allowed ? [asked, given] : [options.table[0]![0], {}]
  const [, title = '', style = {}] = styles?.get(route) ?? []
  lastId = Math.max(lastId, id)
  return markRaw({
    id,
    route,
    query,
    opener,
    alive: true,
    api: {},
    style,
    title: ref(title),
    buttons: ref(style.buttons ?? []),
    view: shallowRef(),
    failed: ref(false),
    up: false,
    hooks: [],
    local: exchange(),
    size: '',
    kept: query,
    waiting: [],
  })
}

export function remember(entry: Entry, changed: QueryIn) {
  entry.kept = { ...entry.kept, ...toQuery(changed) }
  if (stack.includes(entry)) history?.changed(stack.indexOf(entry) + 1)
}

// ---- what pages are told
export function tell(entry: Entry, moment: Moment, x?: unknown) {
  for (const hook of [...entry.hooks]) if (hook.moment === moment) call(hook, x)
}
function call(hook: Hook, x?: unknown) {
  const first = !hook.told
  hook.told = true
  try {
    return hook.f(hook.moment === 'show' ? first : x)
  } catch (error) {
    reportError(error) // one broken listener must not stop the page stack
  }
}
const size = () => `${windowInfo.width}x${windowInfo.height}`

function show(entry: Entry) {
  if (!entry.up) return void open(entry)
  tell(entry, 'show')
  if (entry.size !== size()) {
    entry.size = size()
    tell(entry, 'resize', windowInfo)
  }
}

/** Its components stand in the document. */
export function opened(entry: Entry) {
  if (entry.up || !entry.alive) return
  entry.up = true
  entry.size = size()
  tell(entry, 'load', entry.query)
  if (entry === top()) {
    // A cheap phone may be busy so long with drawing it that the second tap is heard only now.
    arrivals.value++
    show(entry)
  }
  void nextTick(() => tell(entry, 'ready'))
}

/** A component that joined an open page hears what it has missed. */
export function catchUp(entry: Entry, hooks: Hook[]) {
  if (!entry.up) return
  const missed = (moment: Moment, x?: unknown) =>
    hooks.filter((hook) => hook.moment === moment && !hook.told).forEach((hook) => call(hook, x))
  missed('load', entry.query)
  if (entry === top() || !stack.includes(entry)) missed('show')
  void nextTick(() => missed('ready'))
}

// ---- fetching a page's code
export function open(entry: Entry): Promise<void> {
  return (entry.opening ??= fetchView(entry))
}

async function fetchView(entry: Entry) {
  entry.failed.value = false
  const ready = options.before?.(entry.route)?.catch(() => {})
  try {
    const found = options.load(entry.route)
    const view = found instanceof Promise ? await found : found
    if (ready) await ready
    if (entry.alive) entry.view.value = markRaw(view)
    hasLoaded()
  } catch (error) {
    console.warn(`The page ${entry.route} did not load`, error)
    if (await takeNewBuild()) return
    entry.failed.value = true
    entry.opening = undefined // another try is one call away
  }
}

// ---- changes of the stack
export function attach(entry: Entry, el: HTMLElement, scroller: HTMLElement) {
  Object.assign(entry, { el, scroller })
  place(entry)
}

function place(entry: Entry) {
  if (!entry.el) return
  const covered = entry !== top()
  entry.el.style.display = covered ? 'none' : ''
  entry.el.inert = covered
}

/** A page that closes may still say its last words. */
let leaving: Entry | undefined

function change(next: Entry[], byAddress = false) {
  arrivals.value++
  const was = top()
  const closed = stack.filter((entry) => !next.includes(entry)).reverse()
  stack.splice(0, stack.length, ...next)
  for (const entry of closed) entry.alive = false
  stack.forEach(place)
  if (was?.alive && was !== top() && was.up) tell(was, 'hide')
  for (const entry of closed) {
    leaving = entry
    if (entry.up) tell(entry, 'unload', byAddress)
    leaving = undefined
    entry.hooks.length = entry.waiting.length = 0
    for (const f of closing) f(entry)
  }
  const now = top()
  if (now && now !== was && now === next.at(-1)) show(now)
  history?.follow()
  while (now && now === top() && now.waiting.length) now.waiting.shift()!()
}

/** What a page does belongs to that page: at once on top, later when covered, never when closed. */
export function whenOnTop<T>(entry: Entry, act: () => T): T | undefined {
  if (entry === top() || entry === leaving) return act()
  if (entry.alive) entry.waiting.push(act)
  return undefined
}

/** The page n below (1 by default), as long as it is open. */
export function below(of: PageRef, n = 1): PageRef | undefined {
  let page: PageRef | undefined = of
  for (; n > 0; n--) page = page?.opener
  return page?.alive ? page : undefined
}

function target(url: string, query?: object): [route: string, query: Query] | undefined {
  const { route, query: written } = readAddress(url)
  if (styles.has(route)) return [route, { ...written, ...toQuery(query) }]
  console.error(`There is no page ${route}`)
  return undefined
}

/** A route that is put together from parts, or comes from outside: looked up when it is opened, an unknown one is refused. */
export const routeOf = <R extends Route>(address: string) => address as R

export const pages: Pages = {
  get stack() {
    return stack
  },
  push(url: string, query?: object) {
    const to = target(url, query)
    if (!to) return undefined
    const from = top()
    const again = from?.route === to[0] && JSON.stringify(from.query) === JSON.stringify(to[1])
    if (again && performance.now() - pushedAt < 500) return from // a double tap
    pushedAt = performance.now()
    const entry = makeEntry(...to, from)
    change([...stack, entry])
    return entry
  },
  replace(url: string, query?: object) {
    const to = target(url, query)
    if (!to) return undefined
    const entry = makeEntry(...to, top()?.opener as Entry | undefined)
    change([...stack.slice(0, -1), entry])
    return entry
  },
  relaunch(url: string, query?: object) {
    const to = target(url, query)
    if (!to) return undefined
    const entry = makeEntry(...to)
    change([entry])
    return entry
  },
  back(n = 1) {
    if (stack.length > 1 && n > 0) change(stack.slice(0, Math.max(1, stack.length - n)))
  },
}

// ---- back
const overlays: { close: () => void; over?: Entry }[] = []

/**
 * What lies open over a page, or over all of them, is closed by the next back press, the newest first.
 * Returns what to call when it has closed. What only waits for the back press, such as a drawing, `covers` nothing.
 */
export function overlay(close: () => void, over?: Entry, covers = true): () => void {
  // A framed web page has no back key of its own.
  const bridge = (window.frameElement as BridgeFrame | null)?.bridge
  if (bridge) return bridge.overlay(close, covers)
  const it = { close, over }
  overlays.push(it)
  if (covers) arrivals.value++
  return () => {
    const at = overlays.indexOf(it)
    if (at < 0) return
    overlays.splice(at, 1)
    // What lay beneath is back.
    if (covers) arrivals.value++
  }
}

/** A press on the back key or on the arrow of the title bar. */
export function pressBack(by: 'key' | 'bar') {
  const page = top()!
  const open = overlays.findLast(({ over }) => !over || over === page)
  if (open) return open.close()
  const asked = page.hooks.filter((hook) => hook.moment === 'back').reverse()
  if (asked.some((hook) => call(hook, by) === true)) return
  if (stack.length === 1 || (by === 'key' && page.style.quit)) history?.leave()
  else if (page === top()) pages.back()
}

/** What pages remember of themselves: it comes back with the history and from nowhere else. */
const REMEMBERED = ['typed', 'asks']

/** An address may be anybody's: it opens every page, but says nothing that only the page before may say. */
function fromOutside(address: string): [route: string, query: Query] | undefined {
  const { route, query } = readAddress(address)
  const row = styles.get(route)
  if (!row) return undefined
  const kept = [...REMEMBERED, ...(row[2]?.handed ?? [])]
  return [route, Object.fromEntries(Object.entries(query).filter(([key]) => !kept.includes(key)))]
}

/** Opens the page of the address, or what stood there before a reload. */
export function startPages(given: StartOptions) {
  options = given
  styles = new Map(given.table.map((row) => [row[0], row]))
  watchWindow()
  onWindowChange(() => {
    const page = top()
    if (!page?.up) return
    page.size = size()
    tell(page, 'resize', windowInfo)
  })
  const entryPage = given.table[0]![0]
  history = keepHistory({
    stack: () => stack.map(({ id, route, kept }): Kept => ({ id, route, query: kept })),
    pressed: () => pressBack('key'),
    typed: (address) => {
      const to = fromOutside(address)
      if (to) change([makeEntry(...to)], true)
    },
    staying: () => given.staying?.(),
  })
  const address = location.hash.slice(1)
  const before = history.restore()
  if (!before) given.fresh?.()
  // What comes in their place is another page to the history.
  lastId = Math.max(0, ...(before ?? []).map(({ id }) => id))
  const instead = before && given.instead?.(before.map(({ route }) => route))
  const wanted = instead ? [{ id: ++lastId, route: instead, query: {} }] : before
  const kept = wanted?.filter(({ route }) => styles.has(route) && (given.allows?.(route) ?? true))
  if (!kept?.length) return change([makeEntry(...(fromOutside(address) ?? ([entryPage, {}] as const)))])

  const entries: Entry[] = []
  for (const { route, query, id } of kept) entries.push(makeEntry(route, query, entries.at(-1), id))
  change(entries)
  given.restored?.()
  // The pages beneath wait for answers of the one on top, so they come back as well, after it.
  void (async () => {
    for (const entry of [...entries].reverse()) {
      if (entry.alive) await open(entry)
      await new Promise((paint) => setTimeout(paint, 30))
    }
  })()
}
