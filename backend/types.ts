/* How a family of addresses tells the stand-in server what it answers. */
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
  /** One leading slash, decoded. */
  path: string
  /** Segments caught by ':name' in the pattern, the rest under '*'. */
  param: Record<string, string>
  /** First value of a query or form key, whatever its letter case; '' when absent. */
  query(key: string): string
  /** All query keys as sent. */
  queries: URLSearchParams
  header(name: string): string
  /** Parsed JSON or form fields; the text itself when it is neither. */
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  body: any
  uploads: Upload[]
  /** Who asks, by the bearer token of the training side or by the hazard side's token. */
  account?: Account
  /** The token proves a hazard user; training tokens are not accepted there. */
  hazard: boolean
  /** Address that the client used, without a closing slash. */
  origin: string
}

export interface Answer {
  status?: number
  headers?: Record<string, string>
  /** Sent as JSON. */
  json?: unknown
  /** Sent as it is. */
  raw?: Buffer | string
}

export type SocketHandler = (socket: WebSocket) => void
export type Handler = (c: Call) => Answer | Promise<Answer>

export interface Server {
  /**
   * Patterns are matched without regard to case; ':name' catches one segment, '*' the rest.
   * The more literal pattern wins, so a family may answer one address of a general rule itself.
   */
  on(method: 'GET' | 'POST' | 'DELETE' | 'ANY', pattern: string, handler: Handler): void
  /** Takes the WebSockets opened on that path. */
  onSocket(path: string, handler: SocketHandler): void
  /** Runs at the start and at every reset, with an empty store. */
  seed(fill: (store: Store) => void): void
  store: Store
  accounts: Account[]
  sessions: Sessions
  /** Keeps an uploaded file; the result is its path below the object store's address. */
  keepFile(file: Upload, folder?: string): string
}

export interface Sessions {
  /** Token reply of the training side. */
  open(account: Account): Record<string, unknown>
  /** Ends what a bearer value stands for. */
  close(bearer: string): void
  /** Ends every session of a person, as after a change of the password. */
  closeAll(account: Account): void
  /** A token of the hazard side for the owner of a training token. */
  hazardToken(accessToken: string): string | undefined
}

/** Each file in families/ has one as its default export. */
export type Family = (server: Server) => void

export interface Account {
  userId: string
  account: string
  /** Salt and hash of the digest that the client sends; see passwords.ts. */
  password: string
  name: string
  phone: string
  idCard: string
  /** 'xy' trainee, 'pky' or '考评员' examiner, 'administrator' */
  role: string
  tenantId: string
  /** A face check is asked before the next sign-in. */
  faceDemand?: boolean
  /** What the face service answers for this person; a text is the reason of a refusal. */
  face: true | string
  /** Absent: no account on the hazard side. */
  hazard?: { code: string; organizeId: string; wkt: string; areaExtend: string }
}

/** What a test can make a path do instead of its normal answer. */
export interface Failure {
  status?: number
  json?: unknown
  text?: string
  /** The connection breaks without an answer. */
  silent?: boolean
  /** Milliseconds before the answer, the normal one when nothing else is given, or what it waits for. */
  delay?: number | Promise<void>
  /** How many calls are hit; all when absent. */
  times?: number
}
