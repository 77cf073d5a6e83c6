/* What lies on the phone of hazard points, tasks and checks, and how it goes. */
import { textOf } from '@/common/script/db/db'
import { dropLocalMedia } from '@/components/m-video/localMedia'
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import { kindOf } from './kinds'

const drop = (from: string, column: string, value: unknown): Statement => ({
  sql: `delete from ${from} where ${column} = ?`,
  values: [textOf(value)],
})

/** The point with its survey record, its ranges and its files, or nothing of it. */
export async function deletePoint({ GUID, UNIFIEDCODE, DISASTERTYPE }: Row): Promise<boolean> {
  // A point without a code shares nothing but its key.
  const [column, value] = UNIFIEDCODE ? ['UNIFIEDCODE', UNIFIEDCODE] : ['GUID', GUID]
  const table = kindOf(DISASTERTYPE)?.localTable
  const found = table && (await database.run({ sql: `select GUID from ${table} where ${column} = ?`, values: [value] }))
  if (found && !found.ok) return false
  const records: string[] = found ? found.rows.map((row) => row.GUID) : []
  const done = await database.batch([
    drop('tbl_hazardbasicinfo_history', column, value),
    ...(UNIFIEDCODE ? [drop('tbl_spatialinfo_history', 'SUBCODE', UNIFIEDCODE)] : []),
    ...(table ? [drop(table, column, value)] : []),
    ...records.map((guid) => drop('local_extra', 'guid', guid)),
  ])
  if (done.ok) for (const guid of records) await dropLocalMedia(guid)
  return done.ok
}

/** One row of a list that has nothing but its row. */
export const deleteRow = async (table: string, GUID: string): Promise<boolean> =>
  (await database.batch([drop(table, 'GUID', GUID)])).ok
