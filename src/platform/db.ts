/* The device's one database, held by a worker of the top document. Framed web pages are handed this very object. */
import type { Outcome } from './db.engine'
import { plain } from './db.values'
import type { Answer, Opened, Question } from './db.worker'
import { makeTurn } from './turn'
import type { Database, Ran, Statement } from './types'

export interface DatabaseSetup {
  /** File name, as 'work.db'. */
  name: string
  /** Address of the file that a new installation starts from. */
  shipped: string
  /** A query that gives a row only in a complete copy of the shipped file. */
  complete: string
  /** Makes the tables that are missing; everybody else's statements wait for it. */
  prepare(db: Database): Promise<unknown>
  /** Tells the person what happened to the data. */
  report(text: string): void
}

/** A failed opening is tried again by a later statement, but not by each of a hundred. */
const RETRY_MS = 3000
/** The first page gets the network and the processor to itself. */
const HEAD_START_MS = 1500

let setup: DatabaseSetup | undefined
let announce: () => void
const announced = new Promise<void>((done) => (announce = done))

let worker: Worker | undefined
let opened: Promise<boolean> | undefined
let state: 'opening' | 'open' | 'failed' | 'closed' = 'opening'
let failure = ''
let failedAt = 0
/** The next opening looks at every page of the file. */
let doubtful = false
let counter = 0
const waiting = new Map<number, (a: Outcome | Opened) => void>()

let made: ReturnType<typeof makeTurn> | undefined
const turn = () => (made ??= makeTurn('database', handOver))

// ---- the worker
function ask(question: Question): Promise<Outcome | Opened> {
  return new Promise((answer) => {
    if (!worker) return answer({ ok: false, error: failure })
    waiting.set(++counter, answer)
    worker.postMessage({ id: counter, question })
  })
}

function drop(reason: string): void {
  failure = reason
  worker?.terminate()
  worker = undefined
  for (const answer of waiting.values()) answer({ ok: false, error: reason })
  waiting.clear()
}

const TOO_OLD = '此浏览器不支持本地数据库，离线功能不可用。请更新浏览器（iPhone 请更新系统），或改用 Chrome 或 Edge。'
const REFUSED =
  '浏览器无法保存本应用的文件，离线功能不可用。手机存储已满时请清理空间，否则请退出隐私浏览，再重新打开浏览器。'

/** `at`: when it failed; what will fail until the next start is never tried again, and so said once. */
function fail(s: DatabaseSetup, error: string, at = Infinity): false {
  drop(error)
  state = 'failed'
  failedAt = at
  s.report(error)
  return false
}

async function open(s: DatabaseSetup): Promise<boolean> {
  state = 'opening'
  if (!navigator.storage?.getDirectory) return fail(s, TOO_OLD)
  if (!(await navigator.storage.getDirectory().catch(() => undefined))) return fail(s, REFUSED)
  worker = new Worker(new URL('./db.worker.ts', import.meta.url), { type: 'module' })
  worker.onmessage = ({ data }: MessageEvent<Answer>) => {
    waiting.get(data.id)?.(data.answer)
    waiting.delete(data.id)
  }
  worker.onerror = () => drop('本地数据库意外中断，请重试。')
  const shipped = new URL(s.shipped, document.baseURI).href
  const answer = (await ask({
    do: 'open',
    order: { name: s.name, complete: s.complete, shipped, deep: doubtful },
  })) as Opened
  // So SQLite tells that a browser's files are those of its first versions.
  if (!answer.ok) return /OPFS API/.test(answer.error) ? fail(s, TOO_OLD) : fail(s, answer.error, Date.now())
  doubtful = false
  if (answer.rescued) {
    const { file, rows } = answer.rescued
    s.report(`本地数据库文件已损坏，现已重建，找回 ${rows} 条记录。原文件保留在 ${file}。`)
  }
  await s.prepare({ run, batch, ready: Promise.resolve(true) })
  state = 'open'
  return true
}

// ---- when it may be used
function ready(): Promise<boolean> {
  const again = state === 'open' ? !worker : state === 'failed' && Date.now() - failedAt > RETRY_MS
  if (again) opened = setup && open(setup)
  return (opened ??= announced.then(() => turn().take()).then(() => open(setup!)))
}

/** Another window goes on in place of this one; statements of this one wait until it is back. */
function handOver(): void {
  const before = opened
  state = 'opening'
  opened = (async () => {
    await before
    await ask({ do: 'close' })
    drop('')
    turn().release()
    await turn().take()
    return open(setup!)
  })()
}

async function run(s: Statement): Promise<Ran> {
  return judge(await ask({ do: 'run', statement: plain(s) }))
}

async function batch(list: Statement[]): Promise<Ran> {
  const texts = new Map<string, number>()
  const short = list.map(plain).map(({ sql, values }): [number, unknown[]?] => {
    if (!texts.has(sql)) texts.set(sql, texts.size)
    return [texts.get(sql)!, values]
  })
  return judge(await ask({ do: 'batch', texts: [...texts.keys()], list: short }))
}

function judge(answer: Outcome | Opened): Ran {
  const { trouble, ...ran } = answer as Outcome
  if (trouble === 'full') setup?.report((ran as { error: string }).error)
  if (trouble === 'broken' && !doubtful) {
    doubtful = true
    state = 'opening'
    const s = setup!
    opened = ask({ do: 'close' }).then(() => {
      drop('')
      return open(s)
    })
  }
  return ran
}

const refused = (): Ran => ({ ok: false, error: failure })

export const database: Database = {
  get ready() {
    return ready()
  },
  run: async (s) => ((await ready()) ? run(s) : refused()),
  batch: async (list) => ((await ready()) ? batch(list) : refused()),
}

/** For the few who care about the connection itself. */
export const connection = {
  isOpen: () => state === 'open' && !!worker,
  open(): Promise<boolean> {
    if (state === 'closed') opened = open(setup!)
    return ready()
  },
  /** Until `open`, every statement is refused. */
  async close(): Promise<void> {
    await ready()
    state = 'closed'
    opened = Promise.resolve(false)
    await ask({ do: 'close' })
    drop('本地数据库已关闭。')
  },
}

/** Says once, at start, what the database is made of. It opens when the first page is through, or when first asked. */
export function setUpDatabase(s: DatabaseSetup): void {
  setup = s
  announce()
  // Records that wait for a network must not be cleared away by the browser.
  void navigator.storage?.persist?.()
  const begin = () => setTimeout(() => void ready(), HEAD_START_MS)
  if (document.readyState === 'complete') begin()
  else addEventListener('load', begin, { once: true })
}
