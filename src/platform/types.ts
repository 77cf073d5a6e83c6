/* Interfaces of the platform layer, which gives the app access to the phone. The modules next to this file
   implement them. */

// ---- pages
/** The query of a page, already decoded. A missing key is undefined, an empty value is ''. */
export type Query = Readonly<Record<string, string | undefined>>
/** A query as callers write it, not encoded. null and undefined are left out; objects and lists become JSON text. */
export type QueryInput = Record<string, unknown>

export interface PageRef {
  readonly id: number
  readonly route: string
  readonly query: Query
  readonly opener?: PageRef
  readonly alive: boolean
  /** Functions that the page offers to the pages that it has opened, such as `refreshCaseList` or `getDetail`. */
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  readonly api: Record<string, any>
}

/** Every route with the type of its query. The page table (`src/pages.ts`) adds the routes. */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type
export interface Routes {}
export type Route = keyof Routes & string
/** Routes of pages that accept any query. */
export type RouteWithAnyQuery = { [R in Route]: QueryInput extends Routes[R] ? R : never }[Route]
/** Arguments of a navigation. The query is optional if it has no required key. */
type To<R extends Route> =
  Partial<Routes[R]> extends Routes[R] ? [route: R, query?: Routes[R]] : [route: R, query: Routes[R]]

export interface Navigation {
  push<R extends Route>(...to: To<R>): PageRef | undefined
  replace<R extends Route>(...to: To<R>): PageRef | undefined
  /** Closes all pages and opens this page. Also used to switch between the main tabs. */
  relaunch<R extends Route>(...to: To<R>): PageRef | undefined
  /** Closes `n` pages (1 by default), but never the first page. */
  back(n?: number): void
}
/**
 * Navigation for services, which belong to no page. These functions act immediately, while those of a page wait until
 * the page is on top.
 */
export interface Pages extends Navigation {
  /** The open pages, the first one at the bottom. Every page stays mounted. */
  readonly stack: readonly PageRef[]
}
/**
 * Actions of one page. They run immediately while the page is on top, wait while the page is covered, and do nothing
 * after the page was closed. A question of a closed page resolves with 'dismissed'.
 */
export interface PageActions extends Navigation, Messages {
  /** Opens a file with the app's viewer or a suitable app of the phone. */
  openFile(f: LocalFile): void
}

/** The result of `usePage()`, for a page and every component inside it. */
export interface Page extends PageActions {
  readonly ref: PageRef
  readonly query: Query
  /**
   * Returns the page `n` levels below (1 by default), if that page is still open. Works even after this page was
   * closed.
   */
  pageBelow(n?: number): PageRef | undefined
  /** Offers functions to the pages that this page opens. */
  expose(api: Record<string, unknown>): void
  onLoad(f: (q: Query) => void): void
  onReady(f: () => void): void
  onShow(f: (first: boolean) => void): void
  onHide(f: () => void): void
  /**
   * `byAddress`: the page was closed because the user opened another address, so the page could not ask about unsaved
   * input.
   */
  onUnload(f: (byAddress: boolean) => void): void
  /**
   * `f` returns `true` if it has handled the back press. The page then stays open. The handler that was registered last
   * is called first.
   */
  onBack(f: (by: 'key' | 'bar') => boolean): void
  onTitleButton(f: (b: { index: number; text: string }) => void): void
  onResize(f: (w: WindowInfo) => void): void
  onScroll(f: (top: number) => void): void
  onReachBottom(f: () => void): void
  setTitle(text: string): void
  /** Replaces the buttons at the right of the title bar; an empty list removes them. */
  setButtons(texts: string[]): void
  scrollTo(top: number): void
  /** Changes keys of the query with which the page is restored after the phone has closed the app. */
  remember(changed: QueryInput): void
  /** Events of the whole app. A listener is removed together with the component that has added it. */
  readonly bus: Bus
  /** Events between the components of this page only. */
  readonly localBus: Bus
}

export interface WindowInfo {
  width: number
  height: number
  keyboardOpen: boolean
  statusBar: number
  /** Window width divided by 750. */
  unit: number
}

// ---- events
/* eslint-disable @typescript-eslint/no-explicit-any */
export interface Bus {
  emit(event: string, payload?: unknown): void
  /**
   * Adds a listener and returns a function that removes it. `exclusive`: only the newest exclusive listener gets the
   * event.
   */
  on(event: string, f: (p: any) => void, o?: { once?: boolean; exclusive?: boolean }): () => void
  /**
   * Waits for a reply from a service or from a page that this page has opened. Replies from other pages are ignored. A
   * second call for the same event replaces the first call.
   */
  onReply(event: string, f: (p: any) => void): void
}
/* eslint-enable @typescript-eslint/no-explicit-any */

// ---- messages
export interface Messages {
  toast(text: string, o?: { at?: 'top' | 'centre' | 'bottom'; ms?: number; icon?: 'success'; blocks?: boolean }): void
  /**
   * Shows a dialog. Further dialogs wait until it is closed. 'dismissed': the page of the dialog was closed, or the
   * user pressed back in a dialog without a cancel button.
   */
  dialog(o: {
    title: string
    text: string
    ok?: string
    /** Text of a third button, between the two others. */
    other?: string
    cancel?: string | false
    /** Shows the button `ok` in red, because it deletes something. */
    danger?: boolean
  }): Promise<'ok' | 'other' | 'cancel' | 'dismissed'>
  /** Shows a bottom sheet and returns the index of the chosen item; `undefined` if the user cancels. */
  sheet(items: string[], title?: string): Promise<number | undefined>
  /**
   * Shows a loading indicator until the returned function is called. `blocks`: the user can't tap anything meanwhile.
   */
  loading(text: string, blocks?: boolean): () => void
}

// ---- device
export interface KeyValueStore {
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  get<T = any>(key: string): T | ''
  set(key: string, v: unknown): void
  remove(key: string): void
}
export interface SecretStore {
  /** Stores the text encrypted. `of`: the owner of the text. */
  keep(text: string, of?: string): Promise<void>
  read(): Promise<string>
  owner(): Promise<string | undefined>
  remove(): Promise<void>
}
/** A file on the phone. Files under `_doc/` are permanent, those under `tmp/` last until the next reload. */
export interface LocalFile {
  path: string
  name: string
  ext: string
  type: string
  size: number
}
export interface Files {
  /**
   * Lets the user take or choose photos. Without `from`, the user is asked which of the two. An empty list: the user
   * has chosen nothing. `onChosen` is called before the photos are compressed.
   */
  images(o: {
    max: number
    compressed?: boolean
    from?: 'camera' | 'album'
    onChosen?: () => void
  }): Promise<LocalFile[]>
  video(from?: 'camera'): Promise<LocalFile[]>
  any(mime?: string): Promise<LocalFile[]>
  /** Copies a file into a folder of `_doc/`, where it is permanent. */
  keep(f: LocalFile, folder: string): Promise<LocalFile>
  write(path: string, data: Blob): Promise<LocalFile>
  read(path: string): Promise<Blob | undefined>
  list(folder: string): Promise<string[]>
  remove(path: string): Promise<boolean>
  url(path: string): Promise<string>
  /**
   * Returns the URL of a photo's thumbnail, or of the photo itself if there is no thumbnail. `path`: a file on the
   * phone or a URL on a server. `stop` cancels a download that is no longer needed.
   */
  thumbnail(path: string, stop?: AbortSignal): Promise<string>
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
  /** Downloads a file. `undefined`: the download failed, and no part of it is stored. */
  download(url: string, to: string, progress?: (percent: number) => void): Promise<LocalFile | undefined>
}
export interface PositionFix {
  longitude: number
  latitude: number
  accuracy: number
  /**
   * Parts of the postal address, each with its name, such as ['city', '成都市']. The parts have the order in which the
   * address service returns them.
   */
  address?: [part: string, text: string][]
}
export interface Camera {
  /** The camera in use. `flip` switches to the other camera if the phone has two. */
  readonly facing: 'user' | 'environment'
  flip(): Promise<void>
  snap(): Promise<LocalFile>
  stop(): void
}
export interface Device {
  /**
   * `permissionTimeout`: how long to wait for the user to answer the question for the permission, one minute by default.
   */
  locate(o: {
    datum: 'wgs84' | 'gcj02'
    address?: boolean
    permissionTimeout?: number
  }): Promise<PositionFix | undefined>
  /** Returns the postal address of a WGS-84 position. */
  addressOf(at: { longitude: number; latitude: number }): Promise<PositionFix['address']>
  camera(el: HTMLElement, facing: 'user' | 'environment'): Promise<Camera | undefined>
  record(maxSeconds: number): Promise<{ stop(): Promise<LocalFile> } | undefined>
  requestPermission(what: 'camera' | 'microphone' | 'location'): Promise<'granted' | 'refused'>
  awake(): () => void
  lockPortrait(): () => void
  call(phone: string): void
  navigate(to: { longitude: number; latitude: number; name: string }): void
}
export interface Update {
  readonly version: string
  /** Downloads the newest build of the app. `false`: the download failed. */
  download(progress: (percent: number) => void): Promise<boolean>
  /** Activates the downloaded build for the next start. `false`: there is no such build, or the change failed. */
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
  /** Title that is shown, without buttons, while something else covers the web page. */
  coveredTitle?: string
}
export interface Webview {
  readonly id: string
  /** A JSON copy of the data that the host page passed. */
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  readonly extras: any
  /** Values that the host page and the web page exchange. A picked point is returned here as `lonlat`. */
  readonly options: Record<string, unknown>
  show(): void
  hide(): void
  close(): void
  style(s: WebviewStyle): void
  /** Calls a global function of the web page, if the page has it. */
  run(name: string, ...args: unknown[]): void
  /** Calls `f` after the page has loaded. `isLoaded` is `false` if the page's code could not be loaded. */
  onLoaded(f: (isLoaded: boolean) => void): void
}
export interface Webviews {
  /**
   * `owner`: the page around the web page, by default the page on top. A page that is restored after a reload may be
   * covered, so it passes its own `ref`.
   */
  create(path: string, id: string, s: WebviewStyle, extras: object, owner?: PageRef): Webview
  byId(id: string): Webview | undefined
}
/** Functions of the app that a framed web page can use, at `window.frameElement.bridge`. */
export interface FrameBridge {
  self: Webview
  pages: Navigation
  /**
   * Opens another local web page on top of this one, with a title bar. The other page finds `title` and `value` in its
   * `extras`.
   */
  open(path: string, title: string, value: object): void
  /** Replaces the web page in this frame by another local web page. */
  load(path: string): void
  /**
   * Registers an overlay over the web page. A back press calls `close`. Returns a function to call after the overlay
   * was closed. `covers`: `false` for something that only handles the back press, such as a drawing in progress.
   */
  overlay(close: () => void, covers?: boolean): () => void
  /**
   * Tells the app where the user has tapped in the web page, and how long the tap has waited for a busy phone. Returns
   * whether this is a second tap, which must do nothing.
   */
  rememberTap(x: number, y: number, waitMs: number): boolean
  /** Ignores a tap at the place of the last one for a moment: a tap has changed what is under the finger. */
  blockSecondTap(): void
  /**
   * Keeps the web page running until this work has ended. If its frame is closed meanwhile, the web page continues
   * hidden.
   */
  finish(work: Promise<unknown>): void
  /** Reports that a request of the web page got no response. */
  noAnswer(): void
  db: Database
  files: Files
  device: Device
  messages: Messages
  window: WindowInfo
}
/** The frame element. The bridge stays when the frame loads another web page. */
export type FrameWithBridge = HTMLIFrameElement & { bridge?: FrameBridge }

// ---- database
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type Row = Record<string, any>
export interface Statement {
  sql: string
  values?: unknown[]
}
export type SqlResult = { ok: true; rows: Row[]; changes: number } | { ok: false; error: string }
export interface Database {
  run(s: Statement): Promise<SqlResult>
  /**
   * Runs the statements in one transaction, without statements of other callers in between. Returns the rows of the
   * last statement.
   */
  batch(s: Statement[]): Promise<SqlResult>
  /** Whether the database could be opened. Statements wait for this. */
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
  /** Send the data as form fields instead of JSON. */
  form?: boolean
  timeout?: number
  /** Don't report a missing response to the app: the request only checks whether the server responds. */
  quiet?: boolean
}
export interface Http {
  /** Never rejects. `undefined`: no response (no connection, or a time-out). */
  request(r: HttpRequest): Promise<Reply | undefined>
}
