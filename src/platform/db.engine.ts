/* SQLite itself: statements, transactions, and the rescue of a broken file. Runs in the worker and, in memory, in tests. */
import type {
  BindableValue,
  Database as Connection,
  PreparedStatement,
  Sqlite3Static,
  SqlValue,
  WasmPointer,
} from '@sqlite.org/sqlite-wasm'
import type { Ran, Row, Statement } from './types'

/** What befell the file, where it is more than a faulty statement. */
export type Trouble = 'full' | 'broken'
export type Outcome = Ran & { trouble?: Trouble }

export const FULL = '手机存储空间不足，数据没有保存。请清理空间后重试。'
export const BROKEN = '本地数据库文件已损坏，正在修复，请稍后重试。'

/** Prepared statements kept for the next use of the same text. */
const KEPT = 60
const encoder = new TextEncoder()

export class Engine {
  private kept = new Map<string, PreparedStatement>()
  private block?: WasmPointer
  private room = 0
  private bindText: (statement: WasmPointer, index: number, text: number, bytes: number, keep: number) => number
  private sqlite3: Sqlite3Static
  private db: Connection
  /** The reason behind SQLite's "disk I/O error". */
  private cause: () => unknown

  constructor(sqlite3: Sqlite3Static, db: Connection, cause: () => unknown = () => undefined) {
    this.sqlite3 = sqlite3
    this.db = db
    this.cause = cause
    this.bindText = sqlite3.wasm.exports.sqlite3_bind_text as typeof this.bindText
  }

  run(s: Statement): Outcome {
    return this.attempt(() => {
      const rows = this.step(s)
      // The connection is everybody's: a transaction left open would swallow the others' statements.
      if (this.inTransaction()) throw new Error('Transactions are made with batch')
      return rows
    })
  }

  batch(list: Statement[]): Outcome {
    return this.attempt(() => {
      let rows: Row[] = []
      this.db.exec('begin immediate')
      for (const s of list) rows = this.step(s)
      this.db.exec('commit')
      return rows
    })
  }

  close(): void {
    for (const statement of this.kept.values()) statement.finalize()
    this.kept.clear()
    this.db.close()
  }

  private attempt(work: () => Row[]): Outcome {
    const before = this.db.changes(true)
    try {
      const rows = work()
      return { ok: true, rows, changes: this.db.changes(true) - before }
    } catch (e) {
      if (this.inTransaction()) this.db.exec('rollback')
      const trouble = troubleOf(this.sqlite3, e, this.cause())
      const error = trouble ? { full: FULL, broken: BROKEN }[trouble] : e instanceof Error ? e.message : String(e)
      return { ok: false, error, ...(trouble && { trouble }) }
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
        // Asked after the first step: SQLite prepares anew when a column was added meanwhile.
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
   * Texts go into one block of SQLite's memory and are bound there: several times faster than one call and one
   * allocation each, which a phone notices when ten thousand records arrive.
   */
  private bind(statement: PreparedStatement, values: unknown[]): void {
    const { wasm } = this.sqlite3
    let need = 0
    for (const v of values) if (typeof v === 'string') need += v.length * 3
    if (need > this.room) {
      if (this.block) wasm.dealloc(this.block)
      this.block = wasm.alloc((this.room = Math.max(need * 2, 65536)))
    }
    let heap = wasm.heap8u()
    let at = Number(this.block)
    for (let i = 0; i < values.length; i++) {
      const v = values[i]
      // An empty text at address 0 would read as null.
      if (typeof v !== 'string' || !v) {
        statement.bind(i + 1, v as SqlValue)
        // The memory may have grown, which leaves the old view empty.
        heap = wasm.heap8u()
        continue
      }
      const { written } = encoder.encodeInto(v, heap.subarray(at))
      const code = this.bindText(statement.pointer!, i + 1, at, written, 0)
      if (code) throw new Error(`Value ${i + 1} cannot be bound: ${code}`)
      at += written
    }
  }

  private prepare(sql: string): PreparedStatement {
    let statement = this.kept.get(sql)
    if (statement) this.kept.delete(sql)
    else statement = this.db.prepare(sql)
    this.kept.set(sql, statement)
    if (this.kept.size > KEPT) {
      const [oldest, idle] = this.kept.entries().next().value!
      idle.finalize()
      this.kept.delete(oldest)
    }
    return statement
  }
}

export function troubleOf(sqlite3: Sqlite3Static, e: unknown, cause?: unknown): Trouble | undefined {
  // Where there is no room a browser writes less than asked, or throws; either way a write came to nothing.
  const noRoom = (x: unknown) =>
    x instanceof Error && /QuotaExceeded|InvalidState|write\(\) failure|but wrote/.test(`${x}`)
  if (noRoom(e) || noRoom(cause)) return 'full'
  const { SQLITE_FULL, SQLITE_CORRUPT, SQLITE_NOTADB } = sqlite3.capi
  const code = Number((e as { resultCode?: number } | undefined)?.resultCode) & 0xff
  if (code === SQLITE_FULL) return 'full'
  return code === SQLITE_CORRUPT || code === SQLITE_NOTADB ? 'broken' : undefined
}

/** A database in memory with the contents of a file. */
export function openBytes(sqlite3: Sqlite3Static, bytes: Uint8Array): Connection {
  const { capi, wasm } = sqlite3
  const db = new sqlite3.oo1.DB(':memory:')
  const place = wasm.allocFromTypedArray(bytes)
  const flags = capi.SQLITE_DESERIALIZE_FREEONCLOSE | capi.SQLITE_DESERIALIZE_RESIZEABLE
  const code = capi.sqlite3_deserialize(db.pointer!, 'main', place, bytes.length, bytes.length, flags)
  if (code) {
    db.close()
    throw new Error(`No database: ${code}`)
  }
  return db
}

/** Whether the query that only a complete copy answers gives a row; with `deep` every page is looked at too. */
export function isSound(db: Connection, complete: string, deep = false): boolean {
  try {
    return db.selectValue(complete) !== undefined && (!deep || db.selectValue('pragma quick_check(1)') === 'ok')
  } catch {
    return false
  }
}

/**
 * A new file made of the shipped one and of every row that can still be read in the broken one.
 * Tables that the shipped file fills itself are taken from there.
 */
export function rescue(
  sqlite3: Sqlite3Static,
  shipped: Uint8Array,
  broken: Uint8Array,
): { bytes: Uint8Array; rows: number } {
  const fresh = openBytes(sqlite3, shipped)
  let rows = 0
  try {
    let old: Connection | undefined
    try {
      old = openBytes(sqlite3, toFullLength(broken))
      const tables = old.selectObjects(
        "select name, sql from sqlite_master where type = 'table' and name not like 'sqlite_%'",
      )
      for (const { name, sql } of tables) rows += copyTable(old, fresh, String(name), String(sql))
    } catch {
      // Not even the list of tables is readable.
    } finally {
      old?.close()
    }
    return { bytes: sqlite3.capi.sqlite3_js_db_export(fresh.pointer!), rows }
  } finally {
    fresh.close()
  }
}

/** SQLite reads nothing of a file that is shorter than its header says; with blank pages it reads up to the cut. */
function toFullLength(bytes: Uint8Array): Uint8Array {
  if (bytes.length < 100) return bytes
  const head = new DataView(bytes.buffer, bytes.byteOffset, 100)
  const page = head.getUint16(16) === 1 ? 65536 : head.getUint16(16)
  const length = head.getUint32(28) * page
  // A header that lies must not ask for more memory than the phone has.
  if (length <= bytes.length || length > 512 * 1024 * 1024) return bytes
  const full = new Uint8Array(length)
  // Half a page would give rows with half their values.
  full.set(bytes.subarray(0, bytes.length - (bytes.length % page)))
  return full
}

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`

function copyTable(old: Connection, fresh: Connection, name: string, sql: string): number {
  const table = quoted(name)
  const there = fresh.selectValue("select 1 from sqlite_master where type = 'table' and name = ? collate nocase", name)
  if (!there) fresh.exec(sql)
  else if (fresh.selectValue(`select 1 from ${table} limit 1`)) return 0
  const known = new Set(fresh.selectValues('select lower(name) from pragma_table_info(?)', name))
  const added = old.selectValues('select name from pragma_table_info(?)', name).map(String)
  for (const column of added)
    if (!known.has(column.toLowerCase())) fresh.exec(`alter table ${table} add ${quoted(column)} varchar(255)`)

  const columns = ['rowid', ...added.map(quoted)].join(', ')
  const marks = ['?', ...added.map(() => '?')].join(', ')
  const insert = fresh.prepare(`insert or ignore into ${table} (${columns}) values (${marks})`)
  const before = fresh.changes(true)
  fresh.exec('begin')
  // From both ends, each up to the damage.
  for (const order of ['asc', 'desc']) {
    const select = old.prepare(`select ${columns} from ${table} order by rowid ${order}`)
    try {
      while (select.step()) insert.bind(select.get([]) as BindableValue[]).stepReset()
      break
    } catch {
      // The damage: go on from the other end.
    } finally {
      select.finalize()
    }
  }
  fresh.exec('commit')
  insert.finalize()
  return fresh.changes(true) - before
}
