/* Calls to the web pages' own server. */
import { timesIn } from '@/core/times'
import { http } from '@/platform/http'
import type { Messages, Reply } from '@/platform/types'
import { getStorage, isObj } from './common'

/** The payload of a successful envelope; anything else as it came. */
export const cfGetApiData = (reply: unknown): unknown => (isObj(reply) && reply.Success === true ? reply.Result : reply)

function decoded(value: unknown): unknown {
  if (typeof value !== 'string') return value
  try {
    return JSON.parse(value)
  } catch {
    return value
  }
}

/** Form fields; a list travels as repeated `key[]`. */
function formText(body: Record<string, unknown>): string {
  const form = new URLSearchParams()
  for (const [key, value] of Object.entries(body)) {
    if (Array.isArray(value)) value.forEach((one) => form.append(`${key}[]`, String(one)))
    else form.append(key, value === null || value === undefined ? '' : String(value))
  }
  return form.toString()
}

const succeeded = (reply: Reply | undefined): reply is Reply =>
  reply !== undefined && reply.statusCode >= 200 && reply.statusCode < 300

/** The token is read when a call is sent: the page before may have left another. */
const token = () => getStorage('MD5Token') ?? ''

export type Read<T> = { ok: true; result: T | undefined } | { ok: false }

/** What a save has brought that says no more than that it went well. */
export const DONE = { type: 1 }

export function webRequests(messages: Messages) {
  const alert = (text: string) => messages.dialog({ title: '提示', text, ok: '确定', cancel: false })

  const getJSON = (url: string, authorization = token()) =>
    http.request({ url, method: 'GET', header: { Authorization: authorization } })

  /** One try of a read; a text says what went wrong, and to nobody else. */
  async function tryData<T>(address: string, field = ''): Promise<{ ok: true; result: T | undefined } | string> {
    const reply = await getJSON(address)
    if (!succeeded(reply)) return `无法访问 ${field}_url`
    const result = timesIn(decoded(cfGetApiData(reply.data)))
    if (isObj(result) && 'errorcode' in result) return `数据${field}获取失败`
    return { ok: true, result: (result || undefined) as T | undefined }
  }

  /**
   * A read: asked twice, then reported to the person. `field` names the data in that report. A failed one is told apart
   * from an empty result, which has no `result`.
   */
  async function getData<T>(url: string, param: unknown = '', field = ''): Promise<Read<T>> {
    const address = url + (typeof param === 'object' ? encodeURIComponent(JSON.stringify(param)) : String(param))
    let read = await tryData<T>(address, field)
    if (typeof read === 'string') read = await tryData<T>(address, field)
    if (typeof read !== 'string') return read
    void alert(read)
    return { ok: false }
  }

  /**
   * A write or list call: no repeat, no message; false when it failed. A text goes out as it is, as JSON. `nothing`: what
   * a success means that says no more; an empty page.
   */
  async function getPostData<T>(
    url: string,
    body: Record<string, unknown> | string,
    nothing: unknown = { rows: [] },
  ): Promise<T | false> {
    const text = typeof body === 'string'
    const reply = await http.request({
      url,
      method: 'POST',
      data: text ? body : formText(body),
      form: !text,
      header: { Authorization: token(), Accept: 'application/json, text/plain, */*' },
    })
    // A text in place of a record: an error page or a cut reply.
    if (!succeeded(reply) || typeof reply.data === 'string') return false
    const found = cfGetApiData(reply.data) ?? (reply.data && nothing)
    if (isObj(found) && found.rows === null) found.rows = []
    return timesIn(found) as T
  }

  /** A write that the server has taken, not only understood. */
  async function accepted(url: string, body: string): Promise<boolean> {
    const reply = await getPostData<{ type?: unknown }>(url, body, DONE)
    return !!reply && Number(reply.type) === 1
  }

  return { getJSON, tryData, getData, getPostData, accepted }
}
