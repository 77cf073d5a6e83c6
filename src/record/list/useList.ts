import { shallowReactive, watch } from 'vue'
import type { List } from '@/components/list/pagedList'
import { usePagedList } from '@/components/list/usePagedList'
import { usePage } from '@/platform/pages'
import type { Row } from '@/platform/types'
import type { ListTable } from './table'

export interface TableList<T, Q extends object> {
  table: ListTable<T, Q>
  list: List<Q, T>
  /** The selected rows. The map key is the key of the row. */
  marked: Map<unknown, T>
  mark: (row: T) => void
  /**
   * Passes the selected rows to `choose.onSelected`, in the order of the list. Rows that are no longer in the list come
   * first.
   */
  hand: () => void
  /** Loads the list again from page 1. */
  restart: () => Promise<void>
}

/**
 * Creates the list of a page. If the table has `title`, this function also keeps the title of the page up to date. If
 * the table has `choose`, the button in the title bar passes on the selected rows.
 */
export function useList<T = Row, Q extends object = Row>(table: ListTable<T, Q>): TableList<T, Q> {
  const page = usePage()
  const list = usePagedList<T, Q>(table, (table.filter ?? {}) as Q)
  const { title, choose } = table
  if (title)
    watch(
      () => list.state,
      (state) => (state === 'more' || state === 'end') && page.setTitle(title(list.total)),
    )

  const marked = shallowReactive(new Map<unknown, T>())
  watch(
    () => list.restartCount,
    () => choose?.lasting || marked.clear(),
  )
  function mark(row: T) {
    const key = choose!.key(row)
    if (marked.delete(key)) return
    if (choose!.one) marked.clear()
    marked.set(key, row)
  }
  function hand() {
    const keys = list.rows.map((row) => choose!.key(row))
    const inOrder = [...marked].sort(([a], [b]) => keys.indexOf(a) - keys.indexOf(b))
    choose!.onSelected(inOrder.map(([, row]) => row))
  }
  if (choose) page.onTitleButton(hand)

  return { table, list, marked, mark, hand, restart: () => list.restart() }
}
