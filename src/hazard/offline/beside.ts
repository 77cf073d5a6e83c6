/* What the upload reads and notes in the phone's tables; what goes wrong there ends the run. */
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import { Trouble } from './uploadTable'

export async function readRows(sql: string, values: unknown[] = []): Promise<Row[]> {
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

/** It has been on the server: it came from there, or went there. */
export const isKnown = async (table: string, guid: string): Promise<boolean> =>
  (await readRows('select 1 from local_downloads where tbl = ? and guid = ?', [table, guid])).length > 0

export async function readBeside<T>(what: string, guid: string): Promise<T | undefined> {
  const [kept] = await readRows('select json from local_extra where tbl = ? and guid = ?', [what, guid])
  return kept && JSON.parse(kept.json)
}
/** Without a name: everything. */
export const dropBeside = (guid: string, ...what: string[]): Statement => ({
  sql: `delete from local_extra where guid = ? ${what.length ? `and tbl in (${what.map(() => '?').join()})` : ''}`,
  values: [guid, ...what],
})
