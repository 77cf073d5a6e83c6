/* Loads the rows of a list beside a map, page by page. Uses only the response to the latest request. */
import { shallowReactive } from 'vue'
import type { Row } from '@/platform/types'

export interface RowsPage {
  rows: Row[]
  total: number
  /** Whether this is the last page. Without this field, a page with fewer rows than the page size is the last page. */
  isComplete?: boolean
}
export interface PagedRows {
  readonly rows: Row[]
  readonly total: number
  readonly state: 'idle' | 'loading' | 'more' | 'end' | 'failed'
  /** 0: a reload has not succeeded yet. If there are rows, they are older than this reload. */
  readonly loadedPages: number
  /** Loads the list from its first page. `keepRows`: shows the old rows until as many new rows, or all, are loaded. */
  reload(keepRows?: boolean): Promise<void>
  /** Loads the next page. If the last request failed, repeats it instead. */
  next(): Promise<void>
  clear(): void
}

/**
 * Creates a list. `onRows` is called with the new rows, the index of the first new row in the list, and whether the
 * list has kept its old rows during the request.
 */
export function createPagedRows<A extends RowsPage>(
  pageSize: number,
  /** Returns `undefined` if the server refused the request or did not respond. */
  loadPage: (page: number) => Promise<A | undefined>,
  onRows: (result: A, from: number, isRefresh: boolean) => void,
): PagedRows {
  let requestCount = 0
  const isLast = (result: A) => result.isComplete || result.rows.length < pageSize
  const list = shallowReactive({
    rows: [] as Row[],
    total: 0,
    state: 'idle' as PagedRows['state'],
    loadedPages: 0,

    async load(page: number, keepRows = false) {
      const ownRequest = ++requestCount
      list.state = 'loading'
      const from = page === 1 ? 0 : list.rows.length
      const minRows = keepRows ? list.rows.length : 0
      const rows: Row[] = []
      let result: A | undefined
      do {
        result = await loadPage(page).catch(() => undefined)
        if (ownRequest !== requestCount) return
        if (!result) {
          if (page === 1 && !keepRows) list.rows = []
          list.state = 'failed'
          return
        }
        rows.push(...result.rows)
        page++
      } while (rows.length < minRows && !isLast(result))
      list.loadedPages = page - 1
      list.total = result.total
      list.rows = [...list.rows.slice(0, from), ...rows]
      list.state = isLast(result) ? 'end' : 'more'
      onRows({ ...result, rows }, from, minRows > 0)
    },
    reload(keepRows?: boolean) {
      list.loadedPages = 0
      return list.load(1, keepRows)
    },
    next: () => list.load(list.loadedPages + 1, list.loadedPages === 0),
    /** Empties the list. Ignores the response to a request that is still running. */
    clear() {
      requestCount++
      Object.assign(list, { rows: [], total: 0, state: 'idle', loadedPages: 0 })
    },
  })
  return list
}
