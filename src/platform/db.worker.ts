/* The worker that has the database file open. It handles requests strictly in order. */
import sqlite3InitModule from '@sqlite.org/sqlite-wasm'
import type { Database as Connection, SAHPoolUtil, Sqlite3Static } from '@sqlite.org/sqlite-wasm'
import {
  CLOSED,
  FAILURE_TEXTS,
  SqliteEngine,
  isIntact,
  openDatabaseCopyInMemory,
  rebuildDatabase,
  fileFailureOf,
} from './db.engine'
import type { EngineResult, FileFailure } from './db.engine'
import { DOWNLOAD_FAILED_TEXT } from './db.values'
import type { SqlResult, Statement } from './types'

export interface OpenRequest {
  name: string
  /** Absolute address of the shipped file. */
  shipped: string
  complete: string
  /** Whether to check every page of the database file. */
  deep: boolean
}
export type WorkerRequest =
  | { do: 'open'; order: OpenRequest }
  | { do: 'run'; statement: Statement }
  /**
   * Each SQL text is sent only once, and `list` refers to it by index: a download repeats a long insert thousands of
   * times.
   */
  | { do: 'batch'; texts: string[]; list: [textIndex: number, values?: unknown[]][] }
  | { do: 'close' }
/** `failure`: set if a second attempt may succeed. */
interface OpenFailure {
  ok: false
  error: string
  failure?: FileFailure
}
export type OpenResult = { ok: true; rescued?: { file: string; rows: number } } | OpenFailure
export type WorkerResponse = { id: number; result: EngineResult | OpenResult }

/** The last error that the SQLite library logged. SQLite itself only reports "disk I/O error". */
let lastError: unknown
const noteError = (...parts: unknown[]) => {
  lastError = parts.find((part) => part instanceof Error) ?? lastError
}
/** Starts SQLite with its settings. SQLite forgets them at each start. */
function startSqlite(): Promise<Sqlite3Static> {
  Object.assign(globalThis, {
    sqlite3ApiConfig: {
      error: noteError,
      warn: noteError,
      disable: { vfs: { kvvfs: true, opfs: true, 'opfs-wl': true } },
    },
  })
  return sqlite3InitModule()
}

/** Path of the database in the pool of files. */
let path = ''
/** The pool of files, and the engine of the open database. `reopenAndRepeat` replaces both. */
let pool: SAHPoolUtil | undefined
let engine: SqliteEngine | undefined

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms))

/**
 * Opens the pool of database files. Tries again for a while, because right after a reload the previous worker may still
 * have the files open.
 */
async function openPool(sqlite3: Sqlite3Static): Promise<SAHPoolUtil> {
  for (let tries = 0; ; tries++) {
    try {
      const options = {
        directory: '.database',
        initialCapacity: 4,
        // Without this option, a failed attempt deletes the whole database.
        preserveOnInitFailure: true,
        // Without this option, a second attempt fails with the error of the first attempt. The library's types don't
        // contain this option.
        forceReinitIfPreviouslyFailed: true,
      }
      const files = await sqlite3.installOpfsSAHPoolVfs(options)
      // If the very first opening was interrupted, the pool may lack a file for the journal.
      await files.reserveMinimumCapacity(options.initialCapacity)
      return files
    } catch (e) {
      if ((e as Error).name !== 'NoModificationAllowedError' || tries >= 40) throw e
      await wait(50 + tries * 10)
    }
  }
}

/**
 * Loads the shipped database file. A valid copy stays in the cache, so that a broken database can be replaced offline.
 */
async function loadShippedFile(sqlite3: Sqlite3Static, { shipped, complete }: OpenRequest): Promise<Uint8Array> {
  const checkFile = async (reply: Response | undefined) => {
    if (!reply?.ok) return undefined
    const bytes = new Uint8Array(await reply.arrayBuffer())
    const db = openDatabaseCopyInMemory(sqlite3, bytes)
    try {
      return isIntact(db, complete, true) ? bytes : undefined
    } finally {
      db.close()
    }
  }
  const cache = await caches.open('shipped').catch(() => undefined)
  const downloaded = await fetch(shipped, { cache: 'no-cache' })
    .then(checkFile)
    .catch(() => undefined)
  if (downloaded) {
    await cache?.put(shipped, new Response(downloaded as Uint8Array<ArrayBuffer>)).catch(() => undefined)
    return downloaded
  }
  const cached = await cache
    ?.match(shipped)
    .then(checkFile)
    .catch(() => undefined)
  if (!cached) throw new Error(DOWNLOAD_FAILED_TEXT)
  return cached
}

/** Saves a copy of the broken file among the app's own files, so that its data can still be examined. */
async function saveBrokenFile(name: string, bytes: Uint8Array): Promise<string> {
  const time = new Date().toISOString().replace(/\D/g, '').slice(0, 14)
  const file = name.replace(/(\.\w+)?$/, `.broken-${time}$1`)
  const root = await navigator.storage.getDirectory()
  const folder = await root.getDirectoryHandle('_doc', { create: true })
  const handle = await (await folder.getFileHandle(file, { create: true })).createSyncAccessHandle()
  try {
    handle.write(bytes)
    handle.flush()
    if (handle.getSize() !== bytes.length) throw new DOMException('', 'QuotaExceededError')
  } finally {
    handle.close()
  }
  return `_doc/${file}`
}

function connect(): Connection {
  const db = new pool!.OpfsSAHPoolDb(path)
  // With these settings, SQLite sorts in memory and always uses the same journal file. So it needs no further files from
  // the pool.
  db.exec(
    'pragma temp_store = memory; pragma locking_mode = exclusive; pragma journal_mode = persist; pragma cache_size = -32000',
  )
  return db
}

/** Whether the phone has closed the database file. A full phone causes the same errors, but can still read the file. */
function isFileClosed(): boolean {
  try {
    // Read the journal, once there is one: the database may be too large for the memory of a phone.
    pool!.exportFile(pool!.getFileNames().find((name) => name !== path) ?? path)
    return false
  } catch (e) {
    return e instanceof DOMException
  }
}

function createEngine(sqlite3: Sqlite3Static, db: Connection): SqliteEngine {
  const takeLastError = () => {
    const last = lastError
    lastError = undefined
    return last
  }
  return new SqliteEngine(sqlite3, db, takeLastError, isFileClosed)
}

function openFailure(e: unknown, sqlite3?: Sqlite3Static): OpenFailure {
  const error = e instanceof Error ? e.message : String(e)
  // The main window recognises a browser that is too old by this name in the error of SQLite.
  if (error === DOWNLOAD_FAILED_TEXT || error.includes('OPFS API')) return { ok: false, error }
  const failure = (sqlite3 && fileFailureOf(sqlite3, e, lastError)) ?? 'closed'
  return { ok: false, error: FAILURE_TEXTS[failure], failure }
}

async function open(order: OpenRequest): Promise<OpenResult> {
  let sqlite3: Sqlite3Static | undefined
  try {
    sqlite3 = await startSqlite()
    pool = await openPool(sqlite3)
    path = `/${order.name}`
    /**
     * `undefined`: the file is broken or not complete, and is replaced. If the file can't be opened for another reason,
     * such as a full phone, this function throws: the file may be intact, so nothing may delete it.
     */
    const openIfIntact = () => {
      let db
      try {
        db = connect()
        if (isIntact(db, order.complete, order.deep)) return db
      } catch (e) {
        if (fileFailureOf(sqlite3!, e, lastError) !== 'broken') {
          db?.close()
          throw e
        }
      }
      db?.close()
      return undefined
    }

    if (!pool.getFileNames().includes(path)) await pool.importDb(path, await loadShippedFile(sqlite3, order))
    let db = openIfIntact()
    let rescued
    if (!db) {
      const shippedBytes = await loadShippedFile(sqlite3, order)
      const brokenBytes = pool.exportFile(path)
      const rebuilt = rebuildDatabase(sqlite3, shippedBytes, brokenBytes)
      rescued = { file: await saveBrokenFile(order.name, brokenBytes), rows: rebuilt.rows }
      // Delete the broken file only now: each step before can fail, and the next opening then tries again.
      pool.unlink(`${path}-journal`)
      pool.unlink(path)
      await pool.importDb(path, rebuilt.bytes)
      db = connect()
    }
    engine = createEngine(sqlite3, db)
    return { ok: true, ...(rescued && { rescued }) }
  } catch (e) {
    return openFailure(e, sqlite3)
  }
}

/**
 * Opens the file again after the phone has closed it, and repeats the statement that failed. Its changes are already in
 * the file if SQLite had completed the commit. The phone can close the file once more meanwhile.
 */
async function reopenAndRepeat(
  run: () => EngineResult,
  resultIfCommitted?: SqlResult,
  isLastAttempt = false,
): Promise<EngineResult> {
  lastError = undefined
  try {
    // On an iPhone, new file handles need a new pool, because its old folder handles fail as well.
    const sqlite3 = await startSqlite()
    pool = await openPool(sqlite3)
    // Read the journal before `connect`: SQLite then undoes an incomplete commit, and clears the journal, too.
    const isCommitted = resultIfCommitted && isJournalCleared()
    engine = createEngine(sqlite3, connect())
    if (isCommitted) return resultIfCommitted
    const result = run()
    return result.failure === 'closed' && !isLastAttempt ? reopenAndRepeat(run, result.resultIfCommitted, true) : result
  } catch {
    // The main window now opens the file in a new worker. If that fails, too, the user reads the reason.
    return CLOSED
  }
}

/** Whether the last commit is complete. Its last step is to fill the header of the journal with zeros. */
function isJournalCleared(): boolean {
  const header = pool!.exportFile(`${path}-journal`).subarray(0, 28)
  return header.every((byte) => byte === 0)
}

async function handleRequest(request: WorkerRequest): Promise<EngineResult | OpenResult> {
  if (request.do === 'open') return open(request.order)
  if (request.do === 'close') {
    engine?.close()
    engine = undefined
    pool?.pauseVfs()
    return { ok: true, rows: [], changes: 0 }
  }
  if (!engine) return { ok: false, error: '本地数据库没有打开。' }
  // `run` reads `engine` at each call, because `reopenAndRepeat` calls `run` with a new engine.
  const run = () =>
    request.do === 'run'
      ? engine!.run(request.statement)
      : engine!.batch(request.list.map(([textIndex, values]) => ({ sql: request.texts[textIndex], values })))
  const result = run()
  return result.failure === 'closed' ? reopenAndRepeat(run, result.resultIfCommitted) : result
}

let lastRequest: Promise<unknown> = Promise.resolve()
onmessage = ({ data }: MessageEvent<{ id: number; request: WorkerRequest }>) => {
  lastRequest = lastRequest.then(async () => {
    let reply: EngineResult | OpenResult
    try {
      reply = await handleRequest(data.request)
    } catch (e) {
      reply = { ok: false, error: e instanceof Error ? e.message : String(e) }
    }
    postMessage({ id: data.id, result: reply } satisfies WorkerResponse)
  })
}
