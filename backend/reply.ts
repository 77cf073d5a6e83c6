/* Response bodies of both back-ends, and checks of who makes a call. */
import { shared } from './settings'
import type { Rec } from './store'
import type { Account, Answer, Call } from './types'

/** Thrown by the checks below. The server sends its `answer`. */
export class Refused extends Error {
  constructor(readonly answer: Answer) {
    super('refused')
  }
}

/**
 * Answers with an uploaded file. It gets an origin of its own, so that an uploaded page can't run as a part of the app.
 */
export function fileAnswer({ type, data }: { type?: string; data: Buffer }): Answer {
  return {
    headers: {
      'content-type': type || 'application/octet-stream',
      'x-content-type-options': 'nosniff',
      // Not every browser opens a sandboxed PDF, and its viewer is a sandbox itself. The header may name a second type,
      // such as that of a page, so the whole text has to match.
      ...(!/^application\/pdf\s*(;[^,]*)?$/i.test(type ?? '') && { 'content-security-policy': 'sandbox' }),
    },
    raw: data,
  }
}

// ---- training side
export const apiResult = (data: unknown, msg = '操作成功'): Answer => ({
  json: { code: 200, success: true, data, msg },
})
export const apiRefusal = (msg: string, code = 400): Answer => ({
  json: { code, success: false, data: null, msg },
})
/** One page of a list, for the `data` of a training response. */
export function page<T>(rows: T[], current: string | number, size: string | number) {
  const at = Math.max(1, Number(current) || 1)
  const length = Math.max(1, Number(size) || 10)
  return { records: rows.slice((at - 1) * length, at * length), total: rows.length, size: length, current: at }
}
/** Checks that the app makes the call, with or without a signed-in user. */
export function requireClient(c: Call): void {
  if (c.header('authorization') !== shared.gdToken) throw new Refused(apiRefusal('客户端凭证无效'))
}
/** The signed-in user of the training side. Refuses the call if the session has expired. */
export function requireUser(c: Call): Account {
  requireClient(c)
  if (!c.account || c.hazard) throw new Refused(apiRefusal('请求未授权', 401))
  return c.account
}

// ---- hazard side
export const hazardResult = (Result: unknown): Answer => ({ json: { Success: true, Result } })
export const hazardRefusal = (message: string): Answer => ({
  json: { Success: false, Message: message, Result: null },
})
export const saveResult = (resultdata: unknown, message = '操作成功'): Answer =>
  hazardResult({ type: 1, message, resultdata })
export const saveRefusal = (message: string): Answer => hazardResult({ type: 0, message, resultdata: null })
/** One page of a list, for the `Result` of a hazard response. */
export function hazardPage(rows: Rec[], at: string | number, length: string | number) {
  const found = page(rows, at, length)
  return {
    rows: found.records,
    records: found.total,
    total: Math.ceil(found.total / found.size),
    page: found.current,
  }
}
/** The signed-in user of the hazard side. Refuses the call if there is none. */
export function requireHazard(c: Call): Account & { hazard: NonNullable<Account['hazard']> } {
  if (!c.hazard || !c.account?.hazard) throw new Refused({ status: 401, ...hazardRefusal('登录已失效，请重新登录') })
  return c.account as Account & { hazard: NonNullable<Account['hazard']> }
}
