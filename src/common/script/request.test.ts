import { beforeEach, expect, test, vi } from 'vitest'
import type { Reply } from '@/platform/types'

const seen = vi.hoisted(() => ({
  calls: [] as { url: string; header?: Record<string, string> }[],
  answer: undefined as unknown,
  status: 200,
  /** Status of the hazard side's response to a request for the signed-in user. `undefined`: no response. */
  who: async (): Promise<number | undefined> => undefined,
  toasts: [] as string[],
  stack: [] as { route: string }[],
  stored: {} as Record<string, unknown>,
}))
vi.mock('@/platform/http', async (real) => ({
  ...(await real<object>()),
  http: {
    request: async (r: { url: string }) => {
      seen.calls.push(r)
      if (r.url.endsWith('GetLoginUserInfo')) {
        const statusCode = await seen.who()
        return statusCode && { statusCode, data: {} }
      }
      return seen.answer === undefined ? undefined : { statusCode: seen.status, data: seen.answer }
    },
  },
}))
vi.mock('@/platform/messages', () => ({ messages: { toast: (text: string) => seen.toasts.push(text) } }))
vi.mock('@/platform/pages', () => ({
  pages: { stack: seen.stack, push: (url: string) => seen.stack.push({ route: url }) },
}))
vi.mock('@/platform/storage', () => ({
  storage: { get: (k: string) => seen.stored[k] ?? '', set: (k: string, v: unknown) => (seen.stored[k] = v) },
}))
vi.mock('@/static/config/systemConfig', () => ({
  systemConfig: { baseUrl: 'http://base/', mediaUrl: 'http://media' },
  settingsReady: async () => true,
}))
const {
  apiRequest,
  responseBody: body,
  toCallResult,
  endpoint,
  headersFor,
  parseRecord,
  isSaved,
} = await import('./request')

beforeEach(() => {
  apiRequest.initRequest()
  seen.calls.length = seen.toasts.length = 0
  seen.answer = { code: 200 }
  seen.status = 200
  seen.who = async () => 401
  seen.stack.splice(0, 9, { route: 'pages/index' })
  seen.stored = { access_token: 'new' }
})

test('each HTTP method sends the credentials in the headers that the servers expect', () => {
  const training = { token: 'client', BladeAuth: 'bearer x', tenantId: '1' }
  const all = { Authorization: 'client', 'Tenant-Id': '1', 'Blade-Auth': 'bearer x', Token: 'bearer x' }
  expect(headersFor.GET(training)).toEqual(all)
  expect(headersFor.GET({ token: 'h', appkey: 'k' })).toMatchObject({ Authorization: 'h', appkey: 'k', Token: '' })
  expect(headersFor.POST(training)).toEqual(all)
  expect(headersFor.POST({ token: 'h' })).toMatchObject({ Authorization: 'h' })
  expect(headersFor.POST({ ...training, BladeAuth: undefined, CaptchaCode: '12', key: 'k' })).toEqual({
    Authorization: 'client',
    'Tenant-Id': '1',
    'Captcha-Code': '12',
    'Captcha-Key': 'k',
    Token: '',
  })
  expect(headersFor.DELETE(training)).toEqual({ Authorization: 'client', Token: 'bearer x' })
})

test('special characters in the address of a call are encoded', async () => {
  const file = endpoint<[key: string, from: string], unknown>({
    method: 'GET',
    path: (key) => `/api/File/${encodeURIComponent(key)}`,
    query: (_, from) => [['from', from]],
    credentials: () => undefined,
    reply: body,
  })
  expect(await file('a/b', 'http://other/media')).toEqual({ code: 200 })
  const remove = endpoint({
    method: 'DELETE',
    server: 'media',
    path: '/api/x',
    credentials: () => undefined,
    reply: body,
  })
  await remove()
  expect(seen.calls.map((c) => c.url)).toEqual([
    'http://base//api/File/a%2Fb?from=http%3A%2F%2Fother%2Fmedia',
    'http://media/api/x',
  ])
})

test.each([
  [{ code: 400, msg: '用户未登录。' }, '用户未登录，请退出重新登录!'],
  [{ code: '401' }, '请求未授权，请退出重新登录!!'],
])('the response %j ends the session and opens a single sign-in page', async (answer, text) => {
  seen.answer = answer
  const mine = { token: 'client', BladeAuth: 'bearer new' }
  expect(await Promise.all([apiRequest.get('/a', {}, mine), apiRequest.get('/b', {}, mine)])).toEqual([
    undefined,
    undefined,
  ])
  expect(seen.toasts).toEqual([text, text])
  expect(seen.stored.access_token).toBe('')
  expect(seen.stack.map((p) => p.route)).toEqual(['pages/index', 'pages/login/login'])
})

test('a late response to a call of an earlier session does not end the current session', async () => {
  seen.answer = { code: 401 }
  expect(await apiRequest.get('/a', {}, { BladeAuth: 'bearer old' })).toBeUndefined()
  expect(seen.stored.access_token).toBe('new')
  seen.answer = { code: 400, msg: '参数错误' }
  expect((await apiRequest.get('/a'))?.data).toEqual(seen.answer)
  expect(seen.toasts).toEqual([])
})

test('an expired hazard session opens the sign-in page', async () => {
  Object.assign(seen, { status: 401, answer: { Success: false, Message: '登录已失效' } })
  Object.assign(seen.stored, { isOnline: 1, userInfo: { token: 'mine' } })
  // A refusal doesn't end the session if the call had no token, or the token of another user.
  for (const token of ['', 'his']) expect((await apiRequest.get('/a', {}, { token }))?.data).toEqual(seen.answer)
  expect(seen.stored.access_token).toBe('new')
  seen.calls.length = 0
  const calls = ['/a', '/b'].map((url) => apiRequest.get(url, {}, { token: 'mine' }))
  expect(await Promise.all(calls)).toEqual([undefined, undefined])
  expect([seen.calls.length, seen.toasts.length, seen.stored.access_token]).toEqual([3, 1, ''])
  expect(seen.stack.map((p) => p.route)).toEqual(['pages/index', 'pages/login/login'])
})

test.each([
  ['the hazard side still knows the user', async () => 200],
  ['the hazard side does not respond to the check', async () => undefined],
  ['another user has signed in meanwhile', async () => ((seen.stored.userInfo = { token: 'his' }), 401)],
  ['the user works offline by then', async () => ((seen.stored.isOnline = 2), 401)],
])('a refused call does not end the session if %s', async (_, who) => {
  Object.assign(seen, { status: 401, answer: { Success: false }, who })
  Object.assign(seen.stored, { isOnline: 1, userInfo: { token: 'mine' } })
  expect((await apiRequest.get('/a', {}, { token: 'mine' }))?.data).toEqual(seen.answer)
  expect([seen.toasts, seen.stack.length, seen.stored.access_token]).toEqual([[], 1, 'new'])
})

test('if a response body has an unexpected form, the functions that read it throw no error', () => {
  const cases: [unknown, boolean][] = [
    [undefined, false],
    ['<html>', false],
    [{ Success: false }, false],
    [{ code: 500, success: false, msg: '系统繁忙' }, false],
    [{ Success: true, Result: { type: 3, message: 'x' } }, false],
    [{ Success: true, Result: { type: '1' } }, true],
    [{ Success: true, Result: 'key' }, true],
  ]
  for (const [reply, good] of cases) expect(isSaved(reply), JSON.stringify(reply)).toBe(good)
  expect([parseRecord('{"a":1}'), parseRecord({ a: 1 }), parseRecord('<x>'), parseRecord(null)]).toEqual([
    { a: 1 },
    { a: 1 },
    undefined,
    undefined,
  ])
  expect(body({ statusCode: 500, data: { msg: 'x' } } as Reply)).toEqual({ msg: 'x' })
  expect(body({ statusCode: 502, data: '<html>' } as Reply)).toBeUndefined()
  expect(body({ statusCode: 503, data: { status: 503, error: 'Service Unavailable' } } as Reply)).toBeUndefined()
  expect(toCallResult('没有')(undefined)).toEqual({ success: false, refused: false, message: '没有', data: {} })
  const refusal = { statusCode: 500, data: { code: 500 }, errMsg: '' } as Reply
  expect(toCallResult()(refusal)).toEqual({ success: false, refused: true, message: '', data: {} })
})

test.each([
  ['a busy gateway', { code: 500, success: false, msg: '系统繁忙' }, { success: false, refused: false }],
  ['a file that was already deleted', { code: 400, success: false }, { success: true, refused: false }],
  ['a success with a code of its own', { code: 20000 }, { success: true, refused: false }],
  ['a success without a body', null, { success: true, refused: false }],
])('with status 200, the media server can report %s', (_, data, result) =>
  expect(toCallResult()({ statusCode: 200, data } as Reply)).toMatchObject(result),
)
