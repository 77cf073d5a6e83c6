import { bus } from './bus'
import type { Http, HttpRequest, Reply } from './types'

const DEFAULT_TIMEOUT_MS = 60_000

/**
 * Converts a value to text for a query or a form. Returns `undefined` for null and undefined, which the caller leaves
 * out.
 */
function fieldText(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

/**
 * Converts a record to a query string or a form body. Each key and value is percent-encoded once, and the record's
 * order is kept. A text is returned unchanged.
 */
export function encodeFields(data: unknown): string {
  if (typeof data === 'string') return data
  return Object.entries(data ?? {})
    .flatMap(([key, value]) => {
      const text = fieldText(value)
      return text === undefined ? [] : `${encodeURIComponent(key)}=${encodeURIComponent(text)}`
    })
    .join('&')
}

/**
 * Encodes all characters that a header can't contain, such as Chinese characters in a captcha. Otherwise `fetch` would
 * throw an error, and the user would read that the connection has failed, not that the captcha is wrong.
 */
const headerText = (value: unknown): string =>
  Array.from(String(value ?? ''), (c) => (/[\x20-\x7e\xa0-\xff]/.test(c) ? c : encodeURIComponent(c))).join('')

export function addQueryToUrl(url: string, data: unknown): string {
  const query = encodeFields(data)
  return query ? url + (url.includes('?') ? '&' : '?') + query : url
}

function bodyOf({ data, form }: HttpRequest): { body?: string; type?: string } {
  if (data === undefined) return {}
  if (form) return { body: encodeFields(data), type: 'application/x-www-form-urlencoded' }
  return { body: typeof data === 'string' ? data : JSON.stringify(data), type: 'application/json' }
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/**
 * Whether a proxy reports that the server behind it does not respond. The app treats this like a missing connection.
 */
export const isGatewayError = (status: number): boolean => status >= 502 && status <= 504
/**
 * Returns the status of a response to a call that gets JSON. A page with status 200 gets status 503, because it comes
 * from a firewall or from the server's maintenance and contains no data.
 */
export const effectiveStatus = (status: number, text: string): number =>
  status === 200 && /^\s*</.test(text) ? 503 : status

async function request(r: HttpRequest): Promise<Reply | undefined> {
  const stop = new AbortController()
  const timer = setTimeout(() => stop.abort(), r.timeout ?? DEFAULT_TIMEOUT_MS)
  try {
    const isGet = r.method === 'GET'
    const { body, type } = isGet ? {} : bodyOf(r)
    const headers = new Headers(type ? { 'Content-Type': type } : {})
    for (const [name, value] of Object.entries(r.header ?? {})) headers.set(name, headerText(value))
    const response = await fetch(isGet ? addQueryToUrl(r.url, r.data) : r.url, {
      method: r.method,
      headers,
      body,
      cache: 'no-store',
      signal: stop.signal,
    })
    const text = await response.text()
    const statusCode = effectiveStatus(response.status, text)
    if (isGatewayError(statusCode) && !r.quiet) bus.emit('noAnswer')
    return {
      statusCode,
      data: parseJson(text),
      header: Object.fromEntries(response.headers),
      errMsg: 'request:ok',
      config: r,
    }
  } catch {
    if (!r.quiet) bus.emit('noAnswer')
    return undefined
  } finally {
    clearTimeout(timer)
  }
}

export const http: Http = { request }
