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
  selectedRows: Map<unknown, T>
  toggleRow: (row: T) => void
  /**
   * Passes the selected rows to `selection.onSelected`, in the order of the list. Rows that are no longer in the list
   * come first.
   */
  passOnSelection: () => void
  /** Loads the list again from page 1. */
  restart: () => Promise<void>
}

/**
 * Creates the list of a page. If the table has `title`, this function also keeps the title of the page up to date. If
 * the table has `selection`, the button in the title bar passes on the selected rows.
 */
export function useList<T = Row, Q extends object = Row>(table: ListTable<T, Q>): TableList<T, Q> {
  const page = usePage()
  const list = usePagedList<T, Q>(table, (table.filter ?? {}) as Q)
  const { title, selection } = table
  if (title)
    watch(
      () => list.state,
      (state) => (state === 'more' || state === 'end') && page.setTitle(title(list.total)),
    )

  const selectedRows = shallowReactive(new Map<unknown, T>())
  watch(
    () => list.restartCount,
    () => selection?.staysAfterReload || selectedRows.clear(),
  )
  function toggleRow(row: T) {
    const key = selection!.key(row)
    if (selectedRows.delete(key)) return
    if (selection!.onlyOne) selectedRows.clear()
    selectedRows.set(key, row)
  }
  function passOnSelection() {
    const keys = list.rows.map((row) => selection!.key(row))
    const inOrder = [...selectedRows].sort(([a], [b]) => keys.indexOf(a) - keys.indexOf(b))
    selection!.onSelected(inOrder.map(([, row]) => row))
  }
  if (selection) page.onTitleButton(passOnSelection)

  return { table, list, selectedRows, toggleRow, passOnSelection, restart: () => list.restart() }
}
