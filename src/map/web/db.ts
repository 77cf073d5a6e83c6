/* Reads and writes records of the phone database. Values are always bound as parameters; names of tables and columns
   come from the calling code. */
import type { Database, SqlResult, Row } from '@/platform/types'

export interface PageOptions {
  pageIndex?: number
  pageSize?: number
}
export interface PageOfRows {
  data: Row[]
  count: number
}

/** Converts a value to text, because all columns are text columns. */
const asText = (value: unknown) => (value === undefined || value === null ? null : String(value))

/** Returns the functions that read and write the local tables. */
export function $db(database: Database) {
  const run = (sql: string, values: unknown[] = []): Promise<SqlResult> =>
    database.run({ sql, values: values.map(asText) })

  return {
    queryAll: run,

    /**
     * Returns one page of records, in descending order of `sort`; false if the query failed. `where` must begin with
     * "AND".
     */
    async queryPaging(
      table: string,
      where = '',
      values: unknown[] = [],
      page: PageOptions = {},
      sort = '',
    ): Promise<PageOfRows | false> {
      const from = `FROM ${table} WHERE 1=1 ${where}`
      const counted = await run(`SELECT count(*) AS count ${from}`, values)
      if (!counted.ok) return false
      const size = page.pageSize || 10
      const rows = await run(
        `SELECT * ${from} ${sort && `ORDER BY ${sort} DESC`} LIMIT ${size} OFFSET ${((page.pageIndex || 1) - 1) * size}`,
        values,
      )
      return rows.ok && { data: rows.rows, count: Number(counted.rows[0]?.count) }
    },

    add(table: string, record: Row): Promise<SqlResult> {
      const columns = Object.keys(record)
      return run(
        `INSERT INTO ${table} (${columns.join(',')}) VALUES (${columns.map(() => '?').join(',')})`,
        Object.values(record),
      )
    },

    /**
     * Updates the row that has the same value as `record` in the column `key`. Columns that `record` lacks stay
     * unchanged; a field that is `undefined` becomes NULL.
     */
    update(table: string, record: Row, key: string): Promise<SqlResult> {
      const columns = Object.keys(record).filter((column) => column !== key)
      return run(`UPDATE ${table} SET ${columns.map((column) => `${column}=?`).join(',')} WHERE ${key}=?`, [
        ...columns.map((column) => record[column]),
        record[key],
      ])
    },

    del: (table: string, key: string, value: unknown): Promise<SqlResult> =>
      run(`DELETE FROM ${table} WHERE ${key}=?`, [value]),
  }
}
export type LocalDb = ReturnType<typeof $db>
