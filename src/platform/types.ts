/* The phone under the app, as its users see it. Implementations stand beside this file. */

// ---- pages
/** Decoded once, complete; an absent key is absent, '' is ''. */
export type Query = Readonly<Record<string, string>>
/** undefined and null are left out, records and lists become JSON text. Never encoded by callers. */
export type QueryIn = Record<string, unknown>

export interface PageRef {
  readonly id: number
  readonly route: string
  readonly query: Query
  readonly opener?: PageRef
  readonly alive: boolean
  /** What the page exposes to pages above it: refreshCaseList, getDetail, FaceMessage, ... */
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  readonly api: Record<string, any>
}

/** Every route with the query it takes. Filled in by the page table. */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type
export interface Routes {}
export type Route = keyof Routes & string
/** Those that take whatever they are given. */
export type PlainRoute = { [R in Route]: QueryIn extends Routes[R] ? R : never }[Route]
/** A query may be left out when nothing in it is demanded. */
type To<R extends Route> =
  Partial<Routes[R]> extends Routes[R] ? [route: R, query?: Routes[R]] : [route: R, query: Routes[R]]

export interface Navigation {
  push<R extends Route>(...to: To<R>): PageRef | undefined
  replace<R extends Route>(...to: To<R>): PageRef | undefined
  /** Closes all pages and opens this one; serves as "switch tab" too. */
  relaunch<R extends Route>(...to: To<R>): PageRef | undefined
  /** Stops at the first page. */
  back(n?: number): void
}
/** Acts on whatever page is on top: for services, which belong to none. */
export interface Pages extends Navigation {
  /** Bottom first; every page stays mounted. */
  readonly stack: readonly PageRef[]
}
/**
 * What a page does of itself, also after waiting: at once while it is on top, when it is on top again while it is
 * covered, never once it is closed (a question is then answered 'dismissed').
 */
export interface PageActs extends Navigation, Messages {
  /** Shows a file: with a viewer, or the fitting app of the phone. */
  openFile(f: LocalFile): void
}

/** usePage(): for the page and every component inside it. */
export interface Page extends PageActs {
  readonly ref: PageRef
  readonly query: Query
  /** The page n below (1 by default), as long as it is open. Answers also when this page is closed. */
  below(n?: number): PageRef | undefined
  /** Publishes operations that pages above may call. */
  expose(api: Record<string, unknown>): void
  onLoad(f: (q: Query) => void): void
  onReady(f: () => void): void
  onShow(f: (first: boolean) => void): void
  onHide(f: () => void): void
  /** `byAddress`: another address was opened over all pages, and nobody was asked. */
  onUnload(f: (byAddress: boolean) => void): void
  /** true = handled, the page stays; the handler registered last is asked first. */
  onBack(f: (by: 'key' | 'bar') => boolean): void
  onTitleButton(f: (b: { index: number; text: string }) => void): void
  onResize(f: (w: WindowInfo) => void): void
  onScroll(f: (top: number) => void): void
  onReachBottom(f: () => void): void
  setTitle(text: string): void
  /** Replaces the buttons at the right of the title bar; an empty list takes them away. */
  setButtons(texts: string[]): void
  scrollTo(top: number): void
  /** Parts of its query that are others now, for when the phone closes the app and brings the page back. */
  remember(changed: QueryIn): void
  /** App-wide; listeners end with the page, what it emits carries the page. */
  readonly bus: Bus
  /** Heard only by this page's own components. */
  readonly local: Bus
}

export interface WindowInfo {
  width: number
  height: number
  keyboardOpen: boolean
  statusBar: number
  /** width / 750 */
  unit: number
}

// ---- events
/* eslint-disable @typescript-eslint/no-explicit-any */
export interface Bus {
  emit(event: string, payload?: unknown): void
  /** exclusive: of all exclusive listeners the newest living one hears. */
  on(event: string, f: (p: any) => void, o?: { once?: boolean; exclusive?: boolean }): () => void
  /** A picker's reply: one pending listener per page and event, heard when the sender was opened by this page or is no page. */
  answer(event: string, f: (p: any) => void): void
}
/* eslint-enable @typescript-eslint/no-explicit-any */

// ---- messages
export interface Messages {
  toast(text: string, o?: { at?: 'top' | 'centre' | 'bottom'; ms?: number; icon?: 'success'; blocks?: boolean }): void
  /** Queued, never replaced by a later one; 'dismissed' when the page that asked closes. */
  dialog(o: {
    title: string
    text: string
    ok?: string
    /** A third answer between the two. */
    other?: string
    cancel?: string | false
  }): Promise<'ok' | 'other' | 'cancel' | 'dismissed'>
  /** Index of the chosen item. */
  sheet(items: string[], title?: string): Promise<number | undefined>
  /** Counted; the returned release may be called twice. */
  /** `blocks`: nothing can be tapped until it is released. */
  loading(text: string, blocks?: boolean): () => void
}

// ---- device
export interface KeyValue {
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  get<T = any>(key: string): T | ''
  set(key: string, v: unknown): void
  remove(key: string): void
}
export interface Secret {
  /** `of`: whose it is. */
  keep(text: string, of?: string): Promise<void>
  read(): Promise<string>
  owner(): Promise<string | undefined>
  remove(): Promise<void>
}
/** path: '_doc/...' is kept, 'tmp/...' lives until the next reload. */
export interface LocalFile {
  path: string
  name: string
  ext: string
  type: string
  size: number
}
export interface Files {
  /** Asks "拍照 / 从相册选择" first, unless told. An empty list: nothing chosen. */
  images(o: { max: number; compressed?: boolean; from?: 'camera' | 'album' }): Promise<LocalFile[]>
  video(from?: 'camera'): Promise<LocalFile[]>
  any(mime?: string): Promise<LocalFile[]>
  /** Copies into _doc/. */
  keep(f: LocalFile, folder: string): Promise<LocalFile>
  write(path: string, data: Blob): Promise<LocalFile>
  read(path: string): Promise<Blob | undefined>
  list(folder: string): Promise<string[]>
  remove(path: string): Promise<boolean>
  url(path: string): Promise<string>
  /**
   * A picture as lists show it, of a path or of an address; only who looks at it takes the original. `stop` ends a
   * download that nobody waits for any more.
   */
  small(path: string, stop?: AbortSignal): Promise<string>
  dataUrl(path: string): Promise<string>
  compress(f: LocalFile, quality: number): Promise<LocalFile>
  preview(addresses: string[], start?: number): void
  open(f: LocalFile): void
  toAlbum(f: LocalFile): Promise<boolean>
  upload(
    url: string,
    f: LocalFile,
    form: Record<string, string>,
    header: Record<string, string>,
    progress?: (percent: number) => void,
  ): Promise<Reply | undefined>
  /** The whole file or nothing. */
  download(url: string, to: string, progress?: (percent: number) => void): Promise<LocalFile | undefined>
}
export interface Fix {
  longitude: number
  latitude: number
  accuracy: number
  /** Named parts in the order of the address service. */
  address?: [part: string, text: string][]
}
export interface Camera {
  /** Which camera is on; the other one may not exist. */
  readonly facing: 'user' | 'environment'
  flip(): Promise<void>
  snap(): Promise<LocalFile>
  stop(): void
}
export interface Device {
  locate(o: { datum: 'wgs84' | 'gcj02'; address?: boolean }): Promise<Fix | undefined>
  /** What a position in WGS-84 is called. */
  addressOf(at: { longitude: number; latitude: number }): Promise<Fix['address']>
  camera(el: HTMLElement, facing: 'user' | 'environment'): Promise<Camera | undefined>
  record(maxSeconds: number): Promise<{ stop(): Promise<LocalFile> } | undefined>
  allow(what: 'camera' | 'microphone' | 'location'): Promise<'granted' | 'refused'>
  awake(): () => void
  lockPortrait(): () => void
  call(phone: string): void
  navigate(to: { longitude: number; latitude: number; name: string }): void
}
export interface Update {
  readonly version: string
  /** Fetches the newest build; false: it did not arrive whole. */
  download(progress: (percent: number) => void): Promise<boolean>
  /** Puts it in place for the next start; false: there was no newer one. */
  install(): Promise<boolean>
  restart(): void
}

// ---- web pages in frames
export interface WebviewStyle {
  top?: number
  left?: number
  width?: number
  height?: number
  transparent?: boolean
  title?: {
    text: string
    background?: string
    color?: string
    size?: string
    buttons?: { text: string; tap?: () => void }[]
  }
  /** Stands in the title bar, without its buttons, while something else covers the web page. */
  over?: string
}
export interface Webview {
  readonly id: string
  /** A JSON copy of what the host handed over. */
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  readonly extras: any
  /** The option slot: a picked point comes back here as lonlat. */
  readonly options: Record<string, unknown>
  show(): void
  hide(): void
  close(): void
  style(s: WebviewStyle): void
  /** Calls a global function of the web page; nothing happens when it has none. */
  run(name: string, ...args: unknown[]): void
  /** false: its code did not come. */
  loaded(f: (came: boolean) => void): void
}
export interface Webviews {
  /** `owner`: the page that it stands in, which may be covered when it comes back after a reload; the one on top by default. */
  create(path: string, id: string, s: WebviewStyle, extras: object, owner?: PageRef): Webview
  byId(id: string): Webview | undefined
}
/** What a framed web page finds at `window.frameElement.bridge`. */
export interface FrameBridge {
  self: Webview
  pages: Navigation
  /** Opens another local web page over this one, under a title bar; it finds `title` and `value` in its extras. */
  open(path: string, title: string, value: object): void
  /** Opens another local web page in the same web-view. */
  load(path: string): void
  /**
   * Something lies open over the web page: the next back press calls `close`. Returns what to call when it has closed.
   * What only waits for the back press `covers` nothing.
   */
  overlay(close: () => void, covers?: boolean): () => void
  /** The web page stays, unseen, until this work has ended, even when its web-view is closed meanwhile. */
  finish(work: Promise<unknown>): void
  /** A call of the web page got no answer: the app hears of it as of its own. */
  noAnswer(): void
  db: Database
  files: Files
  device: Device
  messages: Messages
  window: WindowInfo
}
/** It outlives the web pages that are loaded into it. */
export type BridgeFrame = HTMLIFrameElement & { bridge?: FrameBridge }

// ---- database
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type Row = Record<string, any>
export interface Statement {
  sql: string
  values?: unknown[]
}
export type Ran = { ok: true; rows: Row[]; changes: number } | { ok: false; error: string }
export interface Database {
  run(s: Statement): Promise<Ran>
  /** One transaction, nothing of other callers in between; rows are the last statement's. */
  batch(s: Statement[]): Promise<Ran>
  /** Statements wait for it. */
  readonly ready: Promise<boolean>
}

// ---- requests
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export interface Reply<T = any> {
  statusCode: number
  data: T
  header: Record<string, string>
  errMsg: string
  config: object
}
export interface HttpRequest {
  url: string
  method: 'GET' | 'POST' | 'DELETE'
  data?: unknown
  header?: Record<string, string>
  /** Body as form fields instead of JSON. */
  form?: boolean
  timeout?: number
  /** Only looks whether somebody is there: silence is no news. */
  quiet?: boolean
}
export interface Http {
  /** Never rejects; undefined after a failed transfer (no connection, time-out). */
  request(r: HttpRequest): Promise<Reply | undefined>
}
