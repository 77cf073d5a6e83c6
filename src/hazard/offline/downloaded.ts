/*
 * Which local rows came from the server and were not touched since. Their status columns do not tell: a downloaded row
 * looks like one that was added here.
 */
import { nameOf } from '@/common/script/db/db'
import { tableDefinitions } from '@/common/script/db/tableDefinitions'
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import type { UploadTable } from './uploadTable'

const { name: LISTED, DTO } = tableDefinitions.tbl_hazardbasicinfo_history
/** What an approval says of a listed point is no change of its person's. */
const own = `of ${Object.keys(DTO).filter((column) => column !== 'AUDITSTATUS')}`

/** Any change of a row is noted by the database itself, whoever makes it. */
export const watchChanges = (table: string): Statement[] => [
  {
    sql: `create table if not exists local_downloads (tbl text, guid text, changed integer, primary key (tbl, guid))`,
  },
  {
    sql: `create trigger if not exists ${nameOf(table)}_changed after update ${table === LISTED ? own : ''} on ${table} begin
      update local_downloads set changed = 1 where tbl = '${table}' and guid = old.GUID; end`,
  },
]

/** The last statement of a download: what it wrote itself is no change. */
export const markDownloaded = (table: string, guid: string): Statement => ({
  sql: 'insert or replace into local_downloads values (?, ?, 0)',
  values: [table, guid],
})

/** For a condition on a table named `t`. */
export const isUntouched = (table: string): string =>
  `exists (select 1 from local_downloads d where d.tbl = '${nameOf(table)}' and d.guid = t.GUID and d.changed = 0)`

/** Changes of this phone that the server has not got. */
export async function hasNews(table: string, { GUID, ISUPLOAD }: Row): Promise<boolean> {
  if (String(ISUPLOAD) === '2') return false
  const sql = `select 1 from ${nameOf(table)} t where t.GUID = ? and ${isUntouched(table)}`
  const found = await database.run({ sql, values: [GUID] })
  return !found.ok || !found.rows.length
}

export type Place = Pick<UploadTable, 'table' | 'listed' | 'of'>
/** The state of a row, also in the listed one that tells of it. '2': in step with the server; '3': changed since. */
export const markRow = ({ table, listed, of }: Place, row: Row, state: '2' | '3'): Statement[] => [
  { sql: `update ${table} set ISUPLOAD = ? where GUID = ?`, values: [state, row.GUID] },
  ...(listed && row[of]
    ? [{ sql: `update ${listed.table} set ISUPLOAD = ? where ${listed.by} = ?`, values: [state, row[of]] }]
    : []),
]
