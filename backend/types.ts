/* Types by which a family of addresses registers its answers with the stand-in server. */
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
  /** Path segments by their ':name' in the pattern; '*' is under `rest`. */
  param: Record<string, string>
  /** First value of a query or form key in any letter case; '' if it is missing. */
  query(key: string): string
  /** All query keys as sent. */
  queries: URLSearchParams
  header(name: string): string
  /** Parsed JSON or form fields, or the text itself if it is neither. */
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  body: any
  uploads: Upload[]
  /** Account of the caller, found by the bearer token of the training side or by the token of the hazard side. */
  account?: Account
  /** Whether the caller has a token of the hazard side. Training tokens are not accepted there. */
  hazard: boolean
  /** Address by which the client reached the server, without a closing slash. */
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
   * Registers the answer to an address. Patterns ignore letter case; ':name' matches one segment and '*' the rest. A
   * more literal pattern takes precedence, so that a family can answer one address of a general rule itself.
   */
  on(method: 'GET' | 'POST' | 'DELETE' | 'ANY', pattern: string, handler: Handler): void
  /** Registers a handler for WebSockets that are opened on this path. */
  onSocket(path: string, handler: SocketHandler): void
  /** Registers a function that fills the store at the start and after every reset. */
  seed(fill: (store: Store) => void): void
  store: Store
  accounts: Account[]
  sessions: Sessions
  /** Stores an uploaded file. Returns its path below the object store's address. */
  keepFile(file: Upload, folder?: string): string
}

export interface Sessions {
  /** Starts a session and returns the token reply of the training side. */
  open(account: Account): Record<string, unknown>
  /** Ends the session of a bearer value. */
  close(bearer: string): void
  /** Ends all sessions of a user, for example after a password change. */
  closeAll(account: Account): void
  /** Creates a token of the hazard side for the owner of a training token. */
  hazardToken(accessToken: string): string | undefined
}

/** Registers a family of addresses. Every file in families/ exports one by default. */
export type Family = (server: Server) => void

export interface Account {
  userId: string
  account: string
  /** Salt and hash of the digest that the client sends: see backend/passwords.ts. */
  password: string
  name: string
  phone: string
  idCard: string
  /** 'xy': trainee; 'pky' or '考评员': examiner; 'administrator'. */
  role: string
  tenantId: string
  /** The next sign-in requires a face check. */
  faceDemand?: boolean
  /** Answer of the face service for this user. A text is the reason of a refusal. */
  face: true | string
  /** Missing if the user has no account on the hazard side. */
  hazard?: { code: string; organizeId: string; wkt: string; areaExtend: string }
}

/** Failure or delay that a test gives a call in place of its normal answer. */
export interface Failure {
  status?: number
  json?: unknown
  text?: string
  /** The connection breaks without a response. */
  silent?: boolean
  /**
   * Milliseconds to wait before answering, or a promise to wait for. If nothing else is given, the normal answer
   * follows.
   */
  delay?: number | Promise<void>
  /** Number of calls that fail; all calls if it is missing. */
  times?: number
}
