/* Sends requests of the web pages to their server. */
import { convertTimes } from '@/core/serverTimes'
import { http } from '@/platform/http'
import type { Messages, Reply } from '@/platform/types'
import { getStorage, isObj } from './common'

/** Returns the field `Result` of a successful response, and any other response unchanged. */
export const cfGetApiData = (reply: unknown): unknown => (isObj(reply) && reply.Success === true ? reply.Result : reply)

function parseIfJson(value: unknown): unknown {
  if (typeof value !== 'string') return value
  try {
    return JSON.parse(value)
  } catch {
    return value
  }
}

/** Encodes fields as a form body; a list becomes repeated `key[]` fields. */
function encodeForm(body: Record<string, unknown>): string {
  const form = new URLSearchParams()
  for (const [key, value] of Object.entries(body)) {
    if (Array.isArray(value)) value.forEach((one) => form.append(`${key}[]`, String(one)))
    else form.append(key, value === null || value === undefined ? '' : String(value))
  }
  return form.toString()
}

const isSuccessful = (reply: Reply | undefined): reply is Reply =>
  reply !== undefined && reply.statusCode >= 200 && reply.statusCode < 300

/** Reads the token again for each request, because another page may have stored a new token. */
const token = () => getStorage('MD5Token') ?? ''

export type ReadResult<T> = { ok: true; result: T | undefined } | { ok: false }

/** Result of a successful save if the response contains no result. */
export const SUCCESS_WITHOUT_RESULT = { type: 1 }

export function createWebRequests(messages: Messages) {
  const alert = (text: string) => messages.dialog({ title: '提示', text, ok: '确定', cancel: false })

  const getJSON = (url: string, authorization = token()) =>
    http.request({ url, method: 'GET', header: { Authorization: authorization } })

  /** Tries once to read data. Shows no message; after a failure, returns the text of the error. */
  async function tryData<T>(address: string, field = ''): Promise<{ ok: true; result: T | undefined } | string> {
    const reply = await getJSON(address)
    if (!isSuccessful(reply)) return `无法访问 ${field}_url`
    const result = convertTimes(parseIfJson(cfGetApiData(reply.data)))
    if (isObj(result) && 'errorcode' in result) return `数据${field}获取失败`
    return { ok: true, result: (result || undefined) as T | undefined }
  }

  /**
   * Reads data, with a second try after a failure. If both tries fail, shows the user a message that contains `field`,
   * the name of the data. An empty result is no failure: it has `ok: true` and no `result`.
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
   * Sends a POST request. Returns false after a failure, without a second try or a message, but returns a response with
   * `Success: false` unchanged. A string `body` is sent unchanged, as JSON. `emptyResult` is returned if a successful
   * response contains no result.
   */
  async function getPostData<T>(
    url: string,
    body: Record<string, unknown> | string,
    emptyResult: unknown = { rows: [] },
  ): Promise<T | false> {
    const isJson = typeof body === 'string'
    const reply = await http.request({
      url,
      method: 'POST',
      data: isJson ? body : encodeForm(body),
      form: !isJson,
      header: { Authorization: token(), Accept: 'application/json, text/plain, */*' },
    })
    // A string instead of an object is an error page or an incomplete response.
    if (!isSuccessful(reply) || typeof reply.data === 'string') return false
    const result = cfGetApiData(reply.data) ?? (reply.data && emptyResult)
    if (isObj(result) && result.rows === null) result.rows = []
    return convertTimes(result) as T
  }

  /**
   * Sends data to save. Returns whether the server accepted the data: the response must have a successful status, and a
   * result with `type: 1` or no result.
   */
  async function saveData(url: string, body: string): Promise<boolean> {
    const reply = await getPostData<{ type?: unknown }>(url, body, SUCCESS_WITHOUT_RESULT)
    return !!reply && Number(reply.type) === 1
  }

  return { getJSON, tryData, getData, getPostData, accepted: saveData }
}
