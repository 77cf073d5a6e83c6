/* Queries for lists of records in the phone database. */
import { toColumnText } from '@/common/script/db/db'
import { database } from '@/platform/db'
import type { Row } from '@/platform/types'

/** An SQL condition with its value. A condition with an empty value is ignored. */
export type Condition = [sql: string, value: unknown]

export const containsCondition = (column: string, text: unknown): Condition => [`instr(${column}, ?)`, text]
export const equalsCondition = (column: string, value: unknown): Condition => [`${column} = ?`, value]

/** Condition for the smallest area that the user chose. */
export function areaCondition({ PROVINC, CITY, COUNTY }: Row): Condition {
  if (COUNTY) return equalsCondition('COUNTY', COUNTY)
  return CITY ? equalsCondition('CITY', CITY) : equalsCondition('PROVINCE', PROVINC)
}

/**
 * Reads one page of a local table. The rows with the highest value in the column `order` come first. `undefined`: the
 * phone database can't be read.
 */
export async function readLocalPage(
  table: string,
  conditions: Condition[],
  order: string,
  { page, size }: { page: number; size: number },
): Promise<{ rows: Row[]; total: number } | undefined> {
  const active = conditions.filter(([, value]) => toColumnText(value))
  const where = active.length ? `where ${active.map(([sql]) => sql).join(' and ')}` : ''
  const values = active.map(([, value]) => toColumnText(value))
  const selected = await database.run({
    // The inner query sorts only the ids. To sort whole rows would be slow, because they have many columns.
    sql: `select * from ${table} where id in
      (select id from ${table} ${where} order by ${order} desc, id desc limit ? offset ?)
      order by ${order} desc, id desc`,
    values: [...values, size, (page - 1) * size],
  })
  const counted = await database.run({ sql: `select count(*) as count from ${table} ${where}`, values })
  return selected.ok && counted.ok ? { rows: selected.rows, total: Number(counted.rows[0].count) } : undefined
}
