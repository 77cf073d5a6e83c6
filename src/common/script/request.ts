/*
 * Sends the calls to both back-ends. `endpoint` makes the function for one call. This function does the following:
 *
 * 1. Waits for the settings. If they can't be loaded, continues with step 4, as without a response.
 * 2. Sends the request with the headers for its credentials.
 * 3. Checks whether the session has ended. If so, calls `endSession`, and drops the response. A `quiet` call never ends
 *    the session, and `skipSessionCheck` leaves out this step.
 * 4. Converts the times in the body, and lets a reader turn the response into the result of the call. A table below
 *    compares the readers.
 *
 * `reply` is always a response with its status, and `body` is what the server has sent in it.
 */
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
type SessionEndReason = keyof typeof SESSION_TEXTS

/** Returns the reason if a response body says that the session has ended; otherwise `undefined`. */
export function sessionEndReason(body: unknown): SessionEndReason | undefined {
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
function endSession(reason: SessionEndReason, sentToken?: string): void {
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
 * | reader                | status 200                      | another status             | no response          |
 * | --------------------- | ------------------------------- | -------------------------- | -------------------- |
 * | `responseBody`        | body                            | body                       | `undefined`          |
 * | `responseBody200`     | body                            | `undefined`                | `undefined`          |
 * | `toSuccessWithData`   | success, `pick(body)`           | `undefined`                | `undefined`          |
 * | `toSuccessReply`      | success, `pick(body)`, headers  | `undefined`                | `undefined`          |
 * | `toResultOrEmpty`     | success, body                   | failure, {}                | failure, {}          |
 * | `toCallResult`        | success, body                   | failure, {}, and `refused` | failure, {}          |
 * | `toResultWithMessage` | success if `ok(body)`, and body | failure, body              | failure, `undefined` |
 * | `bodyOrRefusal`       | body                            | body                       | `{ Success: false }` |
 *
 * `toCallResult`: status 401 and the errors of a gateway (`isGatewayError`, `isBusy`) are failures, but not `refused`.
 *
 * Status 200 is not enough: the body can still contain a refusal. Only `toResultWithMessage` takes this into account.
 * The callers of the other readers check the body, for example with `isSaved` or `isAccepted`.
 */
/* eslint-disable @typescript-eslint/no-explicit-any -- the servers define the bodies */
/**
 * Whether the response comes from a gateway, because the server behind the gateway has failed. Such a response is a web
 * page, or JSON with none of the server's fields.
 */
const isFromGateway = ({ data, statusCode }: Reply) =>
  typeof data === 'string' ||
  (statusCode >= 500 && !['success', 'Success', 'code', 'msg'].some((key) => key in (data ?? {})))

/** If a gateway has answered for the server, the result is `undefined`, as without a response. */
export const responseBody = <T = any>(reply: Reply | undefined): T | undefined =>
  reply && !isFromGateway(reply) ? reply.data : undefined

export const responseBody200 = <T = any>(reply: Reply | undefined): T | undefined =>
  reply?.statusCode === 200 ? reply.data : undefined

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
export const isBusy = (reply: Reply | undefined): boolean =>
  reply?.statusCode === 200 && /^5\d\d$/.test(reply.data?.code)
/** `failText`: the message if there was no response. */
export const toCallResult =
  <T = any>(failText = '') =>
  (reply: Reply | undefined): CallResult<T> => {
    const status = isBusy(reply) ? 503 : reply?.statusCode
    const success = status === 200
    const refused = !success && isRefusal(status)
    return { success, refused, message: reply?.errMsg ?? failText, data: success ? reply!.data : {} }
  }

/** The result has a message for the user: `done` or `failed`. */
export const toResultWithMessage =
  <T = any>(call: {
    ok: (body: any) => boolean
    done: string
    failed: string
    /** Returns the server's reason for the failure, which replaces the message `failed`. */
    why?: (reply: Reply) => string | undefined
  }) =>
  (reply: Reply | undefined): { success: boolean; message: string; data: T | undefined } => {
    const success = reply?.statusCode === 200 && call.ok(reply.data ?? {})
    return { success, message: success ? call.done : (reply && call.why?.(reply)) || call.failed, data: reply?.data }
  }

export const toSuccessWithData =
  <T = any>(pick: (body: any) => T) =>
  (reply: Reply | undefined): { success: true; data: T } | undefined =>
    reply?.statusCode === 200 ? { success: true, data: pick(reply.data ?? {}) } : undefined

export type SuccessReply<T> = (Reply<T> & { success: true }) | undefined
export interface ResultOrEmpty<T> {
  success: boolean
  data: Partial<HazardResult<T>>
}
export const toResultOrEmpty = <T>(reply: Reply | undefined): ResultOrEmpty<T> =>
  reply?.statusCode === 200 ? { success: true, data: reply.data ?? {} } : { success: false, data: {} }

export const toSuccessReply =
  <T = any>(pick: (body: any) => T) =>
  (reply: Reply | undefined): SuccessReply<T> =>
    reply?.statusCode === 200 ? { ...reply, success: true, data: pick(reply.data ?? {}) } : undefined

/** Use this for `skipSessionCheck` endpoints. Without a response, the result looks like a refusal. */
export const bodyOrRefusal = <T = any>(reply: Reply | undefined): T =>
  reply ? reply.data : ({ errMsg: 'request:fail', Success: false } as T)

// ---- checks of response bodies
/**
 * Whether the hazard side reports a failure. A gateway in front of both back-ends answers in the format of the training
 * side, with `success`.
 */
const isFailure = (body: any): boolean => body?.Success === false || body?.success === false

/** Whether the hazard side has accepted a save. Also `true` if the response has no `type`. */
export function isSaved(body: unknown): boolean {
  const fields = body as Row | undefined | null
  if (!fields || typeof fields !== 'object' || isFailure(fields)) return false
  const type = fields.Result?.type
  return type === undefined || type === null || String(type) === '1'
}

/**
 * Whether the server has done what was requested. `type` must be 1: `Success` only says that the server has received
 * the request.
 */
export const isAccepted = (body: HazardResult | undefined): boolean =>
  String((body?.Result as Row | null)?.type) === '1'

/** Whether the server has accepted an uploaded file. Also `true` if the response is empty. */
export const isFileAccepted = (reply: Reply | undefined): boolean =>
  reply?.statusCode === 200 && !isFailure(reply.data) && !sessionEndReason(reply.data)

/** The hazard side's reason for a refusal; '' if it gives none. */
export function refusalReason(body: unknown): string {
  const fields = body as Row | undefined | null
  if (!fields || typeof fields !== 'object') return ''
  return String(fields.Result?.message || fields.Message || fields.msg || '')
}

export const LOAD_FAILED_MESSAGE = '加载失败'
/** Like `refusalReason`, but never empty. */
export const refusalReasonOrDefault = (body: unknown): string => refusalReason(body) || LOAD_FAILED_MESSAGE

/** Returns the server's reason why it has refused a list request. `undefined`: there was no response. */
export const toRefusedList = (body: unknown): Refusal | undefined =>
  body ? { refused: refusalReason(body) } : undefined
/** Reads one page of a hazard list. Some servers send `null` for an empty list. `undefined`: there was no response. */
export const readPage = <T>(body: HazardResult<HazardPage<T>> | undefined): ListResult<T> | undefined =>
  body?.Success ? { rows: body.Result?.rows ?? [], total: body.Result?.records ?? 0 } : toRefusedList(body)
/** Like `readPage`, but for results of the form `{ success, data }`. */
export function readWrappedPage<T>({ success, data }: ResultOrEmpty<HazardPage<T>>) {
  // Some responses have no field `Success`.
  const isPage = success && (data.Success ?? data.Result)
  return isPage ? readPage({ Success: true, Result: data.Result! }) : toRefusedList(data)
}
/** Reads a hazard list that the server sends as a whole. */
export const readWholeList = <T>(body: HazardResult<T[]> | undefined): ListResult<T> | undefined =>
  body?.Success ? { rows: body.Result ?? [], total: body.Result?.length ?? 0 } : toRefusedList(body)

/** Reads a record that may have been sent as JSON text. `undefined`: it is neither a record nor JSON. */
export function parseRecord<T = Row>(value: unknown): T | undefined {
  if (typeof value !== 'string') return (value ?? undefined) as T | undefined
  try {
    return convertTimes(JSON.parse(value)) ?? undefined
  } catch {
    return undefined
  }
}
/* eslint-enable @typescript-eslint/no-explicit-any */
