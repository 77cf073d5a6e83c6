import { expect, test, vi } from 'vitest'

vi.mock('@/platform/db', async () => ({
  database: await (await import('@/platform/db.memory')).memoryDatabase(),
}))
vi.mock('./request', () => ({ parseResult: (text?: string) => text && JSON.parse(text) }))
const { database } = await import('@/platform/db')
const { findLocalUser, knownOf, passwordHash, passwordMatches, setLocalUser } = await import('./localUser')

test('a password matches its own hash only, and two hashes of it differ', async () => {
  const kept = await passwordHash('demo@2024', 1000)
  expect(await passwordMatches('demo@2024', kept)).toBe(true)
  expect(await passwordMatches('demo@2025', kept)).toBe(false)
  expect(await passwordHash('demo@2024', 1000)).not.toBe(kept)
  for (const broken of ['', null, 'demo@2024', 'null']) expect(await passwordMatches('demo@2024', broken)).toBe(false)
})

// Many hashes, each made slow on purpose.
test(
  'a person is found by every name, once, and keeps what the hazard side said before it was down',
  { timeout: 60_000 },
  async () => {
    await database.run({ sql: 'create table local_extra (tbl text, guid text, json text, primary key (tbl, guid))' })
    const reply = { user_id: '7', account: 'diaocha', user_name: '陈志强', role_name: 'field' }
    const hazard = { userId: '9', RealName: '陈志强', xzqhcode: '510181', phone: '13900000001', token: 't' }
    await setLocalUser({ ...reply, ...hazard }, 'old', '13900000002')
    await setLocalUser({ user_id: '8', account: 'other', userId: '8' }, 'new', 'other')
    expect(await knownOf('7')).toEqual({ userId: '9', RealName: '陈志强', xzqhcode: '510181', phone: '13900000001' })
    expect(await knownOf(undefined)).toEqual({})

    await setLocalUser({ ...reply, ...(await knownOf('7')) }, 'new', 'diaocha')
    for (const name of ['diaocha', '13900000001', '13900000002']) {
      expect(await findLocalUser(name, 'new')).toMatchObject({ userID: '9', account: 'diaocha', xzqhcode: '510181' })
      expect(await findLocalUser(name, 'old')).toBeUndefined()
    }
    expect(await findLocalUser('other', 'new')).toMatchObject({ userID: '8', account: 'other' })
    expect(await findLocalUser('', 'new')).toBeUndefined()
  },
)
