import { database } from '@/platform/db'
import type { UserInfo } from '@/common/types'
import type { Row, Statement } from '@/platform/types'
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
const TABLE: Statement = {
  sql: `create table if not exists ${name} (${Object.keys(DTO).map((column) => `${column} varchar(255)`)})`,
}
/** What the hazard side knows of a person. It may be down at a later sign-in. */
const HAZARD = ['userId', 'RealName', 'role', 'xzqhcode', 'xzqhname', 'phone', 'OrganizeId', 'wkt', 'areaExtend']
/** What offline work needs beside it. No token: it would be stale by then. */
const KEPT = [...HAZARD, 'user_id', 'account', 'user_name', 'role_name', 'tenant_id']

const picked = (from: Row, keys: string[]): Row =>
  Object.fromEntries(keys.flatMap((key) => (from[key] ? [[key, from[key]]] : [])))

interface Known {
  row: Row
  /** Beside the row, since the table's columns are given. `names`: all that the person has signed in with. */
  more: Row & { names?: string[] }
}
async function everybody(): Promise<Known[]> {
  const found = await database.batch([
    TABLE,
    {
      sql: `select u.*, e.json as more from ${name} u left join local_extra e on e.tbl = ? and e.guid = u.userID
        order by u.rowid desc`,
      values: [name],
    },
  ])
  return (found.ok ? found.rows : []).map(({ more, ...row }) => ({ row, more: parseResult(more) ?? {} }))
}
const isPerson = (user_id: unknown) => (known: Known) => !!user_id && String(known.more.user_id) === String(user_id)

/** What the phone knows from the hazard side of somebody who signs in while that is down. */
export async function knownOf(user_id: unknown): Promise<Row> {
  return picked((await everybody()).find(isPerson(user_id))?.more ?? {}, HAZARD)
}

/** Writes the row that the offline sign-in reads, with the hash of the password just used. `typed`: as whom. */
export async function setLocalUser(user: UserInfo, password: string, typed: string): Promise<boolean> {
  const userpwd = await passwordHash(password)
  const before = (await everybody()).filter(isPerson(user.user_id))
  const names = new Set([typed, ...before.flatMap(({ row, more }) => [row.useraccount, ...(more.names ?? [])])])
  const extra = { ...picked(user, KEPT), names: [...names] }
  const { userId, RealName, user_name } = user
  const row = { userID: userId, useraccount: typed, userpwd, username: RealName || user_name || typed }
  const old = [...before.map((known) => known.row.userID), userId]
  const ran = await database.batch([
    ...old.flatMap((key) => [
      { sql: `delete from ${name} where userID = ?`, values: [key] },
      { sql: 'delete from local_extra where tbl = ? and guid = ?', values: [name, key] },
    ]),
    insertion(name, { ...row, createdate: util.getDateStr() }),
    insertion('local_extra', { tbl: name, guid: userId, json: extra }),
  ])
  return ran.ok
}

/** The person whose account or phone number and password these are, as the session keeps them. */
export async function findLocalUser(typed: string, password: string): Promise<UserInfo | undefined> {
  for (const { row, more } of await everybody()) {
    const { names = [], ...kept } = more
    if (![row.useraccount, kept.account, kept.phone, ...names].includes(typed)) continue
    const { userpwd, ...own } = row
    if (!(await passwordMatches(password, userpwd))) continue
    const { useraccount, username } = own
    const shown = { account: kept.account || useraccount, user_name: kept.user_name || username }
    return { ...kept, ...own, ...shown, RealName: username, userName: useraccount }
  }
  return undefined
}
