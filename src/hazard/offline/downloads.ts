/* Download manager: a queue that fetches its entries one after the other. */
import { computed, reactive } from 'vue'
import type { HazardResult } from '@/common/types'
import type { DownloadedRecords } from '@/common/hazard/downloadApi'
import { makeQueue } from '@/platform/queue'
import { localRowsFromServerData, type DownloadedRow } from './downloadedRows'

export interface DownloadItem {
  /** Key of the task, or code of the point. */
  id: string
  title: string
  DISASTRETYPE: string
  /** For a task: 巡排查 (patrol) or 核查 (check). */
  category?: string
  /** 'storing': the phone writes the rows, or waits for the user's answers about them. 'stopped': the user can restart it. */
  state: 'queued' | 'fetching' | 'storing' | 'complete' | 'stopped' | 'failed'
  check: boolean
  /** Number of rows, once it is known. Rows that the phone does not store are not counted. */
  size?: number
  /** Number of rows that are stored on the phone. */
  stored: number
}
export const createDownloadItem = (
  given: Pick<DownloadItem, 'id' | 'title' | 'DISASTRETYPE' | 'category'>,
): DownloadItem => ({
  ...given,
  state: 'queued',
  check: false,
  stored: 0,
})

/**
 * 'codeTaken': the row was not written, because the phone has pending changes to a point with the same code but another
 * key. They have to be uploaded first.
 */
export type StoreResult = 'stored' | 'refused' | 'codeTaken' | 'failed'
/**
 * Writes a row. If the row would replace a local row that has other values, the user is asked first. `answer` then
 * resolves after the user has answered and the row is written.
 */
export type DownloadedRowWriter = (row: DownloadedRow) => Promise<StoreResult | { answer: Promise<StoreResult> }>

/** Progress of a download in percent. Returns 100 only if the download is complete. */
export const getDownloadPercent = ({ state, stored, size }: DownloadItem): number =>
  state === 'complete' ? 100 : Math.min(99, Math.round((stored / (size || 1)) * 100))

export function createDownloadQueue(
  fetch: (item: DownloadItem) => Promise<HazardResult<DownloadedRecords> | undefined>,
  store: DownloadedRowWriter,
  /** Tells the user that rows of an entry have a taken code. Called once for each entry. */
  showCodeTaken: (item: DownloadItem) => unknown,
) {
  const list = reactive<DownloadItem[]>([])
  /** The entry for which the queue waits for a response. The user may have restarted the entry since the request. */
  let current: DownloadItem | undefined
  let isClosed = false
  /** Counts how often the queue has stopped. */
  let stopCount = 0
  /** Returns a function that tells whether the queue has stopped since. Then the work must not write or ask anything. */
  const watchForStop = () => {
    const stopsBefore = stopCount
    return () => stopsBefore !== stopCount
  }
  /**
   * Writes one entry at a time. So if the phone runs out of space, the later entries have not been started, and the
   * earlier entries are complete, except for rows that wait for an answer of the user.
   */
  const writeInTurn = makeQueue()
  const askInTurn = makeQueue()

  /**
   * Stops the whole queue when a row can't be stored. The phone is probably full, so it could not store other rows
   * either.
   */
  function stopQueue(item: DownloadItem) {
    stopCount++
    for (const entry of list) if (['queued', 'fetching', 'storing'].includes(entry.state)) entry.state = 'stopped'
    item.state = 'failed'
  }

  const removeEntry = (item: DownloadItem) => {
    const index = list.indexOf(item)
    if (index >= 0) list.splice(index, 1)
  }

  async function storeRows(item: DownloadItem, rows: DownloadedRow[]) {
    Object.assign(item, { state: 'storing', size: rows.length, stored: 0 })
    const isStopped = watchForStop()
    let isCodeTaken = false
    const countRow = (outcome: StoreResult) => {
      if (isStopped()) return
      isCodeTaken ||= outcome === 'codeTaken'
      if (outcome === 'stored') item.stored++
      else if (outcome === 'failed') stopQueue(item)
      else item.size!--
    }
    // Write the rows one after the other, but don't wait for the user's answers about earlier rows.
    const answers: Promise<void>[] = []
    await writeInTurn(async () => {
      for (const row of rows) {
        if (isStopped()) return
        // The question about overwriting a row shows its name. Patrols and ranges have no name, so use the title of the
        // entry.
        const outcome = await store({ ...row, name: row.name || item.title })
        if (typeof outcome === 'string') countRow(outcome)
        else answers.push(outcome.answer.then(countRow))
      }
    })
    await Promise.all(answers)
    // Until the user has read the message, the entry is not complete: a restart of the app downloads it again.
    if (isCodeTaken) await showCodeTaken(item)
    if (isStopped()) return
    if (rows.length && !item.size) removeEntry(item)
    else item.state = 'complete'
  }

  async function download() {
    if (current) return
    // The loop also finds entries that are added while it runs.
    while (!isClosed && (current = list.find(({ state }) => state === 'queued'))) {
      const item = current
      item.state = 'fetching'
      const isStopped = watchForStop()
      const reply = await fetch(item)
      if (isStopped()) continue
      if (reply?.Success) void storeRows(item, localRowsFromServerData(reply.Result ?? {}))
      else item.state = 'failed'
    }
    current = undefined
  }

  return {
    list,
    count: computed(() => list.length),
    /**
     * Adds entries to the queue. An entry that is already in the queue is restarted. The last added entry is fetched
     * first.
     */
    add(items: DownloadItem[]) {
      const fresh = new Map(items.map((item) => [item.id, item]))
      // Change the list only once: it may get thousands of entries, and each change updates the screen.
      list.splice(0, list.length, ...[...fresh.values()].reverse(), ...list.filter(({ id }) => !fresh.has(id)))
      void download()
    },
    start(items: DownloadItem[]) {
      for (const item of items)
        if (item.state === 'stopped' || item.state === 'failed')
          Object.assign(item, { state: 'queued', size: undefined, stored: 0 })
      void download()
    },
    /** Pauses entries that are waiting in the queue. The entry that is being fetched continues. */
    pause(items: DownloadItem[]) {
      for (const item of items) if (item.state === 'queued' && item !== current) item.state = 'stopped'
    },
    /**
     * Asks the questions of `store` one after the other. After the queue has stopped, the remaining questions are not
     * shown, and their answer is `false`.
     */
    ask(question: () => Promise<boolean>): Promise<boolean> {
      const isStopped = watchForStop()
      return askInTurn(async () => !isStopped() && (await question()) && !isStopped())
    },
    remove: (items: DownloadItem[]) => [...items].forEach(removeEntry),
    close: () => void (isClosed = true),
  }
}
