/* Types for the files in backend/families/. Each file registers handlers for a group of related URLs. */
import type { WebSocket } from 'ws'
import type { Store } from './store'

export interface Upload {
  field: string
  name: string
  type: string
  data: Buffer
}

export interface Call {
  method: string
  /** Decoded path with one leading slash. */
  path: string
  /** Parts of the path that match a ':name' in the pattern, by that name. The part that matches '*' is `param.rest`. */
  param: Record<string, string>
  /** First value of a query or form key; '' if the key is missing. Ignores the letter case of the key. */
  query(key: string): string
  /** The query with its keys as the caller sent them. */
  queries: URLSearchParams
  header(name: string): string
  /** Parsed JSON or form fields, or the text itself if it is neither. */
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  body: any
  uploads: Upload[]
  /** Account of the caller, found by the bearer token of the training side or by the token of the hazard side. */
  account?: Account
  /** Whether the caller has a token of the hazard side. The hazard side accepts no tokens of the training side. */
  hazard: boolean
  /** URL by which the client reached the server, without a closing slash. */
  origin: string
}

export interface Answer {
  status?: number
  headers?: Record<string, string>
  /** Body that is sent as JSON. */
  json?: unknown
  /** Body that is sent unchanged. */
  raw?: Buffer | string
}

export type SocketHandler = (socket: WebSocket) => void
export type Handler = (c: Call) => Answer | Promise<Answer>

export interface Server {
  /**
   * Registers a handler for a path. Patterns ignore letter case. ':name' matches one part of the path, and '*' matches
   * the rest of the path. If several patterns match, the most specific pattern is used.
   */
  on(method: 'GET' | 'POST' | 'DELETE' | 'ANY', pattern: string, handler: Handler): void
  /** Registers a handler for WebSockets that are opened on this path. */
  onSocket(path: string, handler: SocketHandler): void
  /** Registers a function that fills the store at the start and after every reset. */
  seed(fill: (store: Store) => void): void
  store: Store
  accounts: Account[]
  sessions: Sessions
  /** Stores an uploaded file. Returns its path below the URL of the object store. */
  keepFile(file: Upload, folder?: string): string
}

export interface Sessions {
  /** Starts a session. Returns the response to a sign-in on the training side, which contains the new token. */
  open(account: Account): Record<string, unknown>
  /** Ends the session that belongs to a token of the training side. */
  close(bearer: string): void
  /** Ends all sessions of a user, for example after a password change. */
  closeAll(account: Account): void
  /** Creates a token of the hazard side for the owner of a training token. `undefined`: they have no hazard account. */
  hazardToken(accessToken: string): string | undefined
}

/**
 * Registers the handlers for a group of related URLs. Every file in backend/families/ has such a function as default
 * export.
 */
export type Family = (server: Server) => void

export interface Account {
  userId: string
  account: string
  /** Salted hash of the password digest that the client sends. backend/passwords.ts creates and checks the hash. */
  password: string
  name: string
  phone: string
  idCard: string
  /** 'xy': trainee; 'pky' or '考评员': examiner; 'dzdc': field staff of the hazard side. */
  role: string
  tenantId: string
  /** Whether the user has to prove their identity by their face before the next sign-in. */
  faceDemand?: boolean
  /** Result of every face verification of this user. `true`: the face matches. A text: the reason of the refusal. */
  face: true | string
  /** Missing if the user has no account on the hazard side. */
  hazard?: { code: string; organizeId: string; wkt: string; areaExtend: string }
}

/** A failure or delay with which a test replaces the normal response of a call. */
export interface Failure {
  status?: number
  json?: unknown
  text?: string
  /** Whether the stand-in closes the connection without a response. */
  silent?: boolean
  /**
   * Milliseconds to wait before the response, or a promise to wait for. If no other property is set, the normal
   * response follows.
   */
  delay?: number | Promise<void>
  /** Number of calls that fail. `undefined`: all calls fail. */
  times?: number
}
