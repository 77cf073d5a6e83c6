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
  let loadedPages = 0
  let activeFilter: Q
  /** Counts the loads. Only the response to the latest load is used. */
  let latestLoad = 0
  /** Whether the next load has to replace all rows that the list already shows. */
  let needsReload = false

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
      needsReload = false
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
      // If the first page is still loading, request it again: the list has nothing else to reload.
      needsReload = loadedPages > 0
      await load()
    },
  })

  async function load(): Promise<void> {
    const thisLoad = ++latestLoad
    // Use a single request to reload all pages that the list already shows.
    const pages = needsReload ? loadedPages : 1
    const page = needsReload ? 1 : loadedPages + 1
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
    loadedPages = needsReload ? pages : page
    needsReload = false
    // If a colleague has saved a record since the previous page was loaded, this page begins with rows that are already
    // listed. Compare raw rows: Vue's proxies make this slow in a long list.
    const listed = new Set(page === 1 ? [] : toRaw(list.rows).map((row) => JSON.stringify(row)))
    const newRows = rows.filter((row) => !listed.has(JSON.stringify(row)))
    if (page === 1) list.rows = reactive<unknown[]>(newRows) as T[]
    else list.rows.push(...newRows)
    list.total = Number(reply.total) || 0
    // Rows that were left out count, too. Otherwise the list would request a repeated last page for ever.
    const loaded = source.totalCounts === 'pages' ? loadedPages : Math.max(list.rows.length, loadedPages * size)
    const isComplete = list.total ? loaded >= list.total : !newRows.length
    list.state = isWhole || rows.length < size * pages || isComplete ? 'end' : 'more'
  }

  return list
}
