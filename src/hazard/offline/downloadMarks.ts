/*
 * Marks local rows that were downloaded and have not been changed after the download. The status columns can't show
 * this: a downloaded row has the same status as a row that was added on the phone.
 */
import { requireSafeSqlName } from '@/common/script/db/db'
import { tableDefinitions } from '@/common/script/db/tableDefinitions'
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import type { UploadTable } from './uploadTable'

const { name: LISTED, DTO } = tableDefinitions.tbl_hazardbasicinfo_history
/**
 * Columns of the list of hazard points in which a change counts as a change by the user. The approval status is left
 * out: only the server changes it.
 */
const userColumns = `of ${Object.keys(DTO).filter((column) => column !== 'AUDITSTATUS')}`

/**
 * Returns statements that create a database trigger. The trigger notes every change of a downloaded row, so the code
 * that changes a row need not do so.
 */
export const changeTrackingStatements = (table: string): Statement[] => [
  {
    sql: `create table if not exists local_downloads (tbl text, guid text, changed integer, primary key (tbl, guid))`,
  },
  {
    sql: `create trigger if not exists ${requireSafeSqlName(table)}_changed after update ${table === LISTED ? userColumns : ''} on ${table} begin
      update local_downloads set changed = 1 where tbl = '${table}' and guid = old.GUID; end`,
  },
]

/**
 * Marks a row as downloaded and unchanged. Run this statement after all statements that write the record, because later
 * writes count as changes by the user. Only `uploadStatusStatements` follow it: with the status '3' they have to mark
 * the row as changed.
 */
export const markDownloadedStatement = (table: string, guid: string): Statement => ({
  sql: 'insert or replace into local_downloads values (?, ?, 0)',
  values: [table, guid],
})

/** SQL condition on a table named `t`: the row was downloaded or uploaded, and has not been changed since. */
export const unchangedCondition = (table: string): string =>
  `exists (select 1 from local_downloads d where d.tbl = '${requireSafeSqlName(table)}' and d.guid = t.GUID and d.changed = 0)`

/** Whether a row has changes that are not on the server. Also returns `true` if the phone database can't be read. */
export async function hasPendingChanges(table: string, { GUID, ISUPLOAD }: Row): Promise<boolean> {
  if (String(ISUPLOAD) === '2') return false
  const sql = `select 1 from ${requireSafeSqlName(table)} t where t.GUID = ? and ${unchangedCondition(table)}`
  const unchanged = await database.run({ sql, values: [GUID] })
  return !unchanged.ok || !unchanged.rows.length
}

export type TableLinks = Pick<UploadTable, 'table' | 'listTable' | 'groupColumn'>
/**
 * Returns statements that set the upload status of a row, and of the point or task that the row belongs to. '2': same
 * as on the server; '3': changed on the phone.
 */
export const uploadStatusStatements = (
  { table, listTable, groupColumn }: TableLinks,
  row: Row,
  state: '2' | '3',
): Statement[] => [
  { sql: `update ${table} set ISUPLOAD = ? where GUID = ?`, values: [state, row.GUID] },
  ...(listTable && row[groupColumn]
    ? [
        {
          sql: `update ${listTable.table} set ISUPLOAD = ? where ${listTable.by} = ?`,
          values: [state, row[groupColumn]],
        },
      ]
    : []),
]
