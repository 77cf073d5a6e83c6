/* The phone database. A worker of the app's main window opens the database file. Framed web pages use the `database`
   object of the main window. */
import type { EngineResult } from './db.engine'
import { DOWNLOAD_FAILED_TEXT, toBindable } from './db.values'
import type { WorkerResponse, OpenResult, WorkerRequest } from './db.worker'
import { storage } from './storage'
import { createWindowLock } from './windowLock'
import type { Database, SqlResult, Statement } from './types'

export interface DatabaseSetup {
  /** File name, such as 'work.db'. */
  name: string
  /** Address of the database file with which a new installation starts. */
  shippedUrl: string
  /** A query that returns a row only in a complete copy of the shipped file. */
  completenessQuery: string
  /** Creates missing tables. All other statements wait until this has ended. */
  prepare(db: Database): Promise<unknown>
  /** Shows the user a message about their data. */
  report(text: string): void
}

/** For this time after a failed opening, statements fail without a new attempt to open the database. */
const RETRY_MS = 3000
/** Delay before the database opens at the start of the app, so that the first page loads faster. */
const HEAD_START_MS = 1500

let setup: DatabaseSetup | undefined
let resolveSetUpDone: () => void
const setUpDone = new Promise<void>((done) => (resolveSetUpDone = done))

let worker: Worker | undefined
/** Resolves with whether statements can run. Each statement first waits for it. */
let latestOpening: Promise<boolean> | undefined
/**
 * Decides together with `worker` what the next statement does:
 *
 * | `connectionState` | `worker` | the next statement                                                                |
 * | ----------------- | -------- | --------------------------------------------------------------------------------- |
 * | `'opening'`       | any      | waits for `latestOpening`, or begins it. This window may still wait for the lock. |
 * | `'open'`          | set      | runs                                                                              |
 * | `'open'`          | not set  | first opens the database again, because the worker has crashed                    |
 * | `'failed'`        | not set  | fails with `failureText`. After `RETRY_MS`, it first opens the database again.    |
 * | `'closed'`        | any      | fails until `connection.open` is called                                           |
 */
let connectionState: 'opening' | 'open' | 'failed' | 'closed' = 'opening'
/** Why there is no worker. Statements that can't run return this text as their error. */
let failureText = ''
/** `Infinity`: the app does not try again. */
let failedAt = 0
/** Whether the next opening must check every page of the file, because a statement has found damage. */
let needsDeepCheck = false
let lastRequestId = 0
const pendingReplies = new Map<number, (a: EngineResult | OpenResult) => void>()

let windowLock: ReturnType<typeof createWindowLock> | undefined
const getWindowLock = () => (windowLock ??= createWindowLock('database', handOver))

// ---- the worker
function sendToWorker(request: WorkerRequest): Promise<EngineResult | OpenResult> {
  return new Promise((answer) => {
    if (!worker) return answer({ ok: false, error: failureText })
    pendingReplies.set(++lastRequestId, answer)
    worker.postMessage({ id: lastRequestId, request })
  })
}

function stopWorker(reason: string): void {
  failureText = reason
  worker?.terminate()
  worker = undefined
  for (const answer of pendingReplies.values()) answer({ ok: false, error: reason })
  pendingReplies.clear()
}

const BROWSER_TOO_OLD =
  '此浏览器不支持本地数据库，离线功能不可用。请更新浏览器（iPhone 请更新系统），或改用 Chrome 或 Edge。'
const NO_FILE_ACCESS =
  '浏览器无法保存本应用的文件，离线功能不可用。手机存储已满时请清理空间，否则请退出隐私浏览，再重新打开浏览器。'
/** Storage key that is set after the first successful opening. */
const HAS_DATABASE_KEY = 'hasDatabase'
/**
 * Whether the error of a statement shows that this browser has never had a phone database. This applies to private
 * windows of an iPhone: they refuse access to files with the same error as a full phone.
 */
export const hasNeverHadDatabase = (error: string): boolean =>
  error === BROWSER_TOO_OLD || (error === NO_FILE_ACCESS && !storage.get(HAS_DATABASE_KEY))

/**
 * Handles a failed opening. `at`: time of the failure. After `RETRY_MS`, the next statement tries to open the database
 * again. Without `at`, no statement tries again until the app is restarted.
 */
function reportOpenFailure(s: DatabaseSetup, error: string, at = Infinity): false {
  stopWorker(error)
  connectionState = 'failed'
  failedAt = at
  s.report(error)
  return false
}

function openInNewWorker(s: DatabaseSetup): Promise<OpenResult> {
  worker = new Worker(new URL('./db.worker.ts', import.meta.url), { type: 'module' })
  worker.onmessage = ({ data }: MessageEvent<WorkerResponse>) => {
    pendingReplies.get(data.id)?.(data.result)
    pendingReplies.delete(data.id)
  }
  // The event has no message if the script of the worker did not load.
  worker.onerror = ({ message }) => stopWorker(message ? '本地数据库意外中断，请重试。' : DOWNLOAD_FAILED_TEXT)
  const shipped = new URL(s.shippedUrl, document.baseURI).href
  return sendToWorker({
    do: 'open',
    order: { name: s.name, complete: s.completenessQuery, shipped, deep: needsDeepCheck },
  }) as Promise<OpenResult>
}

async function open(s: DatabaseSetup): Promise<boolean> {
  connectionState = 'opening'
  if (!navigator.storage?.getDirectory) return reportOpenFailure(s, BROWSER_TOO_OLD)
  // Try everything twice, because an iPhone may close the app's files at this moment.
  const getFolder = () => navigator.storage.getDirectory()
  const folder = await getFolder().catch(() => getFolder().catch(() => undefined))
  if (!folder) return reportOpenFailure(s, NO_FILE_ACCESS, storage.get(HAS_DATABASE_KEY) ? Date.now() : Infinity)
  let answer = await openInNewWorker(s)
  if (!answer.ok && answer.failure) {
    stopWorker('')
    answer = await openInNewWorker(s)
  }
  // SQLite names the "OPFS API" in its error if the browser has no private file system, or only an early version of it.
  if (!answer.ok)
    return /OPFS API/.test(answer.error)
      ? reportOpenFailure(s, BROWSER_TOO_OLD)
      : reportOpenFailure(s, answer.error, Date.now())
  needsDeepCheck = false
  if (answer.rescued) {
    const { file, rows } = answer.rescued
    s.report(`本地数据库文件已损坏，现已重建，找回 ${rows} 条记录。原文件保留在 ${file}。`)
  }
  // Pass functions that don't wait for `latestOpening`: it ends only after `prepare`.
  await s.prepare({ run, batch, ready: Promise.resolve(true) })
  try {
    storage.set(HAS_DATABASE_KEY, true)
  } catch {
    // The phone is full. The next opening tries again.
  }
  connectionState = 'open'
  return true
}

// ---- opening the database on demand, and running statements
function ensureOpen(): Promise<boolean> {
  const mustReopen =
    connectionState === 'open' ? !worker : connectionState === 'failed' && Date.now() - failedAt > RETRY_MS
  if (mustReopen) latestOpening = setup && open(setup)
  return (latestOpening ??= setUpDone.then(() => getWindowLock().take()).then(() => open(setup!)))
}

/** Gives the database to another window. Statements of this window wait until this window has the lock again. */
function handOver(): void {
  const previousOpening = latestOpening
  latestOpening = (async () => {
    await previousOpening
    // The opening has set the state to 'open'. In that state, a statement would open the file without the lock as soon
    // as the worker has stopped.
    connectionState = 'opening'
    await sendToWorker({ do: 'close' })
    stopWorker('')
    getWindowLock().release()
    await getWindowLock().take()
    return open(setup!)
  })()
}

async function run(s: Statement): Promise<SqlResult> {
  return handleFailure(await sendToWorker({ do: 'run', statement: toBindable(s) }))
}

async function batch(list: Statement[]): Promise<SqlResult> {
  const textNumbers = new Map<string, number>()
  const statements = list.map(toBindable).map(({ sql, values }): [number, unknown[]?] => {
    if (!textNumbers.has(sql)) textNumbers.set(sql, textNumbers.size)
    return [textNumbers.get(sql)!, values]
  })
  return handleFailure(await sendToWorker({ do: 'batch', texts: [...textNumbers.keys()], list: statements }))
}

function handleFailure(answer: EngineResult | OpenResult): SqlResult {
  const { failure, ...ran } = answer as EngineResult
  if (failure === 'full') setup?.report((ran as { error: string }).error)
  if (failure === 'broken' && !needsDeepCheck) {
    needsDeepCheck = true
    reopen(setup!)
  }
  // The worker has failed to open the file again. Unless the window closes the database, a new worker tries.
  if (failure === 'closed' && connectionState === 'open') reopen(setup!)
  return ran
}

function reopen(s: DatabaseSetup): void {
  connectionState = 'opening'
  latestOpening = sendToWorker({ do: 'close' }).then(() => {
    stopWorker('')
    return open(s)
  })
}

const failedResult = (): SqlResult => ({ ok: false, error: failureText })

export const database: Database = {
  get ready() {
    return ensureOpen()
  },
  run: async (s) => ((await ensureOpen()) ? run(s) : failedResult()),
  batch: async (list) => ((await ensureOpen()) ? batch(list) : failedResult()),
}

/** Opens and closes the connection, for the few modules that must control it. */
export const connection = {
  isOpen: () => connectionState === 'open' && !!worker,
  open(): Promise<boolean> {
    if (connectionState === 'closed') latestOpening = open(setup!)
    return ensureOpen()
  },
  /** Closes the database. All statements are refused until `open` is called. */
  async close(): Promise<void> {
    await ensureOpen()
    // Set both before the worker closes the file. Otherwise a statement in between would open it again.
    connectionState = 'closed'
    latestOpening = Promise.resolve(false)
    await sendToWorker({ do: 'close' })
    stopWorker('本地数据库已关闭。')
  },
}

/** Configures the database at start. The database opens after the first page has loaded, or at the first statement. */
export function configureDatabase(s: DatabaseSetup): void {
  setup = s
  resolveSetUpDone()
  // Ask the browser never to delete the app's data on its own, because some records may not be uploaded yet.
  void navigator.storage?.persist?.()
  const begin = () => setTimeout(() => void ensureOpen(), HEAD_START_MS)
  if (document.readyState === 'complete') begin()
  else addEventListener('load', begin, { once: true })
}
