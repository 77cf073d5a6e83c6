/* Hazard points that lie on the phone, with all that belongs to them. */
import { textOf } from '@/common/script/db/db'
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import { kindOf } from './kinds'

/** The point, its survey record and its ranges, or nothing of it. */
export async function deletePoint({ UNIFIEDCODE, DISASTERTYPE }: Row): Promise<boolean> {
  const code = textOf(UNIFIEDCODE)
  const table = kindOf(DISASTERTYPE)?.localTable
  const drop = (from: string, column: string): Statement => ({
    sql: `delete from ${from} where ${column} = ?`,
    values: [code],
  })
  const done = await database.batch([
    drop('tbl_hazardbasicinfo_history', 'UNIFIEDCODE'),
    drop('tbl_spatialinfo_history', 'SUBCODE'),
    ...(table ? [drop(table, 'UNIFIEDCODE')] : []),
  ])
  return done.ok
}
