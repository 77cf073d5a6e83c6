import { afterEach, beforeEach, expect, test, vi } from 'vitest'

const seen = vi.hoisted(() => ({
  stored: {} as Record<string, unknown>,
  opened: [] as string[],
  wait: 0,
  calls: 0,
  asked: 0,
  signedOut: true,
  hazard: true,
  kept: new Map<string, unknown>(),
  /** Number of characters that the phone can store. */
  room: Infinity,
  /** Response of the hazard side to the request for dictionaries. */
  lists: undefined as unknown,
}))
const SERVER_DICTIONARIES = { data: { Success: true, Result: { SJLY: { '1': '速报' } } } }
const after = <T>(value: T) => new Promise<T>((done) => setTimeout(() => done(value), seen.wait))

vi.mock('@/platform/storage', () => ({
  storage: {
    get: (key: string) => seen.stored[key] ?? '',
    set(key: string, value: unknown) {
      const next = { ...seen.stored, [key]: value }
      if (JSON.stringify(next).length > seen.room) throw new DOMException('', 'QuotaExceededError')
      seen.stored = next
    },
    remove: (key: string) => delete seen.stored[key],
  },
}))
const marks = new Map<string, string>()
vi.stubGlobal('sessionStorage', {
  getItem: (key: string) => marks.get(key) ?? null,
  setItem: (key: string, value: string) => void marks.set(key, value),
  removeItem: (key: string) => void marks.delete(key),
})
const tokenUntil = (time: number) => `x.${btoa(JSON.stringify({ exp: Math.round(time / 1000) }))}.x`
vi.mock('@/platform/kept', () => ({
  kept: {
    get: async (key: string) => seen.kept.get(key),
    set: async (key: string, value: unknown) => seen.kept.set(key, value),
    clear: async (prefix: string) =>
      [...seen.kept.keys()].filter((key) => key.startsWith(prefix)).forEach((key) => seen.kept.delete(key)),
    remove: async () => undefined,
  },
}))
vi.mock('./temporaryFiles', () => ({ clearTemporaryFiles: async () => undefined }))
vi.mock('@/platform/pages', () => ({ pages: { stack: [{}], relaunch: (url: string) => seen.opened.push(url) } }))
vi.mock('@/platform/messages', () => ({ messages: { toast: () => undefined } }))
const shipped = [{ code: 'SJLY', value: '9', name: '演示' }]
vi.mock('@/platform/db', () => ({
  database: { run: async () => ({ ok: true, rows: shipped }), batch: async () => ({ ok: false }) },
}))
vi.mock('@/static/config/systemConfig', () => ({ settingsReady: () => after(true), systemConfig: {} }))
vi.mock('./localUser', () => ({
  // On a new phone the phone database is still downloading, so this promise never resolves.
  readStoredHazardFields: () =>
    seen.stored.account ? Promise.resolve({ xzqhcode: '510182' }) : new Promise(() => undefined),
  copyRecentSignInsToTable: async () => undefined,
  findLocalUser: async (account: string) => ({ user_id: '8', account }),
}))
vi.mock('./userLogin', async (real) => ({
  ...(await real<object>()),
  userLogin: {
    getTokenMD5: (_: unknown, token: string) => (
      seen.calls++,
      after(seen.hazard ? { data: `hazard of ${token}` } : undefined)
    ),
    loginout: async () => (seen.calls++, { success: seen.signedOut, message: '退出登录失败!' }),
    getinfo: async () => ({ data: { userId: '9', realName: '陈志强', F_XZQHCODE: '510181' } }),
    getXZQHName: async () => ({ data: [{ F_AreaName: '都江堰市' }] }),
    getDataItem: async () => (seen.asked++, seen.lists),
  },
}))
await import('./localUser')
const { bus } = await import('@/platform/bus')
const { session } = await import('./session')
const { dictionary } = await import('./dictionary')
const reply = {
  access_token: 'a',
  token_type: 'bearer',
  account: 'diaocha',
  user_id: '7',
  isOnline: 'no',
  userInfo: 'no',
}

beforeEach(() => {
  vi.useFakeTimers()
  Object.assign(seen, {
    stored: {},
    opened: [],
    wait: 0,
    calls: 0,
    asked: 0,
    hazard: true,
    room: Infinity,
    lists: SERVER_DICTIONARIES,
  })
  marks.clear()
  seen.kept.clear()
})
afterEach(() => vi.useRealTimers())

test("a sign-in stores the user's hazard record and the dictionaries", async () => {
  void session.signIn(reply)
  await vi.runAllTimersAsync()
  expect(session.mode).toBe('online')
  expect(session.user()).toMatchObject({ token: 'hazard of a', RealName: '陈志强', xzqhname: '都江堰市', user_id: '7' })
  expect([session.userId(), session.hazardCredentials().token, dictionary.name('SJLY', 1)]).toEqual([
    '9',
    'hazard of a',
    '速报',
  ])
  expect(await session.ensureHazardData()).toBe(true)
})

test('if the hazard side is slow, the sign-in does not wait for it, and the hazard record is added later', async () => {
  seen.stored.user_id = '7'
  seen.wait = 9000
  void session.signIn(reply)
  await vi.advanceTimersByTimeAsync(5100)
  expect(seen.opened).toEqual(['pages/index'])
  expect(session.user().token).toBeUndefined()
  expect(session.user().xzqhcode).toBe('510182')
  const ready = session.ensureHazardData()
  await vi.advanceTimersByTimeAsync(4000)
  expect(await ready).toBe(true)
  expect(session.user()).toMatchObject({ RealName: '陈志强', xzqhcode: '510181' })
  expect(seen.calls).toBe(1)
})

test('the first sign-in on a phone does not wait for the local table of users', async () => {
  seen.hazard = false
  void session.signIn(reply)
  await vi.advanceTimersByTimeAsync(10)
  expect(seen.opened).toEqual(['pages/index'])
})

test('a sign-in with a password stores the user and the hash of the password on the phone, but no token', async () => {
  seen.wait = 9000
  void session.signIn(reply, { passwordHash: Promise.resolve('hash of a password'), typedAccount: '13800000004' })
  await vi.advanceTimersByTimeAsync(5100)
  expect(seen.opened).toEqual(['pages/index'])
  const storedSignIn = () => seen.kept.get('person:7')
  expect(storedSignIn()).toMatchObject({ userpwd: 'hash of a password', typed: '13800000004' })
  await vi.runAllTimersAsync()
  expect(storedSignIn()).toMatchObject({ user: { account: 'diaocha', RealName: '陈志强', xzqhname: '都江堰市' } })
  expect(JSON.stringify(storedSignIn())).not.toContain('token')
})

test('if a user signs in offline before a slow online sign-in succeeds, the app stays offline', async () => {
  seen.wait = 4000
  const isLatestSignIn = session.createLatestSignInCheck()
  void session.signIn(reply)
  await vi.advanceTimersByTimeAsync(10)
  expect(isLatestSignIn()).toBe(false)
  void session.signInOffline('other', 'demo@2024')
  await vi.advanceTimersByTimeAsync(10)
  expect(seen.opened).toEqual(['pages/index'])
  await vi.runAllTimersAsync()
  expect([seen.opened, session.mode, session.user()]).toEqual([
    ['pages/index'],
    'offline',
    { user_id: '8', account: 'other' },
  ])
})

test('if another user has signed in before a hazard record arrives, the app ignores this record', async () => {
  seen.wait = 9000
  void session.signIn(reply)
  await vi.advanceTimersByTimeAsync(5100)
  Object.assign(seen.stored, { access_token: 'b', userInfo: { account: 'other' } })
  await vi.runAllTimersAsync()
  expect(session.user()).toEqual({ account: 'other' })
})

test('the app uses its shipped dictionaries until the server has sent its own dictionaries', async () => {
  vi.resetModules() // a phone without dictionaries
  const { session } = await import('./session')
  const { dictionary } = await import('./dictionary')
  const names = () => dictionary.options('SJLY').map(({ value }) => value)
  seen.lists = undefined
  void session.signIn({ ...reply, access_token: tokenUntil(Date.now() + 3_600_000) })
  await vi.runAllTimersAsync()
  await session.switchTo('offline')
  expect(names()).toEqual(['演示'])

  const refusal = { Success: false, Result: { type: 0, message: '没有权限', resultdata: null } }
  for (const data of [undefined, { Success: true, Result: {} }, { Success: true, Result: { SJLY: {} } }, refusal]) {
    let respond = (_: unknown) => {}
    seen.lists = new Promise((done) => (respond = done))
    await session.switchTo('online')
    expect(await session.ensureHazardData()).toBe(true)
    respond(data && { data })
    await vi.runAllTimersAsync()
    expect(names()).toEqual(['演示'])
    await session.switchTo('offline')
  }

  // The app requests the dictionaries again at each start and each return to the app, until it has received them.
  const starts = [session.signInWithToken, session.onAppRestored, session.signInWithToken]
  for (const [at, lists] of [undefined, SERVER_DICTIONARIES, SERVER_DICTIONARIES].entries()) {
    seen.lists = lists
    void starts[at]!()
    await vi.runAllTimersAsync()
  }
  expect(names()).toEqual(['速报'])
  expect(seen.asked).toBe(7)
})

test('a user stays signed in if the server refuses the sign-out', async () => {
  vi.stubGlobal('localStorage', { removeItem: () => undefined })
  Object.assign(seen.stored, { access_token: 'a', isOnline: 1, userInfo: { token: 't' } })
  seen.signedOut = false
  await session.signOut()
  expect([session.mode, seen.opened]).toEqual(['online', []])

  Object.assign(seen.stored, { isOnline: 2 })
  await session.signOut()
  expect([session.mode, session.user(), seen.stored.access_token]).toEqual(['out', {}, ''])
  expect([seen.opened, seen.calls]).toEqual([['pages/login/login'], 1])
})

test('a user can sign out even if the phone has no space left', async () => {
  void session.signIn(reply)
  await vi.runAllTimersAsync()
  seen.room = JSON.stringify(seen.stored).length
  await session.signOut(async () => true)
  expect([session.mode, seen.stored.access_token]).toEqual(['out', ''])
})

test('if a sign-out was interrupted, the next start of the app finishes it', async () => {
  vi.stubGlobal('localStorage', { removeItem: () => undefined })
  for (const id of ['7', '9', '8']) seen.kept.set(`typed:${id}:pages/score/score:{}`, {})
  const open = { access_token: 'a', isOnline: 1, user_id: '7', userInfo: { userId: '9' } }
  Object.assign(seen.stored, open)
  seen.signedOut = false
  await session.signOut(async () => false)
  session.finishSignOut()
  expect([session.mode, seen.kept.size]).toEqual(['online', 3])

  void session.signOut(() => new Promise(() => undefined))
  await vi.runAllTimersAsync()
  session.finishSignOut()
  expect([session.mode, seen.stored.access_token]).toEqual(['out', ''])
  // Only the unfinished input of this user is deleted.
  expect([...seen.kept.keys()]).toEqual(['typed:8:pages/score/score:{}'])

  Object.assign(seen.stored, open)
  session.finishSignOut()
  expect(session.mode).toBe('online')
})

test('if the settings load slowly, the app starts offline, and goes online when they are loaded', async () => {
  Object.assign(seen.stored, { access_token: tokenUntil(Date.now() + 3_600_000), userInfo: { account: 'diaocha' } })
  const modes: unknown[] = []
  const off = bus.on('sessionMode', (mode) => modes.push(mode))
  seen.wait = 4000
  void session.signInWithToken()
  await vi.advanceTimersByTimeAsync(2600)
  expect([session.mode, seen.opened]).toEqual(['offline', ['pages/index']])
  await vi.advanceTimersByTimeAsync(1500)
  expect([session.mode, modes]).toEqual(['online', ['online']])

  // If the user has chosen to work offline meanwhile, the app stays offline.
  void session.signInWithToken()
  await vi.advanceTimersByTimeAsync(2600)
  await session.switchTo('online')
  await session.switchTo('offline')
  await vi.advanceTimersByTimeAsync(1500)
  expect(session.mode).toBe('offline')
  off()
})

test.each([
  ['offline work', 2, '', false],
  ['an expired session', 1, tokenUntil(Date.now() - 1000), false],
  ['a valid session', 1, tokenUntil(Date.now() + 3_600_000), true],
])(
  'a fresh start after %s locks only this window, and only if the token is invalid',
  (_, isOnline, access_token, opens) => {
    Object.assign(seen.stored, { isOnline, access_token, userInfo: { account: 'diaocha' } })
    session.onFreshStart()
    expect(session.isOpen()).toBe(opens)
    marks.clear()
    expect(session.isOpen()).toBe(true)
  },
)
