/* Lists of what lies on the phone. */
import { textOf } from '@/common/script/db/db'
import { database } from '@/platform/db'
import type { Row } from '@/platform/types'

/** A condition with its value; an empty value sets none. */
export type Condition = [sql: string, value: unknown]

export const contains = (column: string, text: unknown): Condition => [`instr(${column}, ?)`, text]
export const equals = (column: string, value: unknown): Condition => [`${column} = ?`, value]

/** The lowest area that was chosen, by the columns that hold the areas of a row. */
export function inArea({ PROVINC, CITY, COUNTY }: Row): Condition {
  if (COUNTY) return equals('COUNTY', COUNTY)
  return CITY ? equals('CITY', CITY) : equals('PROVINCE', PROVINC)
}

/** One page of a table, the newest by the order column first. */
export async function localPage(
  table: string,
  conditions: Condition[],
  order: string,
  { page, size }: { page: number; size: number },
): Promise<{ rows: Row[]; total: number } | undefined> {
  const set = conditions.filter(([, value]) => textOf(value))
  const where = set.length ? `where ${set.map(([sql]) => sql).join(' and ')}` : ''
  const values = set.map(([, value]) => textOf(value))
  const found = await database.run({
    // Sorted by the key alone: the rows are wide.
    sql: `select * from ${table} where id in
      (select id from ${table} ${where} order by ${order} desc, id desc limit ? offset ?)
      order by ${order} desc, id desc`,
    values: [...values, size, (page - 1) * size],
  })
  const counted = await database.run({ sql: `select count(*) as count from ${table} ${where}`, values })
  return found.ok && counted.ok ? { rows: found.rows, total: Number(counted.rows[0].count) } : undefined
}
