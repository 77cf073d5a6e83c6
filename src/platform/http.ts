import { bus } from './bus'
import type { Http, HttpRequest, Reply } from './types'

const TIME_LIMIT = 60_000

/** What a query or form field looks like on the wire; undefined: the key is left out. */
function fieldText(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

/** Every key percent-encoded once, in the record's order. */
export function fields(data: unknown): string {
  if (typeof data === 'string') return data
  return Object.entries(data ?? {})
    .flatMap(([key, value]) => {
      const text = fieldText(value)
      return text === undefined ? [] : `${encodeURIComponent(key)}=${encodeURIComponent(text)}`
    })
    .join('&')
}

/** A header holds Latin-1 only; a captcha typed in Chinese must reach the server as a wrong one, not stop the call. */
const headerText = (value: unknown): string =>
  Array.from(String(value ?? ''), (c) => (/[\x20-\x7e\xa0-\xff]/.test(c) ? c : encodeURIComponent(c))).join('')

export function withQuery(url: string, data: unknown): string {
  const query = fields(data)
  return query ? url + (url.includes('?') ? '&' : '?') + query : url
}

function bodyOf({ data, form }: HttpRequest): { body?: string; type?: string } {
  if (data === undefined) return {}
  if (form) return { body: fields(data), type: 'application/x-www-form-urlencoded' }
  return { body: typeof data === 'string' ? data : JSON.stringify(data), type: 'application/json' }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/** A web server says that nobody answers behind it: for the person that is no network. */
export const byNobody = (status: number): boolean => status >= 502 && status <= 504
/** A web page in place of an answer says the same: the server is looked after, or a firewall stands before it. */
export const statusOf = (status: number, text: string): number =>
  status === 200 && /^\s*<(!doctype|html)\b/i.test(text) ? 503 : status

async function request(r: HttpRequest): Promise<Reply | undefined> {
  const stop = new AbortController()
  const timer = setTimeout(() => stop.abort(), r.timeout ?? TIME_LIMIT)
  try {
    const get = r.method === 'GET'
    const { body, type } = get ? {} : bodyOf(r)
    const headers = new Headers(type ? { 'Content-Type': type } : {})
    for (const [name, value] of Object.entries(r.header ?? {})) headers.set(name, headerText(value))
    const answer = await fetch(get ? withQuery(r.url, r.data) : r.url, {
      method: r.method,
      headers,
      body,
      cache: 'no-store',
      signal: stop.signal,
    })
    const text = await answer.text()
    const statusCode = statusOf(answer.status, text)
    if (byNobody(statusCode) && !r.quiet) bus.emit('noAnswer')
    return {
      statusCode,
      data: parsed(text),
      header: Object.fromEntries(answer.headers),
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
