import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { DAY_MS, dayFromNow, parseTime } from './clock'
import { clientHeader, openSession, requestToken } from './client'
import { filterRows } from './listing'
import { demoPassword } from './seed/accounts'
import { createServer, parseBody, type StandIn } from './server'
import { settings } from './settings'

let server: StandIn
// Without `record`, `calls` would find nothing. The option also turns off compression.
beforeAll(async () => (server = await createServer({ record: true })))
afterAll(() => server.close())
beforeEach(() => server.reset())

const get = async (path: string, headers: Record<string, string> = {}) =>
  (await fetch(server.origin + path, { headers })).json()

it('a sign-in needs the right password, role and captcha, and for some users a face verification', async () => {
  // Each case holds a name, a password, a role and the expected error; undefined means that the
  // sign-in succeeds.
  const cases: [string, string, string, string | undefined][] = [
    ['xueyuan', demoPassword, settings.XYD, undefined],
    ['13800000001', demoPassword, settings.XYD, undefined],
    ['kaoping', demoPassword, settings.KPYD, undefined],
    ['kaoping', demoPassword, settings.XYD, '请选择“考评员账户”登录'],
    ['diaocha', demoPassword, settings.roleId, undefined],
    ['xueyuan', 'wrong', settings.XYD, '用户名或密码错误'],
    ['nobody', demoPassword, settings.XYD, '用户名或密码错误'],
    ['renlian', demoPassword, settings.XYD, '请先进行人脸识别'],
  ]
  for (const [name, password, roleId, refused] of cases) {
    const reply = await requestToken(server.origin, name, password, { roleId })
    expect(reply.error_description, name).toBe(refused)
    expect(Boolean(reply.access_token), name).toBe(!refused)
  }
  expect((await requestToken(server.origin, 'xueyuan', demoPassword, { captcha: '9' })).error_description).toBe(
    '验证码不正确',
  )
})

it('hazard data can be read only with a hazard token, and not after the sign-out', async () => {
  const field = await openSession(server.origin, 'diaocha', demoPassword)
  const { token, xzqhname } = field.userInfo as { token: string; xzqhname: string }
  expect(xzqhname).toBe('都江堰市')
  const ask = (authorization: string) => get('//api/userapi/getloginuserinfo', { authorization })
  expect(await ask(token)).toMatchObject({ Success: true, Result: { realName: '陈志强', F_XZQHCODE: '510181' } })
  // A training token in the `authorization` header is looked up only among the hazard tokens, so
  // it finds no account.
  expect((await ask(String(field.access_token))).Success).toBe(false)
  expect((await ask('diaocha')).Success).toBe(false)

  const trainee = await openSession(server.origin, 'xueyuan', demoPassword)
  expect((trainee.userInfo as { token?: string }).token).toBeUndefined()

  // The sign-out sends only the training token, and the hazard token made from it must end too.
  await get('/blade-auth/oauth/logout', { ...clientHeader, 'blade-auth': `bearer ${field.access_token}` })
  expect((await ask(token)).Success).toBe(false)
})

it('the newest demo news and warnings are at most three days old, and the demo certificates are valid', () => {
  for (const [table, field] of [
    ['WARNINGRESULT', 'ALARMTIME'],
    ['NEWS', 'F_ReleaseTime'],
    ['notice', 'releaseTime'],
  ] as const) {
    // For an empty table Math.max returns -Infinity, so the age is Infinity and the upper limit
    // fails.
    const age = Date.now() - Math.max(...server.store.rows(table).map((row) => parseTime(row[field])))
    expect(age, table).toBeGreaterThan(0)
    expect(age, table).toBeLessThan(3 * DAY_MS)
  }
  // Compares dates as text, which follows the calendar only if both are written year first with
  // padded numbers.
  for (const { startDate } of server.store.rows('certificate')) expect(startDate.slice(-10) > dayFromNow()).toBe(true)
})

it('if a test makes calls of the server fail, they succeed again after a reset of the server', async () => {
  const path = '/api/home/getParamValue'
  server.fail('getparamvalue', { status: 500, text: '<h1>no</h1>', times: 1 })
  expect(await (await fetch(server.origin + path)).text()).toBe('<h1>no</h1>')
  expect(await get(path)).toMatchObject({ success: true, data: 'false' })
  // Without `times` the failure applies to every matching call until the reset.
  server.fail(path, { silent: true })
  await expect(get(path)).rejects.toThrow()
  server.reset()
  expect((await get(path)).success).toBe(true)
  // The three calls made before the reset are no longer recorded.
  expect(server.calls('getParamValue')).toHaveLength(1)
})

it('a request body can be JSON within a JSON string, form fields, or plain text that is declared as JSON', () => {
  // The first parse gives the text {"a":1}, which starts with a brace and is therefore parsed
  // again.
  expect(parseBody('"{\\"a\\":1}"', 'application/json')).toEqual({ a: 1 })
  expect(parseBody('extent[]=1&extent[]=2&a=x', 'application/x-www-form-urlencoded')).toEqual({
    extent: ['1', '2'],
    a: 'x',
  })
  expect(parseBody('plain words', 'application/json')).toBe('plain words')
})

it('the stand-in prints the error of a call that fails, and the name of a filter that has no effect', async () => {
  const printed = ['error', 'warn'].map((name) => vi.spyOn(console, name as 'warn').mockImplementation(() => {}))
  server.on('POST', '/test/fails', () => {
    throw new Error('broken')
  })
  const reply = await fetch(`${server.origin}/test/fails`, { method: 'POST', body: '{}' })
  expect(await reply.json()).toMatchObject({ code: 500 })
  const rows = [{ NAME: '前山' }, { NAME: '后山' }]
  expect(filterRows(rows, { NAME: '前山', CITY: '' })).toHaveLength(1)
  expect(filterRows(rows, { NAMME: '前山' })).toHaveLength(2)
  // The first list holds errors and the second warnings, in the order of the spies. Exactly one
  // warning may appear, so the empty CITY filter must stay silent.
  expect(printed.map((spy) => spy.mock.calls.map(([text]) => text))).toEqual([
    ['POST /test/fails'],
    [expect.stringContaining('"NAMME"')],
  ])
  vi.restoreAllMocks()
})
