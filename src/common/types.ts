/* Shapes that services, widgets and pages share. */
import type { Option } from '@/core/options'
import type { Page, Reply, Row } from '@/platform/types'

// ---- requests
export interface Credentials {
  token?: string
  tenantId?: string
  BladeAuth?: string
  CaptchaCode?: string
  key?: string
  appkey?: string
}

/** One server call as data. `endpoint()` makes the function that sends it. */
export interface Endpoint<A extends unknown[], R> {
  method: 'GET' | 'POST' | 'DELETE'
  /** Which server: both back-ends (default) or the media server. */
  at?: 'base' | 'media'
  /** Begins with "/". Wrap each variable segment in encodeURIComponent. */
  path: string | ((...a: A) => string)
  /** Keys written into the address, in this order. */
  address?: (...a: A) => [name: string, value: unknown][]
  /** GET: query; otherwise the body; a text goes out as it is. */
  data?: (...a: A) => unknown
  /** Body as form fields instead of JSON. */
  form?: true
  /** Sent with the token alone; a lost session does not open the sign-in page. */
  unwatched?: true
  as: (...a: A) => Credentials | undefined
  /** One of the readers beside `endpoint()`. */
  reply: (r: Reply | undefined, ...a: A) => R
}

/** Body of the training back-end. */
export interface ApiResult<T = unknown> {
  code: number
  success: boolean
  data: T
  msg: string
}
export interface TrainingPage<T> {
  records: T[]
  total: number
  size: number
  current: number
}
/** Body of the hazard back-end. */
export interface HazardResult<T = unknown> {
  Success: boolean
  Result: T
}
export interface HazardPage<T> {
  rows: T[]
  /** Rows of the whole list. */
  records: number
  /** Pages of the whole list. */
  total: number
  page: number
}
export interface SaveResult {
  /** 1 = done. */
  type: number
  message: string
  /** New key, comma-joined keys, or the record. */
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  resultdata: any
}

// ---- session
export interface UserInfo {
  token?: string
  userId?: string
  userID?: string
  userName?: string
  RealName?: string
  role?: string
  xzqhcode?: string
  xzqhname?: string
  phone?: string
  OrganizeId?: string
  wkt?: string
  areaExtend?: string
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  [field: string]: any
}
export interface Session {
  /** By the stored `isOnline`: 1, 2, anything else. Not the phone's connectivity. Reactive: it may change under open pages. */
  readonly mode: 'online' | 'offline' | 'out'
  user(): UserInfo
  /** userID, else userId, else the stored user_id. */
  userId(): string
  /** Built from storage at each call. */
  training(): Credentials
  hazard(): Credentials
  /** A sign-in begins. The result tells later whether no other one has succeeded since: a late answer opens nothing. */
  attempt(): () => boolean
  /**
   * Opens the session from a token reply, and the home from the page `by` that asked. For a later offline sign-in: `hash`
   * of the password, and the account as the person `typed` it.
   */
  start(reply: Row, how?: { by?: Page; hash?: Promise<string | undefined>; typed?: string }): Promise<void>
  /** The app starts: finishes a sign-out that its end has broken off. */
  takeUp(): void
  /** Another window has signed somebody in or out: what lies open in this one, with these routes, is not his. */
  changedHands(routes: string[]): boolean
  /** The app starts with nothing to bring back: whoever holds the phone signs in, unless the token is still valid. */
  begin(): void
  /** Goes on with a token that is still valid: offline when the server cannot be found. false: the person has to sign in. */
  resume(): Promise<boolean>
  /** The phone had closed the app and brings it back: with nothing open that is a start like any other. */
  comeBack(): Promise<void>
  /** Somebody is signed in, as far as this phone knows. */
  isOpen(): boolean
  /** Goes on in the other mode under the open pages, which hear `sessionMode`. */
  switchTo(mode: 'online' | 'offline'): Promise<void>
  /** An offline session that the server would still know. */
  canGoOnline(): boolean
  /** Opens a session for somebody who has signed in on this phone before. */
  startOffline(account: string, password: string): Promise<boolean>
  /** Hazard record and dictionaries are there; repeats a completion that failed. */
  hazardReady(): Promise<boolean>
  /** The hazard side has told who it is, within so many milliseconds; for calls that need no more than its token. */
  hazardKnown(patience?: number): Promise<void>
  /** Signs out and opens the sign-in page. When the server does not confirm it, `anyway` asks whether to leave this phone. */
  end(anyway?: () => Promise<boolean>): Promise<void>
  /** After a password change: neither the old token nor the remembered password signs in again. */
  forget(): Promise<void>
}
export interface Dictionary {
  /** In dictionary order. */
  options(code: string): Option[]
  /** '' when unknown; 1 and '1' are one key. */
  name(code: string, key: unknown): string
  /** 'A,C' -> '甲,丙' */
  names(code: string, keys: unknown): string
}

// ---- lists
/** Rows of a list, or the server's reason for giving none. */
export type Listed<T> = { rows: T[]; total: number; refused?: undefined } | Refusal
export interface Refusal {
  refused: string
  rows?: undefined
  total?: undefined
}
export interface ListSource<Q, T> {
  /** undefined = no answer. Then, as after a refusal, rows stay and the person may ask again. */
  load(q: { page: number; size: number; filter: Q }): Promise<Listed<T> | undefined>
  /** 10 by default; 'whole': one call, never a second page. */
  size?: number | 'whole'
  totalCounts?: 'rows' | 'pages'
  /** Rows stay on screen while a restart loads. */
  keepRows?: boolean
  reloadOn?: { event: string; exclusive?: boolean }[]
  reloadOnShow?: boolean
}
export interface PagedList<Q, T> {
  rows: T[]
  total: number
  state: 'loading' | 'more' | 'end' | 'failed'
  /** Why it failed, in the server's words. */
  refusal: string
  filter: Q
  /** Page 1 again, scrolled to the top; replies of earlier generations are dropped. */
  restart(): Promise<void>
  next(): Promise<void>
}

// ---- regions
export interface Division {
  /** What records keep. */
  code: string
  /** Asks for its children. */
  id: string
  name: string
  /** As the source sent it. */
  raw: Row
}
export interface Divisions {
  /** Of the division with this id; '' asks for the top. */
  children(of: string, signal: AbortSignal): Promise<Division[] | undefined>
}

// ---- local records
export interface LocalRecords {
  /** The text 'null' reads as ''. null: the table could not be read, which is not the same as having no such row. */
  find<T extends object = Row>(table: string, column: string, value: string): Promise<T | undefined | null>
  /** With the basic-info row, in one transaction; `loaded` is the row that the form was opened with. */
  save(table: string, rec: Row, loaded?: Row | null): Promise<{ ok: boolean; guid: string }>
}
