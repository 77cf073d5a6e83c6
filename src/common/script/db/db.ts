/* Functions with which pages use the local tables. They pass their results to a callback. Forms save their records
   with localRecords.ts instead. */
import { util } from '@/common/script/util'
import { connection, database } from '@/platform/db'
import type { Database, Row, SqlResult, Statement } from '@/platform/types'
import { createTableStatement } from './tableDefinitions'

/** `result`: the rows, the number of changed rows, or the reason of a failure. */
type Done<T = unknown> = (ok: boolean, result: T) => void
export interface PagedRows {
  /** The requested rows, or the reason of a failure. */
  data: Row[] | string
  /** Number of all rows that match the query, on all pages. */
  count: number
}
interface Paging {
  pageIndex?: number
  pageSize?: number
}

export const LOCAL_READ_FAILED_MESSAGE = '本地数据读取失败'

/** Converts a value to text, because every column of the local tables holds text. */
export function toColumnText(value: unknown): string {
  if (value === undefined) return ''
  return typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value)
}

/**
 * Returns a table or column name, and throws if it contains anything but letters, digits and underscores. Names can't
 * be bound as parameters, so any other name could inject SQL.
 */
export function requireSafeSqlName(name: string): string {
  if (!/^\w+$/.test(name)) throw new Error(`No table or column name: ${name}`)
  return name
}

export const insertStatement = (table: string, record: Row, withId = false): Statement => {
  const keys = Object.keys(record).filter((key) => !withId || key !== 'id')
  const columns = [...(withId ? ['id'] : []), ...keys.map(requireSafeSqlName)]
  return {
    sql: `insert into ${requireSafeSqlName(table)} (${columns.join(',')}) values (${columns.map(() => '?').join(',')})`,
    values: [...(withId ? [null] : []), ...keys.map((key) => toColumnText(record[key]))],
  }
}

/**
 * Returns a statement that updates the row of a record. `oldKey`: the key that the row has now, if the update changes
 * the key.
 */
export const updateStatement = (table: string, record: Row, key: string, oldKey: unknown = record[key]): Statement => {
  const keys = Object.keys(record).filter((k) => k !== key || oldKey !== record[key])
  return {
    sql: `update ${requireSafeSqlName(table)} set ${keys.map((k) => `${requireSafeSqlName(k)} = ?`).join(',')} where ${requireSafeSqlName(key)} = ?`,
    values: [...keys.map((k) => toColumnText(record[k])), toColumnText(oldKey)],
  }
}

export function makeDb(base: Database) {
  /**
   * Runs the statement that `make` returns. An error that `make` throws, for example for a forbidden name, is returned
   * like the error of a failed statement.
   */
  async function run(make: () => Statement): Promise<SqlResult> {
    try {
      return await base.run(make())
    } catch (e) {
      return { ok: false, error: e instanceof Error ? e.message : String(e) }
    }
  }

  /** Reports one page of the rows that a query finds. `count` makes the query for the number of all rows. */
  async function page(
    count: () => Statement,
    query: () => Statement,
    { pageIndex, pageSize }: Paging = {},
    done?: Done<PagedRows>,
  ): Promise<void> {
    const size = Math.trunc(Number(pageSize)) || 10
    const offset = ((Math.trunc(Number(pageIndex)) || 1) - 1) * size
    const counted = await run(count)
    if (!counted.ok) return done?.(false, { data: String(counted.error), count: 0 })
    const total = Number(counted.rows[0]?.count ?? 0)
    const found = await run(() => {
      const { sql, values } = query()
      return { sql: `${sql} LIMIT ${size} OFFSET ${offset}`, values }
    })
    done?.(found.ok, { data: found.ok ? found.rows : String(found.error), count: total })
  }

  const select = (sql: string, values: unknown[] = [], done?: Done<Row[] | unknown>) =>
    void run(() => ({ sql, values })).then((ran) => done?.(ran.ok, ran.ok ? ran.rows : ran.error))

  const execute = (make: () => Statement, done?: Done) =>
    void run(make).then((ran) => done?.(ran.ok, ran.ok ? ran.changes : ran.error))

  return {
    dbname: 'uni_name',
    dbpath: '_doc/uni_name.db',

    open: (done?: (ok: boolean) => void) => void connection.open().then((ok) => done?.(ok)),
    isOpen: (done?: (ok: boolean) => void) => done?.(connection.isOpen()),
    close: (done?: (answer: { ok: boolean }) => void) => void connection.close().then(() => done?.({ ok: true })),
    /**
     * Always reports a failure: use `database.batch` instead. All pages share one connection, so a transaction of one
     * page would include the statements of other pages.
     */
    transaction: (
      operation: 'begin' | 'commit' | 'rollback',
      done?: (answer: { ok: boolean; error: string }) => void,
    ) => done?.({ ok: false, error: `${operation}: use database.batch` }),

    selectSql: select,
    queryAll: select,
    executeSql: (sql: string, values: unknown[] = [], done?: Done) => execute(() => ({ sql, values }), done),

    /** Creates the table if it is missing. An existing table stays as it is. */
    async initTable(table: string, template: Row, done?: Done, withId = false): Promise<void> {
      const existing = await run(() => ({ sql: `select 1 from ${requireSafeSqlName(table)} limit 1` }))
      if (existing.ok) return done?.(true, 0)
      execute(() => {
        Object.keys(template).forEach(requireSafeSqlName)
        return { sql: createTableStatement(requireSafeSqlName(table), template, withId) }
      }, done)
    },
    /**
     * Adds the two columns for the upload status, and calls `done` once for each column. If a column already exists,
     * `done` reports a failure.
     */
    statusTable(table: string, done?: Done): void {
      for (const column of ['ISUPLOAD', 'DATASTATUS'])
        execute(() => ({ sql: `ALTER TABLE ${requireSafeSqlName(table)} ADD ${column} varchar(255)` }), done)
    },

    /** `condition` begins with "AND". The rows are sorted by the column `order` in descending order. */
    queryPaging(
      table: string,
      condition: string,
      values: unknown[] = [],
      paging?: Paging,
      order?: string,
      done?: Done<PagedRows>,
    ): void {
      const selectFrom = (columns: string) =>
        `SELECT ${columns} FROM ${requireSafeSqlName(table)} WHERE 1=1 ${condition ?? ''}`
      void page(
        () => ({ sql: selectFrom('COUNT(*) as count'), values }),
        () => ({ sql: selectFrom('*') + (order ? ` ORDER BY ${requireSafeSqlName(order)} desc` : ''), values }),
        paging,
        done,
      )
    },
    /** Runs the caller's own query and reports one page of its rows. `count` is a query for the number of all rows. */
    queryPagingOwn(query: Statement, count: Statement, paging?: Paging, order?: string, done?: Done<PagedRows>): void {
      void page(
        () => count,
        () => ({ ...query, sql: query.sql + (order ? ` ORDER BY ${order}` : '') }),
        paging,
        (ok, found) => {
          util.log(found.count)
          done?.(ok, found)
        },
      )
    },

    add: (table: string, record: Row, done?: Done, withId = false) =>
      execute(() => insertStatement(table, record, withId), done),
    /** Reports `true` even if no row has this key. */
    update: (table: string, record: Row, key: string, done?: (ok: boolean) => void) =>
      execute(() => updateStatement(table, record, key), done && ((ok) => done(ok))),
    del: (table: string, column: string, value: unknown, done?: (ok: boolean) => void) =>
      execute(
        () => ({
          sql: `delete from ${requireSafeSqlName(table)} where ${requireSafeSqlName(column)} = ?`,
          values: [toColumnText(value)],
        }),
        done && ((ok) => done(ok)),
      ),
    delAll: (table: string, done?: Done) => execute(() => ({ sql: `delete from ${requireSafeSqlName(table)}` }), done),
  }
}

export const db = makeDb(database)
