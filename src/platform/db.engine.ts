/* Runs SQL in SQLite, and rescues the data of a broken file. The worker uses this code for the database file, and unit
   tests use it for a database in memory. */
import type {
  BindableValue,
  Database as Connection,
  PreparedStatement,
  Sqlite3Static,
  SqlValue,
  WasmPointer,
} from '@sqlite.org/sqlite-wasm'
import type { SqlResult, Row, Statement } from './types'

/**
 * A failure of the database file, not of a single statement: the phone is full, the file is broken, or the phone has
 * closed it. An iPhone can close the file while the app is in the background.
 */
export type FileFailure = 'full' | 'broken' | 'closed'
export type EngineResult = SqlResult & {
  failure?: FileFailure
  /** Set if the phone closed the file during a commit: the result if the file contains the changes nevertheless. */
  resultIfCommitted?: SqlResult
}

export const FAILURE_TEXTS: Record<FileFailure, string> = {
  full: '手机存储空间不足，数据没有保存。请清理空间后重试。',
  broken: '本地数据库文件已损坏，正在修复，请稍后重试。',
  closed: '本地数据库暂时无法打开，请稍后重试。',
}

export const CLOSED = { ok: false, error: FAILURE_TEXTS.closed, failure: 'closed' } as const

/** How many prepared statements are kept for reuse. */
const MAX_PREPARED = 60
const encoder = new TextEncoder()

export class SqliteEngine {
  /** The statement that was used last is at the end. */
  private preparedStatements = new Map<string, PreparedStatement>()
  /** The part of SQLite's memory to which `bind` copies texts, and its size in bytes. */
  private block?: WasmPointer
  private room = 0
  private bindText: (statement: WasmPointer, index: number, text: number, bytes: number, keep: number) => number
  private sqlite3: Sqlite3Static
  private db: Connection
  /** Returns the real reason when SQLite only reports "disk I/O error". */
  private cause: () => unknown
  private isFileClosed: () => boolean
  /** Whether the phone has closed the file. The worker then needs a new engine: this one only returns `CLOSED`. */
  private isLost = false

  constructor(
    sqlite3: Sqlite3Static,
    db: Connection,
    cause: () => unknown = () => undefined,
    isFileClosed = () => false,
  ) {
    this.sqlite3 = sqlite3
    this.db = db
    this.cause = cause
    this.isFileClosed = isFileClosed
    this.bindText = sqlite3.wasm.exports.sqlite3_bind_text as typeof this.bindText
  }

  run(s: Statement): EngineResult {
    // A batch knows when its commit begins. This decides whether changes may be repeated after the file was closed.
    if (/^\s*(insert|replace|update|delete|with)\b/i.test(s.sql)) return this.batch([s])
    return this.attempt(() => {
      const rows = this.step(s)
      // Refuse a statement that leaves a transaction open. All callers share one connection, so their next statements
      // would become part of this transaction.
      if (this.inTransaction()) throw new Error('Transactions are made with batch')
      return rows
    })
  }

  batch(list: Statement[]): EngineResult {
    let rows: Row[] = []
    let isCommitting = false
    const work = () => {
      this.db.exec('begin immediate')
      for (const s of list) rows = this.step(s)
      isCommitting = true
      this.db.exec('commit')
      return rows
    }
    return this.attempt(work, () => (isCommitting ? rows : undefined))
  }

  close(): void {
    for (const statement of this.preparedStatements.values()) statement.finalize()
    this.preparedStatements.clear()
    this.db.close()
  }

  /**
   * Runs `work`, and turns an error into a result. `committingRows` returns the rows of a batch whose commit has begun.
   * If the phone has closed the file since, only the journal tells whether the file contains the changes.
   */
  private attempt(work: () => Row[], committingRows: () => Row[] | undefined = () => undefined): EngineResult {
    if (this.isLost) return CLOSED
    const changesBefore = this.db.changes(true)
    const resultOf = (rows: Row[]): SqlResult => ({ ok: true, rows, changes: this.db.changes(true) - changesBefore })
    try {
      return resultOf(work())
    } catch (e) {
      let isFileError = concernsFile(this.sqlite3, e)
      try {
        if (this.inTransaction()) this.db.exec('rollback')
      } catch {
        // Report the first error, because it tells the reason.
        isFileError = true
      }
      if (isFileError && this.isFileClosed()) {
        // Run nothing more: the errors of the closed file have interrupted SQLite in the middle of its work.
        this.isLost = true
        const rows = committingRows()
        return { ...CLOSED, resultIfCommitted: rows && resultOf(rows) }
      }
      const failure = fileFailureOf(this.sqlite3, e, this.cause())
      const error = failure ? FAILURE_TEXTS[failure] : e instanceof Error ? e.message : String(e)
      return { ok: false, error, ...(failure && { failure }) }
    }
  }

  private inTransaction(): boolean {
    return !this.sqlite3.capi.sqlite3_get_autocommit(this.db.pointer!)
  }

  private step({ sql, values }: Statement): Row[] {
    const statement = this.prepare(sql)
    try {
      if (values?.length) this.bind(statement, values)
      const rows: Row[] = []
      let names: string[] | undefined
      while (statement.step()) {
        // Read the column names after the first `step`: only then does SQLite know of columns that were added to the
        // table meanwhile.
        names ??= statement.getColumnNames()
        const cells = statement.get([]) as unknown[]
        const row: Row = {}
        for (let i = 0; i < names.length; i++) row[names[i]] = cells[i]
        rows.push(row)
      }
      return rows
    } finally {
      statement.reset(true)
    }
  }

  /**
   * Binds the values. Copies all texts into one block of SQLite's memory, which is several times faster than an
   * allocation for each text. This matters on a phone when ten thousand records arrive.
   */
  private bind(statement: PreparedStatement, values: unknown[]): void {
    const { wasm } = this.sqlite3
    let neededBytes = 0
    for (const v of values) if (typeof v === 'string') neededBytes += v.length * 3
    if (neededBytes > this.room) {
      if (this.block) wasm.dealloc(this.block)
      this.block = wasm.alloc((this.room = Math.max(neededBytes * 2, 65536)))
    }
    let heap = wasm.heap8u()
    /** Address of the next text. */
    let address = Number(this.block)
    for (let i = 0; i < values.length; i++) {
      const v = values[i]
      // Bind an empty text separately: if the memory block is not allocated yet, its address is 0, and SQLite would
      // store null.
      if (typeof v !== 'string' || !v) {
        statement.bind(i + 1, v as SqlValue)
        // `bind` may have enlarged SQLite's memory. The old `heap` is then invalid.
        heap = wasm.heap8u()
        continue
      }
      const { written } = encoder.encodeInto(v, heap.subarray(address))
      // SQLite does not copy the text. So the block must not change before `step` has reset the statement.
      const code = this.bindText(statement.pointer!, i + 1, address, written, 0)
      if (code) throw new Error(`Value ${i + 1} cannot be bound: ${code}`)
      address += written
    }
  }

  private prepare(sql: string): PreparedStatement {
    let statement = this.preparedStatements.get(sql)
    if (statement) this.preparedStatements.delete(sql)
    else statement = this.db.prepare(sql)
    this.preparedStatements.set(sql, statement)
    if (this.preparedStatements.size > MAX_PREPARED) {
      const [oldestSql, oldestStatement] = this.preparedStatements.entries().next().value!
      oldestStatement.finalize()
      this.preparedStatements.delete(oldestSql)
    }
    return statement
  }
}

/** The result code of SQLite. 0: the browser or this module threw the error. */
const resultCodeOf = (e: unknown) => Number((e as { resultCode?: number } | undefined)?.resultCode) & 0xff

/** Whether an error may concern the database file, and not only the statement. */
function concernsFile({ capi }: Sqlite3Static, e: unknown): boolean {
  return [0, capi.SQLITE_IOERR, capi.SQLITE_FULL, capi.SQLITE_CANTOPEN].includes(resultCodeOf(e))
}

export function fileFailureOf(sqlite3: Sqlite3Static, e: unknown, cause?: unknown): FileFailure | undefined {
  // Whether the text of an error means that the phone is full: the browser has refused to write, or has written less
  // than requested.
  const isOutOfSpace = (x: unknown) =>
    x instanceof Error && /QuotaExceeded|InvalidState|write\(\) failure|but wrote/.test(`${x}`)
  if (isOutOfSpace(e) || isOutOfSpace(cause)) return 'full'
  const { SQLITE_FULL, SQLITE_CORRUPT, SQLITE_NOTADB } = sqlite3.capi
  const code = resultCodeOf(e)
  if (code === SQLITE_FULL) return 'full'
  return code === SQLITE_CORRUPT || code === SQLITE_NOTADB ? 'broken' : undefined
}

/** Opens a copy of a database file in memory. */
export function openDatabaseCopyInMemory(sqlite3: Sqlite3Static, bytes: Uint8Array): Connection {
  const { capi, wasm } = sqlite3
  const db = new sqlite3.oo1.DB(':memory:')
  const address = wasm.allocFromTypedArray(bytes)
  const flags = capi.SQLITE_DESERIALIZE_FREEONCLOSE | capi.SQLITE_DESERIALIZE_RESIZEABLE
  const code = capi.sqlite3_deserialize(db.pointer!, 'main', address, bytes.length, bytes.length, flags)
  if (code) {
    db.close()
    throw new Error(`No database: ${code}`)
  }
  return db
}

/**
 * Whether a database is complete and readable: the query `complete` must return a row. `deep` also checks every page of
 * the file.
 */
export function isIntact(db: Connection, complete: string, deep = false): boolean {
  try {
    return db.selectValue(complete) !== undefined && (!deep || db.selectValue('pragma quick_check(1)') === 'ok')
  } catch {
    return false
  }
}

/**
 * Builds a new database from the shipped file, with which a new installation starts, and from the rows that can still
 * be read from the broken file. If the shipped file has rows for a table, the table's rows in the broken file are
 * ignored.
 */
export function rebuildDatabase(
  sqlite3: Sqlite3Static,
  shipped: Uint8Array,
  broken: Uint8Array,
): { bytes: Uint8Array; rows: number } {
  const fresh = openDatabaseCopyInMemory(sqlite3, shipped)
  let rows = 0
  try {
    let old: Connection | undefined
    try {
      old = openDatabaseCopyInMemory(sqlite3, padToFullLength(broken))
      const tables = old.selectObjects(
        "select name, sql from sqlite_master where type = 'table' and name not like 'sqlite_%'",
      )
      for (const { name, sql } of tables) rows += copyTable(old, fresh, String(name), String(sql))
    } catch {
      // Keep what was copied so far. If the broken file can't even be opened, this is only the shipped data.
    } finally {
      old?.close()
    }
    return { bytes: sqlite3.capi.sqlite3_js_db_export(fresh.pointer!), rows }
  } finally {
    fresh.close()
  }
}

/**
 * Pads a cut-off file with blank pages. SQLite refuses a file that is shorter than its header says, but reads a padded
 * file up to the cut.
 */
function padToFullLength(bytes: Uint8Array): Uint8Array {
  if (bytes.length < 100) return bytes
  const head = new DataView(bytes.buffer, bytes.byteOffset, 100)
  const pageSize = head.getUint16(16) === 1 ? 65536 : head.getUint16(16)
  const length = head.getUint32(28) * pageSize
  // Ignore the length in a broken header if it would make the app allocate more memory than the phone has.
  if (length <= bytes.length || length > 512 * 1024 * 1024) return bytes
  const full = new Uint8Array(length)
  // Drop an incomplete last page: its rows would miss some of their values.
  full.set(bytes.subarray(0, bytes.length - (bytes.length % pageSize)))
  return full
}

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`

function copyTable(old: Connection, fresh: Connection, name: string, sql: string): number {
  const table = quoted(name)
  const exists = fresh.selectValue("select 1 from sqlite_master where type = 'table' and name = ? collate nocase", name)
  if (!exists) fresh.exec(sql)
  else if (fresh.selectValue(`select 1 from ${table} limit 1`)) return 0
  const knownColumns = new Set(fresh.selectValues('select lower(name) from pragma_table_info(?)', name))
  const oldColumns = old.selectValues('select name from pragma_table_info(?)', name).map(String)
  for (const column of oldColumns)
    if (!knownColumns.has(column.toLowerCase())) fresh.exec(`alter table ${table} add ${quoted(column)} varchar(255)`)

  const columns = ['rowid', ...oldColumns.map(quoted)].join(', ')
  const placeholders = ['?', ...oldColumns.map(() => '?')].join(', ')
  const insert = fresh.prepare(`insert or ignore into ${table} (${columns}) values (${placeholders})`)
  const changesBefore = fresh.changes(true)
  fresh.exec('begin')
  // Read the table from its start. If a part of the table is damaged, also read it backwards from its end.
  for (const order of ['asc', 'desc']) {
    const select = old.prepare(`select ${columns} from ${table} order by rowid ${order}`)
    try {
      while (select.step()) insert.bind(select.get([]) as BindableValue[]).stepReset()
      break
    } catch {
      // Reading has reached the damaged part of the table.
    } finally {
      select.finalize()
    }
  }
  fresh.exec('commit')
  insert.finalize()
  return fresh.changes(true) - changesBefore
}
