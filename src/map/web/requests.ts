/* Requests to the server of the web pages. */
import { convertTimes } from '@/core/serverTimes'
import { http } from '@/platform/http'
import type { Messages, Reply } from '@/platform/types'
import { getStorage, isObj } from './common'

/** Returns the payload of a successful envelope, and any other reply unchanged. */
export const cfGetApiData = (reply: unknown): unknown => (isObj(reply) && reply.Success === true ? reply.Result : reply)

function decoded(value: unknown): unknown {
  if (typeof value !== 'string') return value
  try {
    return JSON.parse(value)
  } catch {
    return value
  }
}

/** Encodes fields as a form body; a list becomes repeated `key[]` fields. */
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

/** Read anew for each request: the previous page may have stored another token. */
const token = () => getStorage('MD5Token') ?? ''

export type ReadResult<T> = { ok: true; result: T | undefined } | { ok: false }

/** Result of a successful save whose reply has no payload. */
export const EMPTY_SUCCESS = { type: 1 }

export function webRequests(messages: Messages) {
  const alert = (text: string) => messages.dialog({ title: '提示', text, ok: '确定', cancel: false })

  const getJSON = (url: string, authorization = token()) =>
    http.request({ url, method: 'GET', header: { Authorization: authorization } })

  /** One try of a read. Returns an error text on failure, and shows no message. */
  async function tryData<T>(address: string, field = ''): Promise<{ ok: true; result: T | undefined } | string> {
    const reply = await getJSON(address)
    if (!succeeded(reply)) return `无法访问 ${field}_url`
    const result = convertTimes(decoded(cfGetApiData(reply.data)))
    if (isObj(result) && 'errorcode' in result) return `数据${field}获取失败`
    return { ok: true, result: (result || undefined) as T | undefined }
  }

  /**
   * Reads data. After two failed tries the user gets a message that names the data by `field`. An empty result has
   * `ok: true` and no `result`; only a failure has `ok: false`.
   */
  async function getData<T>(url: string, param: unknown = '', field = ''): Promise<ReadResult<T>> {
    const address = url + (typeof param === 'object' ? encodeURIComponent(JSON.stringify(param)) : String(param))
    let read = await tryData<T>(address, field)
    if (typeof read === 'string') read = await tryData<T>(address, field)
    if (typeof read !== 'string') return read
    void alert(read)
    return { ok: false }
  }

  /**
   * Sends a write or list request, once and without a message; returns false on failure. A text `body` is sent
   * unchanged, as JSON. `emptyResult` is the result of a success without a payload.
   */
  async function getPostData<T>(
    url: string,
    body: Record<string, unknown> | string,
    emptyResult: unknown = { rows: [] },
  ): Promise<T | false> {
    const text = typeof body === 'string'
    const reply = await http.request({
      url,
      method: 'POST',
      data: text ? body : formText(body),
      form: !text,
      header: { Authorization: token(), Accept: 'application/json, text/plain, */*' },
    })
    // A text instead of a record is an error page or a truncated reply.
    if (!succeeded(reply) || typeof reply.data === 'string') return false
    const found = cfGetApiData(reply.data) ?? (reply.data && emptyResult)
    if (isObj(found) && found.rows === null) found.rows = []
    return convertTimes(found) as T
  }

  /** Whether the server accepted the write: its reply must have `type: 1`, a successful status is not enough. */
  async function accepted(url: string, body: string): Promise<boolean> {
    const reply = await getPostData<{ type?: unknown }>(url, body, EMPTY_SUCCESS)
    return !!reply && Number(reply.type) === 1
  }

  return { getJSON, tryData, getData, getPostData, accepted }
}
