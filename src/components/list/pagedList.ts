import { reactive, shallowReactive, toRaw } from 'vue'
import { util } from '@/common/script/util'
import type { ListSource, PagedList } from '@/common/types'

export interface List<Q, T> extends PagedList<Q, T> {
  /** Number of restarts. The component that draws the list scrolls to its top when this changes. */
  readonly restartCount: number
  /**
   * Reloads the listed rows, which stay visible meanwhile. `gone`: a row that the user has deleted. It disappears
   * before the reload.
   */
  refresh(gone?: T): Promise<void>
}

/** Trims the texts of a filter: keyboards and copied names add blanks, and with them the search would find nothing. */
const trimmed = <Q extends object>(filter: Q) =>
  Object.fromEntries(
    Object.entries(filter).map(([field, value]) => [field, typeof value === 'string' ? value.trim() : value]),
  ) as Q

/** Loads a list page by page. Does not depend on any component, so that it can be tested alone. */
export function createPagedList<Q extends object, T>(source: ListSource<Q, T>, filter: Q): List<Q, T> {
  const isWhole = source.size === 'whole'
  const size = source.size === 'whole' ? 0 : (source.size ?? 10)
  /** Number of pages that the list shows. */
  let loadedPages = 0
  /** The next request: `pages` pages, beginning with `page`. After a failure, it is sent again. */
  let nextRequest = { page: 1, pages: 1 }
  let activeFilter: Q
  /** Counts the loads. Only the response to the latest load is used. */
  let latestLoad = 0

  const list = shallowReactive({
    rows: reactive<unknown[]>([]) as T[],
    total: 0,
    state: 'loading' as PagedList<Q, T>['state'],
    refusal: '',
    filter: reactive(filter) as Q,
    restartCount: 0,

    async restart() {
      list.restartCount++
      loadedPages = 0
      nextRequest = { page: 1, pages: 1 }
      // Copy the filter: what the user types from now on belongs to the next search, not to the next page of the
      // current search.
      activeFilter = trimmed(util.deepCopy(toRaw(list.filter)))
      if (!source.keepRows) list.rows = reactive<unknown[]>([]) as T[]
      await load()
    },

    async next() {
      if (list.restartCount && (list.state === 'more' || list.state === 'failed')) await load()
    },

    async refresh(gone?: T) {
      // Compare by content: a reload may have replaced the row object since the user tapped it.
      const at = gone ? list.rows.findIndex((row) => JSON.stringify(row) === JSON.stringify(gone)) : -1
      if (at >= 0) list.rows.splice(at, 1)
      if (!list.restartCount) return list.restart()
      // Use a single request to reload all pages that the list shows. If the first page is still loading, request it
      // again.
      nextRequest = { page: 1, pages: Math.max(loadedPages, 1) }
      await load()
    },
  })

  async function load(): Promise<void> {
    const thisLoad = ++latestLoad
    const { page, pages } = nextRequest
    list.state = 'loading'
    let reply: Awaited<ReturnType<typeof source.load>>
    let rows: T[] | undefined
    try {
      reply = await source.load({ page, size: size * pages, filter: activeFilter })
      // Some servers send `null` for an empty list.
      if (reply?.refused === undefined) rows = reply && [...(reply.rows ?? [])]
    } catch (error) {
      // Treat an exception as a failure: a list that stays in the state 'loading' would never recover.
      util.error(error)
    }
    if (thisLoad !== latestLoad) return
    list.refusal = reply?.refused ?? ''
    if (!reply || !rows) {
      list.state = 'failed'
      return
    }
    loadedPages = page + pages - 1
    nextRequest = { page: loadedPages + 1, pages: 1 }
    const newRows = page === 1 ? rows : withoutListed(rows)
    if (page === 1) list.rows = reactive<unknown[]>(newRows) as T[]
    else list.rows.push(...newRows)
    list.total = Number(reply.total) || 0
    const isLastPage = isWhole || rows.length < size * pages || isComplete(newRows.length)
    list.state = isLastPage ? 'end' : 'more'
  }
  /**
   * If a colleague has saved a record since the previous page was loaded, the next page begins with rows that are already
   * listed. Returns the other rows.
   */
  function withoutListed(rows: T[]): T[] {
    // Compare raw rows: Vue's proxies make this slow in a long list.
    const listed = new Set(toRaw(list.rows).map((row) => JSON.stringify(row)))
    return rows.filter((row) => !listed.has(JSON.stringify(row)))
  }
  /** Whether the list has all rows. `newCount`: how many rows the last request has added. */
  function isComplete(newCount: number): boolean {
    if (!list.total) return !newCount
    if (source.totalCounts === 'pages') return loadedPages >= list.total
    // Rows that were left out count, too. Otherwise the list would request a repeated last page for ever.
    return Math.max(list.rows.length, loadedPages * size) >= list.total
  }

  return list
}
