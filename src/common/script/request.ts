import type { Credentials, Endpoint, HazardPage, HazardResult, Listed, Refusal } from '@/common/types'
import { timesIn } from '@/core/times'
import { fields, http, withQuery } from '@/platform/http'
import { messages } from '@/platform/messages'
import { pages } from '@/platform/pages'
import { storage } from '@/platform/storage'
import type { HttpRequest, Reply, Row } from '@/platform/types'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'
import { isOutside } from './outside'
import { printError } from './print'

type Method = HttpRequest['method']
type Header = Record<string, string>

// ---- headers
const full = (c: Credentials): Header => ({
  Authorization: c.token ?? '',
  'Tenant-Id': c.tenantId ?? '',
  'Blade-Auth': c.BladeAuth ?? '',
  Token: c.BladeAuth ?? '',
})

/** The headers that each kind of call carries its credentials in. */
export const headersFor: Record<Method, (c: Credentials) => Header> = {
  GET: (c) => ({ ...full(c), ...(c.appkey ? { appkey: c.appkey } : {}) }),
  POST: (c) => {
    if (c.CaptchaCode)
      return {
        Authorization: c.token ?? '',
        'Tenant-Id': c.tenantId ?? '',
        'Captcha-Code': c.CaptchaCode,
        'Captcha-Key': c.key ?? '',
        Token: c.BladeAuth ?? '',
      }
    return c.token || c.BladeAuth ? full(c) : {}
  },
  DELETE: (c) => ({ Authorization: c.token ?? '', Token: c.BladeAuth ?? '' }),
}

// ---- lost session
const LOST = {
  refused: '用户未登录，请退出重新登录!',
  expired: '请求未授权，请退出重新登录!!',
}

/** Whether a body says that the session is gone, and how. */
export function lostSession(body: unknown): keyof typeof LOST | undefined {
  const { code, msg } = (body ?? {}) as Row
  if (String(code) === '400' && msg === '用户未登录。') return 'refused'
  return String(code) === '401' ? 'expired' : undefined
}

/** A call with another token, or without one, says nothing about this session. */
const isOurs = (token?: string): token is string =>
  !!token && String(storage.get('isOnline')) === '1' && storage.get('userInfo')?.token === token

/** How long a refused call waits to hear whether the session is over. */
const PATIENCE = 10_000

async function askHazard(token: string): Promise<boolean> {
  const url = `${systemConfig.baseUrl}/api/UserApi/GetLoginUserInfo`
  const header = headersFor.GET({ token })
  const reply = await http.request({ url, method: 'GET', header, timeout: PATIENCE, quiet: true })
  // Somebody else may have signed in meanwhile.
  if (reply?.statusCode !== 401 || !isOurs(token)) return false
  leaveSession('expired')
  return true
}

/** Calls that are refused together share one question. */
let asked: Promise<boolean> | undefined

/** By the same status the hazard side refuses whom it no longer knows, and what this person may not do. */
async function lostHazard({ statusCode }: Reply, { header }: HttpRequest): Promise<boolean> {
  const token = header?.Authorization
  if (statusCode !== 401 || !isOurs(token)) return false
  return (asked ??= askHazard(token).finally(() => (asked = undefined)))
}

function leaveSession(how: keyof typeof LOST, sentBy?: string): void {
  const token = storage.get('access_token')
  // A late answer to the session before this one says nothing about this one.
  if (token && sentBy?.trim() && !sentBy.endsWith(` ${token}`)) return
  messages.toast(LOST[how], { at: 'centre', ms: 2000 })
  // The sign-in page would go on with this token, fail here again, and so on without end.
  storage.set('access_token', '')
  // A sign-in page, or one before it, is open already.
  if (!isOutside(pages.stack.at(-1)?.route)) pages.push('pages/login/login')
}

// ---- client
interface ClientConfig {
  readonly baseUrl: string
  readonly mediaUrl?: string
  /** Calls wait for it; false: nothing can be sent. */
  readonly ready?: () => Promise<boolean>
}
type Cancel = (text?: string, options?: HttpRequest) => void
type RequestInterceptor = (options: HttpRequest, cancel: Cancel) => HttpRequest
type ResponseInterceptor = (reply: Reply) => Reply

/** Sends calls with the headers of their credentials and watches every reply for a lost session. */
export class requestClient {
  private config: ClientConfig = { baseUrl: '' }
  private before: RequestInterceptor = (options) => options
  private after: ResponseInterceptor = (reply) => reply

  readonly interceptor = {
    request: (f?: RequestInterceptor) => void (this.before = f ?? this.before),
    response: (f?: ResponseInterceptor) => void (this.after = f ?? this.after),
  }

  static posUrl(url: string): boolean {
    return /^https?:\/\/[\w.]/i.test(url)
  }

  setConfig(change: (config: ClientConfig) => ClientConfig): void {
    this.config = change(this.config)
  }

  /** For addresses behind the session proxy. */
  addProxyParams(url: string): string {
    const sessionId = storage.get('sessionInfo')?.sessionId
    if (sessionId) return withQuery(url, { sessionIdCon: 'sessionIdCon', sessionId })
    printError('用户未登陆，调用代理服务失败！')
    return url
  }

  /** Resolves with nothing after a failed transfer and after a lost session. */
  async request(options: HttpRequest): Promise<Reply | undefined> {
    if (this.config.ready && !(await this.config.ready())) return undefined
    const base = (options.url.includes('media') && this.config.mediaUrl) || this.config.baseUrl
    const url = requestClient.posUrl(options.url) ? options.url : base + options.url

    let cancelled: { errMsg: string; config: HttpRequest } | undefined
    const sent = this.before({ ...options, url }, (errMsg = 'handle cancel', config = options) => {
      cancelled = { errMsg, config }
    })
    if (cancelled) throw cancelled

    const answer = await http.request({ ...sent })
    if (!answer) return undefined
    const reply = this.after({ ...answer, config: sent })
    const lost = lostSession(reply.data)
    if (lost) leaveSession(lost, sent.header?.Token)
    else if (!(await lostHazard(reply, sent))) return reply
    return undefined
  }

  get(url: string, data?: unknown, credentials: Credentials = {}): Promise<Reply | undefined> {
    return this.send('GET', url, data || undefined, credentials)
  }

  post(url: string, data?: unknown, credentials: Credentials = {}, form?: boolean): Promise<Reply | undefined> {
    return this.send('POST', url, data, credentials, form)
  }

  delete(url: string, data?: unknown, credentials: Credentials = {}): Promise<Reply | undefined> {
    return this.send('DELETE', url, data, credentials)
  }

  private async send(method: Method, url: string, data: unknown, credentials: Credentials, form?: boolean) {
    // Credentials may hold settings: they are read once these are there.
    await this.config.ready?.()
    return this.request({ url, method, data, form, header: headersFor[method](credentials) })
  }
}

/** The one client of the app. */
export class apiRequest {
  static readonly http = new requestClient()

  static initRequest(): void {
    apiRequest.http.setConfig(apiRequest.configHandler)
    apiRequest.http.interceptor.request(apiRequest.requestInterceptor)
    apiRequest.http.interceptor.response(apiRequest.responseInterceptor)
  }
  static configHandler(config: ClientConfig): ClientConfig {
    return {
      ...config,
      get baseUrl() {
        return systemConfig.baseUrl
      },
      ready: settingsReady,
    }
  }
  static requestInterceptor(options: HttpRequest): HttpRequest {
    return options
  }
  static responseInterceptor(reply: Reply): Reply {
    return reply
  }

  static get(url: string, data?: unknown, credentials: Credentials = {}) {
    return apiRequest.http.get(url, data, credentials)
  }
  static post(url: string, data?: unknown, credentials: Credentials = {}, form?: boolean) {
    return apiRequest.http.post(url, data, credentials, form)
  }
  static delete(url: string, data?: unknown, credentials: Credentials = {}) {
    return apiRequest.http.delete(url, data, credentials)
  }
}

// ---- endpoints
function addressOf<A extends unknown[], R>(e: Endpoint<A, R>, a: A): string {
  const path = typeof e.path === 'string' ? e.path : e.path(...a)
  const query = (e.address?.(...a) ?? []).map(([name, value]) => fields({ [name]: value ?? '' })).join('&')
  const url = query ? path + (path.includes('?') ? '&' : '?') + query : path
  return e.at === 'media' ? systemConfig.mediaUrl + url : url
}

/** Makes the function that sends one server call. It never rejects. */
export function endpoint<A extends unknown[], R>(e: Endpoint<A, R>): (...a: A) => Promise<R> {
  const read = (r: Reply | undefined, a: A) => e.reply(r && { ...r, data: timesIn(r.data) }, ...a)
  return async (...a) => {
    if (!(await settingsReady())) return read(undefined, a)
    const url = addressOf(e, a)
    const data = e.data?.(...a)
    const credentials = e.as(...a) ?? {}
    if (e.unwatched) {
      const header = { Authorization: credentials.token ?? '' }
      const absolute = requestClient.posUrl(url) ? url : systemConfig.baseUrl + url
      return read(await http.request({ url: absolute, method: e.method, data, header }), a)
    }
    const send = { GET: apiRequest.get, POST: apiRequest.post, DELETE: apiRequest.delete }[e.method]
    return read(await send(url, data, credentials, e.form), a)
  }
}

// ---- readers: what a call resolves with
/* eslint-disable @typescript-eslint/no-explicit-any -- bodies are the servers' */
/** A gateway reports that the server failed: as a page, or as JSON in words of its own. */
const byGateway = ({ data, statusCode }: Reply) =>
  typeof data === 'string' ||
  (statusCode >= 500 && !['success', 'Success', 'code', 'msg'].some((key) => key in (data ?? {})))

/** The body whatever the status; nothing after a failed transfer, nor when a gateway answers in place of the server. */
export const body = <T = any>(r: Reply | undefined): T | undefined => (r && !byGateway(r) ? r.data : undefined)

/** The body of status 200 only. */
export const body200 = <T = any>(r: Reply | undefined): T | undefined => (r?.statusCode === 200 ? r.data : undefined)

export interface CallResult<T = any> {
  success: boolean
  message: string
  /** {} unless it succeeded. */
  data: T
}
/** A record that always comes: `failText` is its message when there was no answer. */
export const callResult =
  <T = any>(failText = '') =>
  (r: Reply | undefined): CallResult<T> => {
    const success = r?.statusCode === 200
    return { success, message: r?.errMsg ?? failText, data: success ? r.data : {} }
  }

/** A record with a message for the person; `data` is the body, whatever it says. */
export const outcome =
  <T = any>(o: {
    ok: (body: any) => boolean
    done: string
    failed: string
    /** The server's own reason, taken before `failed`. */
    why?: (r: Reply) => string | undefined
  }) =>
  (r: Reply | undefined): { success: boolean; message: string; data: T | undefined } => {
    const success = r?.statusCode === 200 && o.ok(r.data ?? {})
    return { success, message: success ? o.done : (r && o.why?.(r)) || o.failed, data: r?.data }
  }

/** Status 200 only: a success with a part of the body. */
export const found =
  <T = any>(pick: (body: any) => T) =>
  (r: Reply | undefined): { success: true; data: T } | undefined =>
    r?.statusCode === 200 ? { success: true, data: pick(r.data ?? {}) } : undefined

export type Marked<T> = (Reply<T> & { success: true }) | undefined
/** What some pages read: `data` is empty unless the server answered with status 200. */
export interface Answered<T> {
  success: boolean
  data: Partial<HazardResult<T>>
}
export const answerOf = <T>(r: Reply | undefined): Answered<T> =>
  r?.statusCode === 200 ? { success: true, data: r.data ?? {} } : { success: false, data: {} }

/** Status 200 only: the reply itself, marked as a success, with a part of the body as its data. */
export const marked =
  <T = any>(pick: (body: any) => T) =>
  (r: Reply | undefined): Marked<T> =>
    r?.statusCode === 200 ? { ...r, success: true, data: pick(r.data ?? {}) } : undefined

/** The body whatever the status; a failed transfer reads as a refusal. Goes with `unwatched`. */
export const direct = <T = any>(r: Reply | undefined): T =>
  r ? r.data : ({ errMsg: 'request:fail', Success: false } as T)

// ---- judges
/** Whether a save on the hazard side was taken. */
export function saved(r: unknown): boolean {
  const reply = r as Row | undefined | null
  if (!reply || typeof reply !== 'object' || reply.Success === false) return false
  const type = reply.Result?.type
  return type === undefined || type === null || String(type) === '1'
}

/** A step that the server has taken, not only understood. */
export const accepted = (reply: HazardResult | undefined): boolean =>
  String((reply?.Result as Row | null)?.type) === '1'

/** Why a hazard server has refused something, as far as it says so. */
export function reasonOf(r: unknown): string {
  const reply = r as Row | undefined | null
  if (!reply || typeof reply !== 'object') return ''
  return String(reply.Result?.message || reply.Message || '')
}

export const LOAD_FAILED = '加载失败'
/** The same where something has to be said. */
export const refusalText = (reply: unknown): string => reasonOf(reply) || LOAD_FAILED

/** In place of the rows that a list was not given. Nothing: no answer. */
export const refusalIn = (reply: unknown): Refusal | undefined => (reply ? { refused: reasonOf(reply) } : undefined)
/** A page of a hazard list; some servers have nothing in place of an empty one. Nothing: no answer. */
export const pageOf = <T>(reply: HazardResult<HazardPage<T>> | undefined): Listed<T> | undefined =>
  reply?.Success ? { rows: reply.Result?.rows ?? [], total: reply.Result?.records ?? 0 } : refusalIn(reply)
/** The same of a call that tells beside the body whether it went well. */
export const pageIn = <T>({ success, data }: { success: boolean; data: Partial<HazardResult<HazardPage<T>>> }) =>
  success && (data.Success ?? data.Result) ? pageOf({ Success: true, Result: data.Result! }) : refusalIn(data)
/** A hazard list that comes whole. */
export const wholeOf = <T>(reply: HazardResult<T[]> | undefined): Listed<T> | undefined =>
  reply?.Success ? { rows: reply.Result ?? [], total: reply.Result?.length ?? 0 } : refusalIn(reply)

/** A record that may have come as its JSON text; nothing when it is neither. */
export function parseResult<T = Row>(x: unknown): T | undefined {
  if (typeof x !== 'string') return (x ?? undefined) as T | undefined
  try {
    return timesIn(JSON.parse(x)) ?? undefined
  } catch {
    return undefined
  }
}
/* eslint-enable @typescript-eslint/no-explicit-any */
