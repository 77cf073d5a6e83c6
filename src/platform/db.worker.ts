/* The worker that has the database file open. It handles requests strictly in order. */
import sqlite3InitModule from '@sqlite.org/sqlite-wasm'
import type { SAHPoolUtil, Sqlite3Static } from '@sqlite.org/sqlite-wasm'
import {
  FILE_BROKEN_TEXT,
  SqliteEngine,
  STORAGE_FULL_TEXT,
  isIntact,
  openDatabaseCopyInMemory,
  rebuildDatabase,
  fileFailureOf,
} from './db.engine'
import type { EngineResult } from './db.engine'
import type { Statement } from './types'

export interface OpenRequest {
  name: string
  /** Absolute address of the shipped file. */
  shipped: string
  complete: string
  /** Whether to check every page of the file. */
  deep: boolean
}
export type WorkerRequest =
  | { do: 'open'; order: OpenRequest }
  | { do: 'run'; statement: Statement }
  /**
   * Each SQL text is sent only once, and `list` refers to it by index: a download repeats a long insert thousands of
   * times.
   */
  | { do: 'batch'; texts: string[]; list: [text: number, values?: unknown[]][] }
  | { do: 'close' }
export type OpenResult = { ok: true; rescued?: { file: string; rows: number } } | { ok: false; error: string }
export type WorkerResponse = { id: number; result: EngineResult | OpenResult }

/** The last error that the SQLite library logged. SQLite itself only reports "disk I/O error". */
let lastError: unknown
const noteError = (...parts: unknown[]) => {
  lastError = parts.find((part) => part instanceof Error) ?? lastError
}
Object.assign(globalThis, {
  sqlite3ApiConfig: {
    error: noteError,
    warn: noteError,
    disable: { vfs: { kvvfs: true, opfs: true, 'opfs-wl': true } },
  },
})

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
      return await sqlite3.installOpfsSAHPoolVfs(options)
    } catch (e) {
      if ((e as Error).name !== 'NoModificationAllowedError' || tries >= 40) throw e
      await wait(50 + tries * 10)
    }
  }
}

/**
 * Loads the shipped database file. A valid copy stays in the cache, so that a broken database can be replaced offline.
 */
async function shippedFile(sqlite3: Sqlite3Static, { shipped, complete }: OpenRequest): Promise<Uint8Array> {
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
  if (!cached) throw new Error('基础数据下载失败，请检查网络后重试。')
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

async function open(order: OpenRequest): Promise<OpenResult> {
  let sqlite3: Sqlite3Static | undefined
  try {
    sqlite3 = await sqlite3InitModule()
    pool = await openPool(sqlite3)
    const path = `/${order.name}`
    const connect = () => {
      const db = new pool!.OpfsSAHPoolDb(path)
      // With these settings, SQLite sorts in memory and always uses the same journal file. So it needs no further files
      // from the pool.
      db.exec(
        'pragma temp_store = memory; pragma locking_mode = exclusive; pragma journal_mode = persist; pragma cache_size = -32000',
      )
      return db
    }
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

    if (!pool.getFileNames().includes(path)) await pool.importDb(path, await shippedFile(sqlite3, order))
    let db = openIfIntact()
    let rescued
    if (!db) {
      const shipped = await shippedFile(sqlite3, order)
      const broken = pool.exportFile(path)
      const rescuedFile = rebuildDatabase(sqlite3, shipped, broken)
      rescued = { file: await saveBrokenFile(order.name, broken), rows: rescuedFile.rows }
      pool.unlink(`${path}-journal`)
      pool.unlink(path)
      await pool.importDb(path, rescuedFile.bytes)
      db = connect()
    }
    engine = new SqliteEngine(sqlite3, db, () => {
      const last = lastError
      lastError = undefined
      return last
    })
    return { ok: true, ...(rescued && { rescued }) }
  } catch (e) {
    const failure = sqlite3 && fileFailureOf(sqlite3, e, lastError)
    const error = failure
      ? { full: STORAGE_FULL_TEXT, broken: FILE_BROKEN_TEXT }[failure]
      : e instanceof Error
        ? e.message
        : String(e)
    return { ok: false, error }
  }
}

async function handleRequest(q: WorkerRequest): Promise<EngineResult | OpenResult> {
  if (q.do === 'open') return open(q.order)
  if (q.do === 'close') {
    engine?.close()
    engine = undefined
    pool?.pauseVfs()
    return { ok: true, rows: [], changes: 0 }
  }
  if (!engine) return { ok: false, error: '本地数据库没有打开。' }
  return q.do === 'run'
    ? engine.run(q.statement)
    : engine.batch(q.list.map(([text, values]) => ({ sql: q.texts[text], values })))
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
