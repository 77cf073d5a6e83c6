/*
 * Checks how sign-ins are stored on the phone and found again offline, with an in-memory map and
 * an in-memory database in place of the phone's storage. A typical test saves a recent sign-in,
 * copies it to the local table, and then looks the user up by name and password. The map, the
 * database and the `table.isThere` switch are shared, so `beforeEach` resets them before each
 * test.
 */
import { beforeEach, expect, test, vi } from 'vitest'

/**
 * Vitest moves `vi.mock` calls above the imports, so anything their factories use has to be
 * created with `vi.hoisted`.
 */
const keyValueStore = vi.hoisted(() => new Map<string, unknown>())
vi.mock('@/platform/kept', () => ({
  kept: {
    get: async (key: string) => keyValueStore.get(key),
    // The JSON round trip stores a separate copy, so later changes to the caller's object don't
    // reach the store. The comma expression then resolves to `true`.
    set: async (key: string, value: unknown) => (keyValueStore.set(key, JSON.parse(JSON.stringify(value))), true),
    remove: async (key: string) => keyValueStore.delete(key),
    // Ignores any prefix that is passed, and returns all keys in the map.
    keys: async () => [...keyValueStore.keys()],
  },
}))
const table = vi.hoisted(() => ({ isThere: true }))
vi.mock('@/platform/db', async () => {
  const real = await (await import('@/platform/db.memory')).openMemoryDatabase()
  // Only `batch` can fail, which is how `localUser.ts` reads the table and copies into it. `run`
  // still reaches the database while `isThere` is `false`.
  const batch: typeof real.batch = async (list) =>
    table.isThere ? real.batch(list) : { ok: false, error: 'on its way' }
  return { database: { ...real, batch } }
})
// A missing value passes through unparsed, so that `usersInTable` can replace it with `{}`. This
// happens for a user without a row in `local_extra`.
vi.mock('./request', () => ({ parseRecord: (text?: string) => text && JSON.parse(text) }))
const { database } = await import('@/platform/db')
const { findLocalUser, readStoredHazardFields, hasStoredPassword, replacePassword, copyRecentSignInsToTable } =
  await import('./localUser')
const { recentSignIns } = await import('./recentSignIns')
const { hashPassword, passwordMatches } = await import('./passwordHash')

/** Hashes a password with few rounds, because the real number of rounds is slow on purpose. */
const hashQuickly = (password: string) => hashPassword(password, 1000)
// `localUser.ts` creates the table `user` itself when it reads it, but it expects `local_extra` to
// exist.
await database.run({ sql: 'create table local_extra (tbl text, guid text, json text, primary key (tbl, guid))' })
beforeEach(async () => {
  keyValueStore.clear()
  table.isThere = true
  await database.run({ sql: 'drop table if exists user' })
  await database.run({ sql: 'delete from local_extra' })
})

/**
 * One person with two ids: `user_id` 7 from the sign-in and `userId` 9 from the hazard side. The
 * table row uses 9 once it is known, but lookups by user still go by 7.
 */
const reply = { user_id: '7', account: 'diaocha', user_name: '陈志强', role_name: 'field', access_token: 'secret' }
const hazard = { userId: '9', RealName: '陈志强', xzqhcode: '510181', phone: '13900000001', token: 'secret' }

test('a password matches only its own hash, and two hashes of one password differ', async () => {
  const storedHash = await hashQuickly('demo@2024')
  expect(await passwordMatches('demo@2024', storedHash)).toBe(true)
  expect(await passwordMatches('demo@2025', storedHash)).toBe(false)
  // Because the hashes differ, a password can't be checked by hashing it again and comparing the
  // text.
  expect(await hashQuickly('demo@2024')).not.toBe(storedHash)
  for (const broken of ['', null, 'demo@2024', 'null']) expect(await passwordMatches('demo@2024', broken)).toBe(false)
})

test('a user can sign in offline with their account name and with each of their phone numbers', async () => {
  // The typed number differs from both the account and `phone`, so this user has three names to
  // sign in with.
  await recentSignIns.save({ ...reply, ...hazard }, await hashQuickly('old'), '13900000002')
  await recentSignIns.save({ user_id: '8', account: 'other', userId: '8' }, await hashQuickly('new'), 'other')
  await copyRecentSignInsToTable()
  // Both sign-ins have a `userId`, so the copy removes them from the recent ones.
  expect(keyValueStore.size).toBe(0)
  expect(await readStoredHazardFields('7')).toEqual({
    userId: '9',
    RealName: '陈志强',
    xzqhcode: '510181',
    phone: '13900000001',
  })
  expect(await readStoredHazardFields(undefined)).toEqual({})
  const accounts = { sql: 'select useraccount from user order by userID' }
  expect(await database.run(accounts)).toMatchObject({ rows: [{ useraccount: 'other' }, { useraccount: 'diaocha' }] })
  // Earlier versions of the app stored the phone number as the account.
  await database.run({ sql: "update user set useraccount = '13900000002' where userID = '9'" })
  // The column now holds the phone number, but `more.account` still matches and has priority in
  // the result.
  expect(await findLocalUser('diaocha', 'old')).toMatchObject({ userName: 'diaocha' })

  // This sign-in has no hazard fields. `toStoredUser` takes them, and the earlier names, from the
  // table, so `userID` stays 9. Without a `userId` of its own, it also stays in `recentSignIns`
  // after the copy.
  await recentSignIns.save(reply, await hashQuickly('new'), 'diaocha')
  // In the first round the sign-in is only in `recentSignIns`, in the second round also in the local table `user`.
  for (let round = 0; round < 2; round++) {
    for (const name of ['diaocha', '13900000001', '13900000002']) {
      expect(await findLocalUser(name, 'new')).toMatchObject({ userID: '9', userName: 'diaocha', xzqhcode: '510181' })
      // The old hash must not work even while the table still has it: `allUsers` leaves out table
      // rows of a user with a recent sign-in.
      expect(await findLocalUser(name, 'old')).toBeUndefined()
    }
    expect(await findLocalUser('other', 'new')).toMatchObject({ userID: '8', account: 'other' })
    expect(await findLocalUser('', 'new')).toBeUndefined()
    await copyRecentSignInsToTable()
  }
})

test("a user who has just signed in can sign in offline even while the local table can't be read", async () => {
  table.isThere = false
  // `undefined` rather than `false`, because an unreadable table doesn't show that there is no
  // password.
  expect(await hasStoredPassword()).toBeUndefined()
  await recentSignIns.save(reply, await hashQuickly('new'), 'diaocha')
  // Returns without copying, and the sign-in stays among the recent ones.
  await copyRecentSignInsToTable()
  expect(await findLocalUser('diaocha', 'new')).toMatchObject({ account: 'diaocha', userID: '7' })
  expect(JSON.stringify([...keyValueStore.values()])).not.toContain('secret')

  table.isThere = true
  await copyRecentSignInsToTable()
  // Until now the table row had the id 7, from `user_id`. With the hazard fields, the same user
  // gets the id 9.
  await recentSignIns.addFields({ ...reply, ...hazard })
  expect(await findLocalUser('diaocha', 'new')).toMatchObject({ userID: '9', xzqhcode: '510181' })
  // The copy deletes the rows with the old id 7 and the new id 9 before it inserts the new one, so
  // one row is left.
  await copyRecentSignInsToTable()
  expect(keyValueStore.size).toBe(0)
  expect(await database.run({ sql: 'select userID from user' })).toMatchObject({ rows: [{ userID: '9' }] })
  expect([await hasStoredPassword('7'), await hasStoredPassword('8'), await hasStoredPassword()]).toEqual([
    true,
    false,
    true,
  ])
})

test('after a password change, the phone has forgotten only the password of this account', async () => {
  // The hashes are only in `recentSignIns` in the first round and have been copied to the table in
  // the second, so `replacePassword` has to reach both stores.
  for (const isInTable of [false, true]) {
    await recentSignIns.save({ ...reply, ...hazard }, await hashQuickly('old'), '13900000002')
    await recentSignIns.save({ user_id: '8', account: 'other', userId: '8' }, await hashQuickly('old'), 'other')
    if (isInTable) await copyRecentSignInsToTable()
    await replacePassword('diaocha')
    expect([await hasStoredPassword('7'), await hasStoredPassword('8')]).toEqual([false, true])
    expect(await findLocalUser('diaocha', 'old')).toBeUndefined()
    expect(await readStoredHazardFields('7')).toMatchObject({ userId: '9', RealName: '陈志强' })
    // The account is still found after its hash was deleted, so a new hash can be set without
    // another sign-in.
    await replacePassword('diaocha', await hashQuickly('changed'))
    expect(await findLocalUser('diaocha', 'changed')).toMatchObject({ account: 'diaocha' })
    await recentSignIns.save(reply, await hashQuickly('new'), 'diaocha')
    await copyRecentSignInsToTable()
    expect(await findLocalUser('diaocha', 'new')).toMatchObject({ account: 'diaocha' })
  }
})
