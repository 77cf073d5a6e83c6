import { reactive, watch } from 'vue'
import type { List } from '@/components/list/pagedList'
import { usePagedList } from '@/components/list/usePagedList'
import { usePage } from '@/platform/pages'
import type { Row } from '@/platform/types'
import type { ListTable } from './table'

export interface TableList<T, Q extends object> {
  table: ListTable<T, Q>
  list: List<Q, T>
  /** Keys of the marked rows. */
  marked: Set<unknown>
  mark: (row: T) => void
  /** Hands the marked rows over. */
  hand: () => void
  /** Page 1 again. */
  restart: () => Promise<void>
}

/** The list of a page; what its title bar does for it included. */
export function useList<T = Row, Q extends object = Row>(table: ListTable<T, Q>): TableList<T, Q> {
  const page = usePage()
  const list = usePagedList<T, Q>(table, (table.filter ?? {}) as Q)
  const { title, choose } = table
  if (title)
    watch(
      () => list.state,
      (state) => (state === 'more' || state === 'end') && page.setTitle(title(list.total)),
    )

  // Rows marked on one page of the list, or under one search, stay marked.
  const marked = reactive(new Set<unknown>(choose?.chosen))
  const rows = new Map<unknown, T>()
  function mark(row: T) {
    const key = choose!.key(row)
    if (marked.delete(key)) return
    if (choose!.one) marked.clear()
    marked.add(key)
    rows.set(key, row)
  }
  function hand() {
    if (!choose) return
    for (const row of list.rows) rows.set(choose.key(row), row)
    const chosen = [...marked].flatMap((key) => (rows.has(key) ? [rows.get(key)!] : []))
    if (chosen.length || !choose.none) choose.hand(chosen)
    else page.toast(choose.none)
  }
  if (choose) page.onTitleButton(hand)

  return { table, list, marked, mark, hand, restart: () => list.restart() }
}
