import { within } from '@/core/within'
import { database } from '@/platform/db'
import type { UserInfo } from '@/common/types'
import type { Row, Statement } from '@/platform/types'
import { insertion } from './db/db'
import { tableDefinitions } from './db/tableDefinitions'
import { HAZARD, newcomers, picked, type Newcomer } from './newcomers'
import { passwordMatches } from './passwordHash'
import { parseResult } from './request'
import { util } from './util'

/* People who have signed in on this phone, so that they can again without a network. */

/** For the table, when the person may be known without it. */
const PATIENCE = 3000

const { name, DTO } = tableDefinitions.user
const TABLE: Statement = {
  sql: `create table if not exists ${name} (${Object.keys(DTO).map((column) => `${column} varchar(255)`)})`,
}

interface Known {
  row: Row
  /** Beside the row, since the table's columns are given. `names`: all that the person has signed in with. */
  more: Row & { names?: string[] }
}
const isPerson =
  ({ user_id }: Row) =>
  ({ more }: Known) =>
    !!user_id && String(more.user_id) === String(user_id)

/** Nothing: the table cannot be read. */
async function stored(): Promise<Known[] | undefined> {
  const found = await database.batch([
    TABLE,
    {
      sql: `select u.*, e.json as more from ${name} u left join local_extra e on e.tbl = ? and e.guid = u.userID
        order by u.rowid desc`,
      values: [name],
    },
  ])
  return found.ok ? found.rows.map(({ more, ...row }) => ({ row, more: parseResult(more) ?? {} })) : undefined
}

/** As the table has him, with what it had of him before. */
function known({ user, userpwd, typed }: Newcomer, before: Known[] = []): Known {
  const names = new Set([typed, ...before.flatMap(({ row, more }) => [row.useraccount, ...(more.names ?? [])])])
  const more = { ...picked(before[0]?.more ?? {}, HAZARD), ...user, names: [...names] } as Known['more']
  const { userId = more.user_id, account = typed, RealName, user_name } = more
  return { row: { userID: userId, useraccount: account, userpwd, username: RealName || user_name || typed }, more }
}

async function everybody(): Promise<Known[] | undefined> {
  const [fresh, before] = await Promise.all([newcomers.all(), stored()])
  if (!before) return fresh.length ? fresh.map((one) => known(one)) : undefined
  const isFresh = (one: Known) => fresh.some(({ user }) => isPerson(user)(one))
  return [
    ...fresh.map((one) => known(one, before.filter(isPerson(one.user)))),
    ...before.filter((one) => !isFresh(one)),
  ]
}

/** What the phone knows from the hazard side of somebody who signs in while that is down. */
export async function knownOf(user_id: unknown): Promise<Row> {
  return picked((await everybody())?.find(isPerson({ user_id }))?.more ?? {}, HAZARD)
}

/** Whether this phone knows the password of this person, or of anybody. Nothing: it cannot tell. */
export async function knowsPassword(user_id?: unknown): Promise<boolean | undefined> {
  return (await everybody())?.some((one) => !user_id || isPerson({ user_id })(one))
}

/** The table takes over who has signed in. Until the hazard side has told who he is, there is more to come. */
export async function settleNewcomers(): Promise<void> {
  for (const one of await newcomers.all()) {
    const before = (await stored())?.filter(isPerson(one.user))
    if (!before) return
    const { row, more } = known(one, before)
    const old = [...before.map((known) => known.row.userID), row.userID]
    const ran = await database.batch([
      ...old.flatMap((key) => [
        { sql: `delete from ${name} where userID = ?`, values: [key] },
        { sql: 'delete from local_extra where tbl = ? and guid = ?', values: [name, key] },
      ]),
      insertion(name, { ...row, createdate: util.getDateStr() }),
      insertion('local_extra', { tbl: name, guid: row.userID, json: more }),
    ])
    if (ran.ok && one.user.userId) await newcomers.drop(one)
  }
}

async function match(people: Known[], typed: string, password: string): Promise<UserInfo | undefined> {
  for (const { row, more } of people) {
    const { names = [], ...kept } = more
    if (![row.useraccount, kept.account, kept.phone, ...names].includes(typed)) continue
    const { userpwd, ...own } = row
    if (!(await passwordMatches(password, userpwd))) continue
    const { useraccount, username } = own
    const shown = { account: kept.account || useraccount, user_name: kept.user_name || username }
    return { ...kept, ...own, ...shown, RealName: username, userName: shown.account }
  }
  return undefined
}

/** The person whose account or phone number and password these are, as the session keeps them. */
export async function findLocalUser(typed: string, password: string): Promise<UserInfo | undefined> {
  const all = everybody()
  const found = await within(PATIENCE, all)
  if (found) return match(found, typed, password)
  // The table may still be on its way to this phone.
  const fresh = (await newcomers.all()).map((one) => known(one))
  return (await match(fresh, typed, password)) ?? match((await all) ?? [], typed, password)
}
