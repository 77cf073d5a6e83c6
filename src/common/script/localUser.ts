/*
 * Stores the users who have signed in on this phone, so that they can sign in offline later. There are two stores:
 *
 * 1. `recentSignIns` has a user immediately after the sign-in. The phone database may still be downloading then.
 * 2. The local table of users gets them later, from `copyRecentSignInsToTable`.
 *
 * A user can be in both stores. Then the recent sign-in is newer, and the table only adds what this sign-in lacks.
 * `user_id` identifies the user in both. Several other fields are similar:
 *
 * |         | `more`: from the sign-in | `more`: from the hazard side | `row`: the first value that exists           |
 * | ------- | ------------------------ | ---------------------------- | -------------------------------------------- |
 * | id      | `user_id`                | `userId`                     | `userID`: `userId`, `user_id`                |
 * | account | `account`                |                              | `useraccount`: `account`, `typed`            |
 * | name    | `user_name`              | `RealName`                   | `username`: `RealName`, `user_name`, `typed` |
 */
import { withTimeout } from '@/core/withTimeout'
import { database } from '@/platform/db'
import type { UserInfo } from '@/common/types'
import type { Row, Statement } from '@/platform/types'
import { insertStatement } from './db/db'
import { tableDefinitions } from './db/tableDefinitions'
import { HAZARD_USER_FIELDS, recentSignIns, pickUserFields, type RecentSignIn } from './recentSignIns'
import { passwordMatches } from './passwordHash'
import { parseRecord } from './request'
import { util } from './util'

/** How long an offline sign-in waits for the local table of users before it searches the recent sign-ins. */
const TABLE_TIMEOUT_MS = 3000

const { name, DTO } = tableDefinitions.user
const CREATE_TABLE: Statement = {
  sql: `create table if not exists ${name} (${Object.keys(DTO).map((column) => `${column} varchar(255)`)})`,
}

interface UserRow {
  userID: string
  useraccount: string
  /** Hash of the password. '': the password was changed, and the user has to sign in online first. */
  userpwd: string
  username: string
}
interface StoredUser {
  row: UserRow
  /**
   * Fields for which the table has no column. `names`: every account name and phone number that the user has signed in
   * with.
   */
  more: Row & { names?: string[] }
}
const isUser = ({ more }: StoredUser, user_id: unknown): boolean =>
  !!user_id && String(more.user_id) === String(user_id)

/** Users in the local table. `undefined`: the table can't be read. */
async function usersInTable(): Promise<StoredUser[] | undefined> {
  const found = await database.batch([
    CREATE_TABLE,
    {
      sql: `select u.*, e.json as more from ${name} u left join local_extra e on e.tbl = ? and e.guid = u.userID
        order by u.rowid desc`,
      values: [name],
    },
  ])
  return found.ok
    ? found.rows.map(({ more, ...row }) => ({ row: row as UserRow, more: parseRecord(more) ?? {} }))
    : undefined
}

/** `inTable`: what the table already has for this user. Its names and hazard fields are kept. */
function toStoredUser({ user, userpwd, typed }: RecentSignIn, inTable: StoredUser[] = []): StoredUser {
  const names = new Set([typed, ...inTable.flatMap(({ row, more }) => [row.useraccount, ...(more.names ?? [])])])
  const more = {
    ...pickUserFields(inTable[0]?.more ?? {}, HAZARD_USER_FIELDS),
    ...user,
    names: [...names],
  } as StoredUser['more']
  const { userId = more.user_id, account = typed, RealName, user_name } = more
  return { row: { userID: userId, useraccount: account, userpwd, username: RealName || user_name || typed }, more }
}

/** Users in both stores, the recent ones first. `undefined`: the table can't be read, and no sign-in is recent. */
async function allUsers(): Promise<StoredUser[] | undefined> {
  const [recent, inTable] = await Promise.all([recentSignIns.all(), usersInTable()])
  if (!inTable) return recent.length ? recent.map((signIn) => toStoredUser(signIn)) : undefined
  const rowsOf = ({ user }: RecentSignIn) => inTable.filter((storedUser) => isUser(storedUser, user.user_id))
  const isRecent = (storedUser: StoredUser) => recent.some(({ user }) => isUser(storedUser, user.user_id))
  return [
    ...recent.map((signIn) => toStoredUser(signIn, rowsOf(signIn))),
    ...inTable.filter((storedUser) => !isRecent(storedUser)),
  ]
}

/**
 * Returns the hazard fields that the phone has stored for a user. A new sign-in uses them if the hazard side is down.
 */
export async function readStoredHazardFields(user_id: unknown): Promise<Row> {
  const found = (await allUsers())?.find((storedUser) => isUser(storedUser, user_id))
  return pickUserFields(found?.more ?? {}, HAZARD_USER_FIELDS)
}

/**
 * Whether this phone has a password hash of this user, so that they can sign in offline. If `user_id` is missing, any
 * user counts. `undefined`: the table can't be read.
 */
export async function hasStoredPassword(user_id?: unknown): Promise<boolean | undefined> {
  return (await allUsers())?.some((storedUser) => !!storedUser.row.userpwd && (!user_id || isUser(storedUser, user_id)))
}

/**
 * Replaces the password hash of an account whose password was changed. Without a `newHash`, only deletes it, so that
 * the app asks the user for the new password. The rest stays: the lists of pending uploads show the name of this user.
 */
export async function replacePassword(account: string, newHash = ''): Promise<void> {
  const updating = database.run({
    sql: `update ${name} set userpwd = ?2 where useraccount = ?1 or userID in
      (select guid from local_extra where tbl = '${name}' and json_extract(json, '$.account') = ?1)`,
    values: [account, newHash],
  })
  for (const { user, typed } of await recentSignIns.all())
    if (user.account === account) await recentSignIns.save(user, newHash, typed)
  await updating
}

/**
 * Copies recent sign-ins into the local table. A sign-in is deleted from `recentSignIns` only when it has the fields
 * from the hazard side, because these may arrive later.
 */
export async function copyRecentSignInsToTable(): Promise<void> {
  for (const signIn of await recentSignIns.all()) {
    const inTable = (await usersInTable())?.filter((storedUser) => isUser(storedUser, signIn.user.user_id))
    if (!inTable) return
    const { row, more } = toStoredUser(signIn, inTable)
    const oldIds = [...inTable.map((user) => user.row.userID), row.userID]
    const ran = await database.batch([
      ...oldIds.flatMap((userID) => [
        { sql: `delete from ${name} where userID = ?`, values: [userID] },
        { sql: 'delete from local_extra where tbl = ? and guid = ?', values: [name, userID] },
      ]),
      insertStatement(name, { ...row, createdate: util.getDateStr() }),
      insertStatement('local_extra', { tbl: name, guid: row.userID, json: more }),
    ])
    if (ran.ok && signIn.user.userId) await recentSignIns.remove(signIn)
  }
}

/** Returns the fields that the session needs. If both parts of the stored user have a field, the row has priority. */
function toUserInfo({ row, more }: StoredUser): UserInfo {
  // Earlier versions of the app stored the phone number as `useraccount`.
  const account = more.account || row.useraccount
  const user_name = more.user_name || row.username
  const user: UserInfo = { ...more, ...row, account, userName: account, user_name, RealName: row.username }
  delete user.names
  delete user.userpwd
  return user
}
async function findMatch(users: StoredUser[], typedName: string, password: string): Promise<UserInfo | undefined> {
  for (const storedUser of users) {
    const { row, more } = storedUser
    const names = [row.useraccount, more.account, more.phone, ...(more.names ?? [])]
    if (names.includes(typedName) && (await passwordMatches(password, row.userpwd))) return toUserInfo(storedUser)
  }
  return undefined
}

/** Finds the user with this account name or phone number and this password, with the fields that the session needs. */
export async function findLocalUser(typedName: string, password: string): Promise<UserInfo | undefined> {
  const all = allUsers()
  const found = await withTimeout(TABLE_TIMEOUT_MS, all)
  if (found) return findMatch(found, typedName, password)
  // Search the recent sign-ins first: the phone database may still be downloading, so the table can't be read yet.
  const recent = (await recentSignIns.all()).map((signIn) => toStoredUser(signIn))
  return (await findMatch(recent, typedName, password)) ?? findMatch((await all) ?? [], typedName, password)
}
