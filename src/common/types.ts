/* Types that services, widgets and pages share. */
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
  /**
   * For a call that the user has not started: the app does not offer to work offline if there is no response, and does
   * not open the sign-in page if the session has expired.
   */
  quiet?: boolean
}

/** Describes one server call. `endpoint()` makes the function that sends it. */
export interface Endpoint<A extends unknown[], R> {
  method: 'GET' | 'POST' | 'DELETE'
  /** 'base' (default): the back-ends. 'media': the media server. */
  server?: 'base' | 'media'
  /** Begins with "/". Wrap each variable segment in encodeURIComponent. */
  path: string | ((...a: A) => string)
  /** Query parameters of the address, in this order. */
  query?: (...a: A) => [name: string, value: unknown][]
  /** The query of a GET call, otherwise the body. A string is sent unchanged. */
  data?: (...a: A) => unknown
  /** Sends the body as form fields instead of JSON. */
  form?: true
  /** Sends only the token, and does not open the sign-in page when the session has expired. */
  skipSessionCheck?: true
  credentials: (...a: A) => Credentials | undefined
  /** Converts the response to the result of the call. src/common/script/request.ts has functions for this. */
  reply: (r: Reply | undefined, ...a: A) => R
}

/** Response body of the training back-end. */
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
/** Response body of the hazard back-end. */
export interface HazardResult<T = unknown> {
  Success: boolean
  Result: T
}
export interface HazardPage<T> {
  rows: T[]
  /** Number of rows in the whole list. */
  records: number
  /** Number of pages in the whole list. */
  total: number
  page: number
}
export interface SaveResult {
  /** 1: the server has done what was requested. */
  type: number
  message: string
  /** The new key, several keys joined with ",", or the record. */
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
  /**
   * 'out': no user is signed in. 'offline': the user works with the data on the phone, even if there is a network. The
   * mode is stored as `isOnline` (1: online, 2: offline). It is reactive, because it may change while pages are open.
   */
  readonly mode: 'online' | 'offline' | 'out'
  user(): UserInfo
  /** Id of the user: `userID`, or else `userId`, or else the stored `user_id`. */
  userId(): string
  /** Credentials for the training side, read from the storage at each call. */
  trainingCredentials(): Credentials
  hazardCredentials(): Credentials
  /**
   * Call this before a sign-in request. The returned function returns `false` if another sign-in has succeeded
   * meanwhile: ignore the response then.
   */
  createLatestSignInCheck(): () => boolean
  /**
   * Opens the session from a token reply, and then the home page. If the user has only renewed a valid session, their
   * open pages stay open. `page`: the page on which the user signs in. `passwordHash` and `typedAccount` are stored for
   * a later offline sign-in.
   */
  signIn(
    reply: Row,
    how?: { page?: Page; passwordHash?: Promise<string | undefined>; typedAccount?: string },
  ): Promise<void>
  /** At the start of the app: finishes a sign-out that was interrupted. */
  finishSignOut(): void
  /**
   * Whether this window must close its pages, because a user has signed in or out in another window. `routes`: the
   * routes of these pages.
   */
  pagesBelongToOther(routes: string[]): boolean
  /** At a start without pages to restore: unlocks the app if the token is valid, and locks it otherwise. */
  onFreshStart(): void
  /**
   * Signs in with the stored token, and works offline if the server can't be reached. `false`: the token is missing or
   * has expired, and the user has to sign in.
   */
  signInWithToken(): Promise<boolean>
  /**
   * Call this when the app has restored its pages after the phone had closed it. If the token is still valid and only
   * the home page is open, this chooses between online and offline again.
   */
  onAppRestored(): Promise<void>
  /** Whether a user is signed in, as far as this phone knows. */
  isOpen(): boolean
  /** Changes the mode while pages are open. The pages receive the event `sessionMode`. */
  switchTo(mode: 'online' | 'offline'): Promise<void>
  /** Whether the token is still valid, so that an offline session can go online without a sign-in. */
  canGoOnline(): boolean
  /**
   * Opens an offline session for a user who has signed in on this phone before. `false`: no session was opened, for
   * example because the password is wrong.
   */
  signInOffline(account: string, password: string): Promise<boolean>
  /**
   * Resolves with whether the phone has the dictionaries and the user's record from the hazard side. Requests them if
   * they are missing. Offline, only the dictionaries are needed.
   */
  ensureHazardData(): Promise<boolean>
  /**
   * Waits until the hazard side has identified the user, at most `timeoutMs` milliseconds. For calls that need only the
   * hazard token.
   */
  waitForHazardUser(timeoutMs?: number): Promise<void>
  /**
   * Signs out and opens the sign-in page. If the server does not confirm the sign-out, `confirmLocalSignOut` asks the
   * user whether to sign out on this phone all the same.
   */
  signOut(confirmLocalSignOut?: () => Promise<boolean>): Promise<void>
  /**
   * Closes the session after the password of `account` was changed: neither the old token nor the old password can sign
   * in again. Unlike `signOut`, keeps the unfinished input of the user. With `newHash`, the hash of the new password,
   * the user can sign in offline at once.
   */
  closeAfterPasswordChange(account: string, newHash?: string): Promise<void>
}
export interface Dictionary {
  /** Entries in the order of the dictionary. */
  options(code: string): Option[]
  /** Returns the name of a key; '' if the key is unknown. 1 and '1' are the same key. */
  name(code: string, key: unknown): string
  /** Returns the names of several keys: 'A,C' gives '甲,丙'. */
  names(code: string, keys: unknown): string
}

// ---- lists
/** Rows of a list, or the server's reason for a refusal. */
export type ListResult<T> = { rows: T[]; total: number; refused?: undefined } | Refusal
export interface Refusal {
  refused: string
  rows?: undefined
  total?: undefined
}
export interface ListSource<Q, T> {
  /** `undefined`: no response. As after a refusal, the list keeps its rows and the user can retry. */
  load(q: { page: number; size: number; filter: Q }): Promise<ListResult<T> | undefined>
  /** Rows per page, 10 by default. 'whole': one call returns the whole list. */
  size?: number | 'whole'
  totalCounts?: 'rows' | 'pages'
  /** Whether the rows stay on the screen while the list is loaded again. */
  keepRows?: boolean
  /** Events after a save that the list has to show. */
  reloadOn?: { event: string; exclusive?: boolean }[]
  /**
   * Loads the list again when the user returns from another page that may have changed it. The list keeps its position,
   * its selection and its search. 'fromTop': the list starts again at its top, where the user finds a record that they
   * have just added.
   */
  reloadOnShow?: true | 'fromTop'
}
export interface PagedList<Q, T> {
  rows: T[]
  total: number
  state: 'loading' | 'more' | 'end' | 'failed'
  /** Why the server refused the latest request for rows. '': it was not refused, or the server gave no reason. */
  refusal: string
  filter: Q
  /** Loads page 1 again and scrolls to the top. Responses to earlier requests are dropped. */
  restart(): Promise<void>
  next(): Promise<void>
}

// ---- regions
export interface Division {
  /** The code that records contain. */
  code: string
  /** The id with which the children of this division are requested. */
  id: string
  name: string
  /** Whether this is a town. Set only on the hazard side: the regions of the training side end with the county. */
  isTown?: boolean
  /** The division as the source sent it. */
  raw: Row
}
export interface DivisionSource {
  /** Children of the division with the id `of`; '' gives the top level. */
  children(of: string, signal: AbortSignal): Promise<Division[] | undefined>
}

// ---- local records
export interface LocalRecords {
  /**
   * Finds the row that has this value in this column. `undefined`: there is no such row. `null`: the table can't be
   * read. In the result, '' replaces `null` and the text 'null'.
   */
  find<T extends object = Row>(table: string, column: string, value: string): Promise<T | undefined | null>
  /**
   * Saves a record. For a survey record, the same transaction also updates the hazard point's row in the list.
   * `loaded`: the row with which the form was opened; missing for a new record.
   */
  save(table: string, rec: Row, loaded?: Row | null): Promise<{ ok: boolean; guid: string }>
}
