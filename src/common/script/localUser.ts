import { database } from '@/platform/db'
import type { UserInfo } from '@/common/types'
import { insertion } from './db/db'
import { tableDefinitions } from './db/tableDefinitions'
import { parseResult } from './request'
import { util } from './util'

/* People who have signed in on this phone, so that they can again without a network. */

const ROUNDS = 600_000

const base64 = (bytes: Uint8Array) => btoa(String.fromCharCode(...bytes))
const fromBase64 = (text: string) => Uint8Array.from(atob(text), (c) => c.charCodeAt(0))

async function hash(password: string, salt: Uint8Array<ArrayBuffer>, rounds: number): Promise<string> {
  const key = await crypto.subtle.importKey('raw', new TextEncoder().encode(password), 'PBKDF2', false, ['deriveBits'])
  const bits = await crypto.subtle.deriveBits({ name: 'PBKDF2', hash: 'SHA-256', salt, iterations: rounds }, key, 256)
  return base64(new Uint8Array(bits))
}

/** One text with all that a later comparison needs: rounds$salt$hash. */
export async function passwordHash(password: string, rounds = ROUNDS): Promise<string> {
  const salt = crypto.getRandomValues(new Uint8Array(16))
  return [rounds, base64(salt), await hash(password, salt, rounds)].join('$')
}

export async function passwordMatches(password: string, kept: unknown): Promise<boolean> {
  const [rounds, salt, result] = String(kept ?? '').split('$')
  if (!result) return false
  return (await hash(password, fromBase64(salt), Number(rounds))) === result
}

const { name, DTO } = tableDefinitions.user
const TABLE = `create table if not exists ${name} (${Object.keys(DTO).map((column) => `${column} varchar(255)`)})`
/** What offline work needs of a person beside the table's columns. No token: it would be stale by then. */
const KEPT = ['xzqhcode', 'xzqhname', 'phone', 'OrganizeId', 'role', 'wkt', 'areaExtend', 'user_id', 'role_name']

/** Writes the row that the offline sign-in reads, with the hash of the password just used. */
export async function setLocalUser(user: UserInfo, password: string): Promise<boolean> {
  const userpwd = await passwordHash(password)
  const extra = Object.fromEntries(KEPT.flatMap((key) => (user[key] ? [[key, user[key]]] : [])))
  const { userId, userName, RealName, user_name } = user
  const row = { userID: userId, useraccount: userName, userpwd, username: RealName || user_name || userName }
  const ran = await database.batch([
    { sql: TABLE },
    { sql: `delete from ${name} where userID = ?`, values: [userId] },
    insertion(name, { ...row, createdate: util.getDateStr() }),
    { sql: 'delete from local_extra where tbl = ? and guid = ?', values: [name, userId] },
    insertion('local_extra', { tbl: name, guid: userId, json: extra }),
  ])
  return ran.ok
}

/** The person whose account and password these are, as the session keeps them. */
export async function findLocalUser(account: string, password: string): Promise<UserInfo | undefined> {
  await database.run({ sql: TABLE })
  const found = await database.run({ sql: `select * from ${name} where useraccount = ?`, values: [account] })
  for (const { userpwd, ...row } of found.ok ? found.rows : []) {
    if (!(await passwordMatches(password, userpwd))) continue
    const extra = await database.run({
      sql: 'select json from local_extra where tbl = ? and guid = ?',
      values: [name, row.userID],
    })
    const more = parseResult((extra.ok && extra.rows[0]?.json) || undefined)
    return { ...more, ...row, RealName: row.username, userName: row.useraccount }
  }
  return undefined
}
