/* Creates the responses of both back-ends, and refuses calls without valid credentials. */
import { settings } from './settings'
import type { Rec } from './store'
import type { Account, Answer, Call } from './types'

/** Error that refuses a call. The server sends `answer` as the response. */
export class RefusedCallError extends Error {
  constructor(readonly answer: Answer) {
    super('refused')
  }
}

/**
 * Returns a response with an uploaded file. The browser opens the file in a sandbox, so that scripts in an uploaded
 * page can't access the data of the app.
 */
export function createFileResponse({ type, data }: { type?: string; data: Buffer }): Answer {
  return {
    headers: {
      'content-type': type || 'application/octet-stream',
      'x-content-type-options': 'nosniff',
      // Send PDFs without the sandbox: some browsers don't open a PDF in a sandbox, and the PDF viewer is isolated
      // anyway. Compare the whole type, because it could contain a second type, such as "application/pdf, text/html".
      ...(!/^application\/pdf\s*(;[^,]*)?$/i.test(type ?? '') && { 'content-security-policy': 'sandbox' }),
    },
    raw: data,
  }
}

// ---- responses of the training back-end
export const apiResult = (data: unknown, msg = '操作成功'): Answer => ({
  json: { code: 200, success: true, data, msg },
})
export const apiRefusal = (msg: string, code = 400): Answer => ({
  json: { code, success: false, data: null, msg },
})
/** One page of a list, for the `data` of a training response. */
export function trainingPage<T>(rows: T[], current: string | number, size: string | number) {
  const at = Math.max(1, Number(current) || 1)
  const length = Math.max(1, Number(size) || 10)
  return { records: rows.slice((at - 1) * length, at * length), total: rows.length, size: length, current: at }
}
/** Refuses the call if it doesn't come from the app. A signed-in user is not required. */
export function requireApp(c: Call): void {
  if (c.header('authorization') !== settings.gdToken) throw new RefusedCallError(apiRefusal('客户端凭证无效'))
}
/** Returns the signed-in user of the training side. Refuses the call if no user is signed in. */
export function requireTrainingUser(c: Call): Account {
  requireApp(c)
  if (!c.account || c.hazard) throw new RefusedCallError(apiRefusal('请求未授权', 401))
  return c.account
}

// ---- responses of the hazard back-end
export const hazardResult = (Result: unknown): Answer => ({ json: { Success: true, Result } })
export const hazardRefusal = (message: string): Answer => ({
  json: { Success: false, Message: message, Result: null },
})
/** Returns the response to a successful save; saves nothing. */
export const saveResult = (resultdata: unknown, message = '操作成功'): Answer =>
  hazardResult({ type: 1, message, resultdata })
export const saveRefusal = (message: string): Answer => hazardResult({ type: 0, message, resultdata: null })
/** One page of a list, for the `Result` of a hazard response. */
export function hazardPage(rows: Rec[], at: string | number, length: string | number) {
  const found = trainingPage(rows, at, length)
  return {
    rows: found.records,
    records: found.total,
    total: Math.ceil(found.total / found.size),
    page: found.current,
  }
}
/** Returns the signed-in user of the hazard side. Refuses the call if no user is signed in. */
export function requireHazardUser(c: Call): Account & { hazard: NonNullable<Account['hazard']> } {
  if (!c.hazard || !c.account?.hazard)
    throw new RefusedCallError({ status: 401, ...hazardRefusal('登录已失效，请重新登录') })
  return c.account as Account & { hazard: NonNullable<Account['hazard']> }
}
