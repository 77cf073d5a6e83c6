/* Sends the calls to both back-ends. `endpoint` makes the function for one call. The readers below it convert a
   response to the result of the call. */
import type { Credentials, Endpoint, HazardPage, HazardResult, ListResult, Refusal } from '@/common/types'
import { convertTimes } from '@/core/serverTimes'
import { encodeFields, http, addQueryToUrl, isGatewayError } from '@/platform/http'
import { messages } from '@/platform/messages'
import { pages } from '@/platform/pages'
import { storage } from '@/platform/storage'
import type { HttpRequest, Reply, Row } from '@/platform/types'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'
import { isPublicRoute } from './publicRoutes'
import { printError } from './print'

type Method = HttpRequest['method']
type Header = Record<string, string>

// ---- headers
const allCredentials = (c: Credentials): Header => ({
  Authorization: c.token ?? '',
  'Tenant-Id': c.tenantId ?? '',
  'Blade-Auth': c.BladeAuth ?? '',
  Token: c.BladeAuth ?? '',
})

/** Headers that carry the credentials of a call, by HTTP method. */
export const headersFor: Record<Method, (c: Credentials) => Header> = {
  GET: (c) => ({ ...allCredentials(c), ...(c.appkey ? { appkey: c.appkey } : {}) }),
  POST: (c) => {
    if (c.CaptchaCode)
      return {
        Authorization: c.token ?? '',
        'Tenant-Id': c.tenantId ?? '',
        'Captcha-Code': c.CaptchaCode,
        'Captcha-Key': c.key ?? '',
        Token: c.BladeAuth ?? '',
      }
    return c.token || c.BladeAuth ? allCredentials(c) : {}
  },
  DELETE: (c) => ({ Authorization: c.token ?? '', Token: c.BladeAuth ?? '' }),
}

// ---- expired session
const SESSION_TEXTS = {
  refused: '用户未登录，请退出重新登录!',
  expired: '请求未授权，请退出重新登录!!',
}

/** Returns the reason if a response body says that the session has ended; otherwise `undefined`. */
export function sessionEndReason(body: unknown): keyof typeof SESSION_TEXTS | undefined {
  const { code, msg } = (body ?? {}) as Row
  if (String(code) === '400' && msg === '用户未登录。') return 'refused'
  return String(code) === '401' ? 'expired' : undefined
}

/**
 * Whether a call was sent with the hazard token of the current session. Only such a call can show that this session has
 * expired.
 */
const isCurrentToken = (token?: string): token is string =>
  !!token && String(storage.get('isOnline')) === '1' && storage.get('userInfo')?.token === token

/** How long a refused call waits while the app checks whether the session has expired. */
const CHECK_TIMEOUT_MS = 10_000

/** Asks the hazard side whether the session has expired. If it has, ends the session and resolves with `true`. */
async function askAndEndExpiredSession(token: string): Promise<boolean> {
  const url = `${systemConfig.baseUrl}/api/UserApi/GetLoginUserInfo`
  const header = headersFor.GET({ token })
  const reply = await http.request({ url, method: 'GET', header, timeout: CHECK_TIMEOUT_MS, quiet: true })
  // Don't end the session of another user who has signed in meanwhile.
  if (reply?.statusCode !== 401 || !isCurrentToken(token)) return false
  endSession('expired')
  return true
}

/** Calls that are refused at the same time share one check. */
let pendingCheck: Promise<boolean> | undefined

/**
 * If the hazard side has refused a call because the session has expired, ends the session and resolves with `true`.
 * Status 401 alone doesn't prove this, because the hazard back-end also sends it when the user lacks a permission.
 */
async function endExpiredHazardSession({ statusCode }: Reply, { header }: HttpRequest): Promise<boolean> {
  const token = header?.Authorization
  if (statusCode !== 401 || !isCurrentToken(token)) return false
  return (pendingCheck ??= askAndEndExpiredSession(token).finally(() => (pendingCheck = undefined)))
}

/** `sentToken`: the header `Token` of the refused call. */
function endSession(reason: keyof typeof SESSION_TEXTS, sentToken?: string): void {
  const token = storage.get('access_token')
  const isOfPreviousSession = token && sentToken?.trim() && !sentToken.endsWith(` ${token}`)
  if (isOfPreviousSession) return
  messages.toast(SESSION_TEXTS[reason], { at: 'centre', ms: 2000 })
  // Clear the token. Otherwise the sign-in page would use it to sign in, fail here again, and repeat this for ever.
  storage.set('access_token', '')
  // Don't open the sign-in page on top of another sign-in page or of the registration.
  if (!isPublicRoute(pages.stack.at(-1)?.route)) pages.push('pages/login/login')
}

// ---- client
interface ClientConfig {
  readonly baseUrl: string
  readonly mediaUrl?: string
  /** Every call waits until this function resolves. If it resolves with `false`, the call is not sent. */
  readonly ready?: () => Promise<boolean>
}
type Cancel = (text?: string, options?: HttpRequest) => void
type RequestInterceptor = (options: HttpRequest, cancel: Cancel) => HttpRequest
type ResponseInterceptor = (reply: Reply) => Reply

/** Sends calls with the headers for their credentials, and checks every response for an expired session. */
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

  /** Adds the stored session id to an address, for calls that go through a proxy server. */
  addProxyParams(url: string): string {
    const sessionId = storage.get('sessionInfo')?.sessionId
    if (sessionId) return addQueryToUrl(url, { sessionIdCon: 'sessionIdCon', sessionId })
    printError('用户未登陆，调用代理服务失败！')
    return url
  }

  /**
   * Sends a request. Resolves with `undefined` if the settings can't be loaded, if there was no response, or if the
   * session has expired.
   */
  async request(options: HttpRequest): Promise<Reply | undefined> {
    if (this.config.ready && !(await this.config.ready())) return undefined
    const base = (options.url.includes('media') && this.config.mediaUrl) || this.config.baseUrl
    const url = requestClient.posUrl(options.url) ? options.url : base + options.url

    let cancelled: { errMsg: string; config: HttpRequest } | undefined
    const sent = this.before({ ...options, url }, (errMsg = 'handle cancel', config = options) => {
      cancelled = { errMsg, config }
    })
    if (cancelled) throw cancelled

    const response = await http.request({ ...sent })
    if (!response) return undefined
    const reply = this.after({ ...response, config: sent })
    const endReason = sessionEndReason(reply.data)
    // The user has not started a quiet call. Let their own next call end the session, so that it interrupts no input.
    if (sent.quiet) return endReason ? undefined : reply
    if (endReason) {
      endSession(endReason, sent.header?.Token)
      return undefined
    }
    return (await endExpiredHazardSession(reply, sent)) ? undefined : reply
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
    // Wait for the settings: the credentials may contain some of them.
    await this.config.ready?.()
    return this.request({ url, method, data, form, quiet: credentials.quiet, header: headersFor[method](credentials) })
  }
}

/** The client that all server calls share. */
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
function addressOf<A extends unknown[], R>({ path, query, server }: Endpoint<A, R>, args: A): string {
  const pathText = typeof path === 'string' ? path : path(...args)
  const fields = query?.(...args) ?? []
  const queryText = fields.map(([name, value]) => encodeFields({ [name]: value ?? '' })).join('&')
  const separator = pathText.includes('?') ? '&' : '?'
  const url = queryText ? pathText + separator + queryText : pathText
  return server === 'media' ? systemConfig.mediaUrl + url : url
}

/** Returns a function that sends one server call. This function never rejects. */
export function endpoint<A extends unknown[], R>(call: Endpoint<A, R>): (...args: A) => Promise<R> {
  const read = (reply: Reply | undefined, args: A) =>
    call.reply(reply && { ...reply, data: convertTimes(reply.data) }, ...args)
  return async (...args) => {
    if (!(await settingsReady())) return read(undefined, args)
    const url = addressOf(call, args)
    const data = call.data?.(...args)
    const credentials = call.credentials(...args) ?? {}
    if (call.skipSessionCheck) {
      const header = { Authorization: credentials.token ?? '' }
      const absolute = requestClient.posUrl(url) ? url : systemConfig.baseUrl + url
      return read(await http.request({ url: absolute, method: call.method, data, header }), args)
    }
    const send = { GET: apiRequest.get, POST: apiRequest.post, DELETE: apiRequest.delete }[call.method]
    return read(await send(url, data, credentials, call.form), args)
  }
}

/*
 * ---- readers: turn a response into the result of a call
 *
 *   reader               status 200                another status            no response
 *   responseBody         the body                  the body                  undefined
 *   responseBody200      the body                  undefined                 undefined
 *   toSuccessWithData    success, data             undefined                 undefined
 *   toSuccessReply       success, data, headers    undefined                 undefined
 *   toResultOrEmpty      success, data             no success, data is {}    no success, data is {}
 *   toCallResult         success, data             refused, data is {}       no success, data is {}
 *   toResultWithMessage  success, data, message    data, message             message
 *   bodyOrRefusal        the body                  the body                  a body that looks like a refusal
 *
 * If the server behind a gateway has failed, `responseBody` returns `undefined`, and `toCallResult` is not `refused`.
 */
/* eslint-disable @typescript-eslint/no-explicit-any -- the servers define the bodies */
/**
 * Whether the response comes from a gateway, because the server behind the gateway has failed. Such a response is a web
 * page, or JSON with none of the server's fields.
 */
const isFromGateway = ({ data, statusCode }: Reply) =>
  typeof data === 'string' ||
  (statusCode >= 500 && !['success', 'Success', 'code', 'msg'].some((key) => key in (data ?? {})))

/** Returns the response body, with any status. `undefined`: there was no response, or only one from a gateway. */
export const responseBody = <T = any>(r: Reply | undefined): T | undefined =>
  r && !isFromGateway(r) ? r.data : undefined

export const responseBody200 = <T = any>(r: Reply | undefined): T | undefined =>
  r?.statusCode === 200 ? r.data : undefined

export interface CallResult<T = any> {
  success: boolean
  /** Whether the server has responded, and refused the call. */
  refused?: boolean
  message: string
  /** {} after a failure. */
  data: T
}
/** Whether the server has refused a call. An expired sign-in (status 401) or a gateway error is not a refusal. */
export const isRefusal = (status = 0): boolean => status > 0 && status !== 401 && !isGatewayError(status)
/**
 * Whether a gateway reports with status 200 that the server is busy. The body then has a `code` from 500 to 599. Ignore
 * `success`: the media server sends `false` if a file was already deleted.
 */
export const isBusy = (r: Reply | undefined): boolean => r?.statusCode === 200 && /^5\d\d$/.test(r.data?.code)
/**
 * Returns a function that converts a response to a result. Without a response, the result is a failure with the message
 * `failText`.
 */
export const toCallResult =
  <T = any>(failText = '') =>
  (r: Reply | undefined): CallResult<T> => {
    const status = isBusy(r) ? 503 : r?.statusCode
    const success = status === 200
    const refused = !success && isRefusal(status)
    return { success, refused, message: r?.errMsg ?? failText, data: success ? r!.data : {} }
  }

/**
 * Returns a function that converts a response to a result with a message for the user. `data` is the response body,
 * even after a refusal.
 */
export const toResultWithMessage =
  <T = any>(o: {
    ok: (body: any) => boolean
    done: string
    failed: string
    /** Returns the server's reason for the failure, which replaces the message `failed`. */
    why?: (r: Reply) => string | undefined
  }) =>
  (r: Reply | undefined): { success: boolean; message: string; data: T | undefined } => {
    const success = r?.statusCode === 200 && o.ok(r.data ?? {})
    return { success, message: success ? o.done : (r && o.why?.(r)) || o.failed, data: r?.data }
  }

/**
 * Returns a function that converts a response with status 200 to `{ success, data }`. `pick` selects `data` from the
 * response body. For any other response, the function returns `undefined`.
 */
export const toSuccessWithData =
  <T = any>(pick: (body: any) => T) =>
  (r: Reply | undefined): { success: true; data: T } | undefined =>
    r?.statusCode === 200 ? { success: true, data: pick(r.data ?? {}) } : undefined

export type SuccessReply<T> = (Reply<T> & { success: true }) | undefined
/** Result of a call. `data` is {} unless the response has status 200. */
export interface ResultOrEmpty<T> {
  success: boolean
  data: Partial<HazardResult<T>>
}
export const toResultOrEmpty = <T>(r: Reply | undefined): ResultOrEmpty<T> =>
  r?.statusCode === 200 ? { success: true, data: r.data ?? {} } : { success: false, data: {} }

/** Like `toSuccessWithData`, but the result also contains the other fields of the response, such as its headers. */
export const toSuccessReply =
  <T = any>(pick: (body: any) => T) =>
  (r: Reply | undefined): SuccessReply<T> =>
    r?.statusCode === 200 ? { ...r, success: true, data: pick(r.data ?? {}) } : undefined

/**
 * Returns the response body, with any status. If there was no response, returns a body that looks like a refusal. Use
 * this for `skipSessionCheck` endpoints.
 */
export const bodyOrRefusal = <T = any>(r: Reply | undefined): T =>
  r ? r.data : ({ errMsg: 'request:fail', Success: false } as T)

// ---- checks of response bodies
/**
 * Whether the hazard side reports a failure. A gateway in front of both back-ends answers in the format of the training
 * side, with `success`.
 */
const isFailure = (body: any): boolean => body?.Success === false || body?.success === false

/** Whether the hazard side has accepted a save. Also `true` if the response has no `type`. */
export function isSaved(r: unknown): boolean {
  const reply = r as Row | undefined | null
  if (!reply || typeof reply !== 'object' || isFailure(reply)) return false
  const type = reply.Result?.type
  return type === undefined || type === null || String(type) === '1'
}

/**
 * Whether the server has done what was requested. `type` must be 1: `Success` only says that the server has received
 * the request.
 */
export const isAccepted = (reply: HazardResult | undefined): boolean =>
  String((reply?.Result as Row | null)?.type) === '1'

/** Whether the server has accepted an uploaded file. Also `true` if the response is empty. */
export const isFileAccepted = (reply: Reply | undefined): boolean =>
  reply?.statusCode === 200 && !isFailure(reply.data) && !sessionEndReason(reply.data)

/** The hazard side's reason for a refusal; '' if it gives none. */
export function refusalReason(r: unknown): string {
  const reply = r as Row | undefined | null
  if (!reply || typeof reply !== 'object') return ''
  return String(reply.Result?.message || reply.Message || reply.msg || '')
}

export const LOAD_FAILED_MESSAGE = '加载失败'
/** Like `refusalReason`, but never empty. */
export const refusalReasonOrDefault = (reply: unknown): string => refusalReason(reply) || LOAD_FAILED_MESSAGE

/** Returns the server's reason why it has refused a list request. `undefined`: there was no response. */
export const toRefusedList = (reply: unknown): Refusal | undefined =>
  reply ? { refused: refusalReason(reply) } : undefined
/** Reads one page of a hazard list. Some servers send `null` for an empty list. `undefined`: there was no response. */
export const readPage = <T>(reply: HazardResult<HazardPage<T>> | undefined): ListResult<T> | undefined =>
  reply?.Success ? { rows: reply.Result?.rows ?? [], total: reply.Result?.records ?? 0 } : toRefusedList(reply)
/** Like `readPage`, but for results of the form `{ success, data }`. */
export function readWrappedPage<T>({ success, data }: ResultOrEmpty<HazardPage<T>>) {
  // Some responses have no field `Success`.
  const isPage = success && (data.Success ?? data.Result)
  return isPage ? readPage({ Success: true, Result: data.Result! }) : toRefusedList(data)
}
/** Reads a hazard list that the server sends as a whole. */
export const readWholeList = <T>(reply: HazardResult<T[]> | undefined): ListResult<T> | undefined =>
  reply?.Success ? { rows: reply.Result ?? [], total: reply.Result?.length ?? 0 } : toRefusedList(reply)

/** Reads a record that may have been sent as JSON text. `undefined`: it is neither a record nor JSON. */
export function parseRecord<T = Row>(x: unknown): T | undefined {
  if (typeof x !== 'string') return (x ?? undefined) as T | undefined
  try {
    return convertTimes(JSON.parse(x)) ?? undefined
  } catch {
    return undefined
  }
}
/* eslint-enable @typescript-eslint/no-explicit-any */
