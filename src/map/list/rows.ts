/* Loads the rows beside a map, page by page. Only the response to the latest request counts. */
import { shallowReactive } from 'vue'
import type { Row } from '@/platform/types'

export interface RowsPage {
  rows: Row[]
  total: number
  /** Whether this was the last page, even if it is a full one. */
  isComplete?: boolean
}
export interface MapRows {
  readonly rows: Row[]
  readonly total: number
  readonly state: 'idle' | 'loading' | 'more' | 'end' | 'failed'
  /** Loads the list from page 1. `sameQuestion`: loads as many rows as before, and keeps the old ones until then. */
  reload(sameQuestion?: boolean): Promise<void>
  /** Loads the next page; after a failure, the failed page again. */
  next(): Promise<void>
  clear(): void
}

/** `arrived` gets the new rows, the index of the first one in the list, and whether they are only a refresh. */
export function mapRows<A extends RowsPage>(
  size: number,
  /** `undefined`: refused, or no response. */
  loadPage: (page: number) => Promise<A | undefined>,
  arrived: (answer: A, from: number, again: boolean) => void,
): MapRows {
  let requestCount = 0
  let loaded = 0
  const isLast = (answer: A) => answer.isComplete || answer.rows.length < size
  const list = shallowReactive({
    rows: [] as Row[],
    total: 0,
    state: 'idle' as MapRows['state'],

    async load(page: number, keepRows = false) {
      const ownRequest = ++requestCount
      list.state = 'loading'
      const from = page === 1 ? 0 : list.rows.length
      const minRows = keepRows ? list.rows.length : 0
      const rows: Row[] = []
      let answer: A | undefined
      do {
        answer = await loadPage(page).catch(() => undefined)
        if (ownRequest !== requestCount) return
        if (!answer) {
          if (page === 1 && !keepRows) list.rows = []
          list.state = 'failed'
          return
        }
        rows.push(...answer.rows)
        page++
      } while (rows.length < minRows && !isLast(answer))
      loaded = page - 1
      list.total = answer.total
      list.rows = [...list.rows.slice(0, from), ...rows]
      list.state = isLast(answer) ? 'end' : 'more'
      arrived({ ...answer, rows }, from, minRows > 0)
    },
    reload(sameQuestion?: boolean) {
      loaded = 0
      return list.load(1, sameQuestion)
    },
    next: () => list.load(loaded + 1, loaded === 0),
    /** A response that arrives later is ignored. */
    clear() {
      requestCount++
      loaded = 0
      Object.assign(list, { rows: [], total: 0, state: 'idle' })
    },
  })
  return list
}
