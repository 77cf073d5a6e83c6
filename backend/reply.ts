/* The bodies that both back-ends speak, and who may ask. */
import { shared } from './settings'
import type { Rec } from './store'
import type { Account, Answer, Call } from './types'

/** Thrown by the guards below; the server sends the answer it carries. */
export class Refused extends Error {
  constructor(readonly answer: Answer) {
    super('refused')
  }
}

/** What somebody has uploaded: on an origin of its own, so that a page among it does not run as the app. */
export function stored({ type, data }: { type?: string; data: Buffer }): Answer {
  return {
    headers: {
      'content-type': type || 'application/octet-stream',
      'x-content-type-options': 'nosniff',
      // Not every browser opens a sandboxed PDF; its viewer is a sandbox itself. A second type may be that of a page.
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
/** One page of a list, as the `data` of a training reply. */
export function page<T>(rows: T[], current: string | number, size: string | number) {
  const at = Math.max(1, Number(current) || 1)
  const length = Math.max(1, Number(size) || 10)
  return { records: rows.slice((at - 1) * length, at * length), total: rows.length, size: length, current: at }
}
/** The app itself asks, signed in or not. */
export function requireClient(c: Call): void {
  if (c.header('authorization') !== shared.gdToken) throw new Refused(apiRefusal('客户端凭证无效'))
}
/** The signed-in person of the training side; a lost session otherwise. */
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
/** One page of a list, as the `Result` of a hazard reply. */
export function hazardPage(rows: Rec[], at: string | number, length: string | number) {
  const found = page(rows, at, length)
  return {
    rows: found.records,
    records: found.total,
    total: Math.ceil(found.total / found.size),
    page: found.current,
  }
}
/** The signed-in person of the hazard side. */
export function requireHazard(c: Call): Account & { hazard: NonNullable<Account['hazard']> } {
  if (!c.hazard || !c.account?.hazard) throw new Refused({ status: 401, ...hazardRefusal('登录已失效，请重新登录') })
  return c.account as Account & { hazard: NonNullable<Account['hazard']> }
}
