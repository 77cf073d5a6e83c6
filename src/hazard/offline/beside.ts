/* What the upload reads and notes in the phone's tables; what goes wrong there ends the run. */
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import { Trouble } from './uploadTable'

export async function ask(sql: string, values: unknown[] = []): Promise<Row[]> {
  const found = await database.run({ sql, values })
  if (!found.ok) throw new Trouble('本地数据读取失败')
  return found.rows
}
export async function note(...statements: Statement[]): Promise<void> {
  if (!(await database.batch(statements)).ok) throw new Trouble('本地数据写入失败')
}

/** For a condition on a table named `t`. */
export const notInStep = "coalesce(t.ISUPLOAD, '') <> '2'"

/** Something about a row, as JSON beside it. */
export const keepBeside = (what: string, guid: string, about: unknown): Statement => ({
  sql: 'insert or replace into local_extra (tbl, guid, json) values (?, ?, ?)',
  values: [what, guid, JSON.stringify(about)],
})
/** The record as the server has it. */
export const CAME = 'came'
/** What was changed with each save that got no answer. */
export const TRIED = 'tried'

export async function readBeside<T>(what: string, guid: string): Promise<T | undefined> {
  const [kept] = await ask('select json from local_extra where tbl = ? and guid = ?', [what, guid])
  return kept && JSON.parse(kept.json)
}
/** Without a name: everything. */
export const dropBeside = (guid: string, ...what: string[]): Statement => ({
  sql: `delete from local_extra where guid = ? ${what.length ? `and tbl in (${what.map(() => '?').join()})` : ''}`,
  values: [guid, ...what],
})

/** What a form had sent in vain before it went on on the phone: the upload tells it from a colleague's words. */
export async function keepTried(guid: string, tried: Row[]): Promise<void> {
  if (!tried.length) return
  const before = await readBeside<Row[]>(TRIED, guid).catch(() => undefined)
  await database.batch([keepBeside(TRIED, guid, [...(before ?? []), ...tried])])
}
