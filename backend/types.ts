/* How a family of addresses tells the stand-in server what it answers. */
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
  /** Segments caught by ':name' in the pattern. */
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
  /** Who asks, by the user's token of either back-end. */
  account?: Account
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

export type Handler = (c: Call) => Answer | Promise<Answer>

export interface Server {
  /** Patterns are matched without regard to case; ':name' catches one segment, '*' the rest. */
  on(method: 'GET' | 'POST' | 'DELETE' | 'ANY', pattern: string, handler: Handler): void
  store: Store
  accounts: Account[]
}

/** Each file in families/ exports one. */
export type Family = (server: Server) => void

export interface Account {
  userId: string
  account: string
  password: string
  name: string
  phone: string
  idCard: string
  /** 'xy' trainee, 'pky' examiner, 'admin' */
  role: string
  tenantId: string
  /** A face check is asked before the next sign-in. */
  faceDemand?: boolean
  /** What the face service answers for this person; a text is the reason of a refusal. */
  face: true | string
  /** Absent: no account on the hazard side. */
  hazard?: { code: string; organizeId: string; wkt: string; areaExtend: string }
}
