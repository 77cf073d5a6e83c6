/* The download manager: one queue, fetched entry by entry. */
import { computed, reactive } from 'vue'
import type { HazardResult } from '@/common/types'
import type { DataSet } from '@/common/hazard/downloadApi'
import { makeQueue } from '@/platform/queue'
import { plan, type PlannedRow } from './dataSet'

export interface DownloadItem {
  /** Key of the task, or the code of the point. */
  id: string
  title: string
  DISASTRETYPE: string
  /** Of a task: 巡排查 or 核查. */
  category?: string
  /** '1' stopped, '2' waiting or on its way, '3' complete. */
  status: '1' | '2' | '3'
  /** It was stopped by a failure. */
  failed?: boolean
  check: boolean
  /** Rows, once they are known. */
  size?: number
  /** Rows that are on the phone. */
  stored: number
}
export const itemOf = (given: Pick<DownloadItem, 'id' | 'title' | 'DISASTRETYPE' | 'category'>): DownloadItem => ({
  ...given,
  status: '2',
  check: false,
  stored: 0,
})

export type Stored = 'stored' | 'refused' | 'failed'
/** Writes a row. When another one is in its place the person is asked, and the answer may take long. */
export type Store = (row: PlannedRow) => Promise<Stored | { answer: Promise<Stored> }>

/** Whole only when every row is there. */
export const percentOf = ({ status, stored, size }: DownloadItem): number =>
  status === '3' ? 100 : Math.min(99, Math.round((stored / (size || 1)) * 100))

export function createDownloads(
  fetch: (item: DownloadItem) => Promise<HazardResult<DataSet> | undefined>,
  store: Store,
) {
  const list = reactive<DownloadItem[]>([])
  let current: DownloadItem | undefined
  let closed = false
  /** What was begun before the last one neither writes nor asks any more. */
  let stops = 0
  /** Entry by entry: where a phone runs full, those before are whole, and the rows behind are never tried. */
  const writeInTurn = makeQueue()
  const askInTurn = makeQueue()

  /** Where one row finds no room, the next ones find none either. */
  function stopAt(item: DownloadItem) {
    stops++
    for (const one of list) if (one.status === '2') one.status = '1'
    item.failed = true
  }

  const drop = (gone: DownloadItem) => {
    const at = list.indexOf(gone)
    if (at >= 0) list.splice(at, 1)
  }

  async function keep(item: DownloadItem, rows: PlannedRow[]) {
    Object.assign(item, { size: rows.length, stored: 0 })
    const mine = stops
    const count = (end: Stored) => {
      if (mine !== stops) return
      if (end === 'stored') item.stored++
      else if (end === 'refused') item.size!--
      else stopAt(item)
    }
    // One after the other, but no row waits for the questions about those before it.
    const asked: Promise<void>[] = []
    await writeInTurn(async () => {
      for (const row of rows) {
        if (mine !== stops) return
        // Patrols and ranges have no name of their own.
        const end = await store({ ...row, name: row.name || item.title })
        if (typeof end === 'string') count(end)
        else asked.push(end.answer.then(count))
      }
    })
    await Promise.all(asked)
    if (mine !== stops) return
    if (rows.length && !item.size) drop(item)
    else item.status = '3'
  }

  async function download() {
    if (current) return
    // Entries that are queued meanwhile are fetched too.
    while (!closed && (current = list.find(({ status, size }) => status === '2' && size === undefined))) {
      const item = current
      const mine = stops
      const reply = await fetch(item)
      if (mine !== stops) continue
      if (reply?.Success) void keep(item, plan(reply.Result ?? {}))
      else Object.assign(item, { status: '1', failed: true })
    }
    current = undefined
  }

  return {
    list,
    count: computed(() => list.length),
    /** An entry that is there already starts afresh; the last one is fetched first. */
    add(items: DownloadItem[]) {
      const fresh = new Map(items.map((item) => [item.id, item]))
      // All at once: thousands may come, and each change of the list is followed on the screen.
      list.splice(0, list.length, ...[...fresh.values()].reverse(), ...list.filter(({ id }) => !fresh.has(id)))
      void download()
    },
    start(items: DownloadItem[]) {
      for (const item of items)
        if (item.status === '1') Object.assign(item, { status: '2', failed: false, size: undefined, stored: 0 })
      void download()
    },
    /** What is on its way arrives all the same. */
    pause(items: DownloadItem[]) {
      for (const item of items)
        if (item.status === '2' && item.size === undefined && item !== current) item.status = '1'
    },
    /** For the questions of `store`. One after the other: of a queue that has stopped nobody is asked any more. */
    ask(question: () => Promise<boolean>): Promise<boolean> {
      const mine = stops
      return askInTurn(async () => mine === stops && (await question()) && mine === stops)
    },
    remove: (items: DownloadItem[]) => [...items].forEach(drop),
    close: () => void (closed = true),
  }
}
