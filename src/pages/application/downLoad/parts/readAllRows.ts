/* Reads all rows of a paged list. */
import type { ListResult } from '@/common/types'

/** Number of rows in a page. Large pages need fewer requests: a province has thousands of rows. */
const PAGE_SIZE = 200

/**
 * Returns the rows of all pages. `load` reads one page, and gets the number of rows that were read before it.
 * `undefined`: `load` has returned `undefined` for a page.
 */
export async function readAllRows<T>(
  load: (page: number, size: number, loaded: number) => Promise<ListResult<T> | undefined>,
  keyOf: (row: T) => string,
): Promise<T[] | undefined> {
  const found = new Map<string, T>()
  // Rows may be added, deleted or moved meanwhile. If rows are missing or the total changes, read all pages once more.
  for (let again = 0; again < 2; again++) {
    const totals = new Set<number>()
    for (let page = 1, read = 0; ; page++) {
      const reply = await load(page, PAGE_SIZE, found.size)
      if (!reply) return undefined
      const rows = reply.rows ?? []
      const total = Number(reply.total) || 0
      totals.add(total)
      read += rows.length
      for (const row of rows) found.set(keyOf(row), row)
      // Some servers send shorter pages than requested, so a short page is not the end.
      if (!rows.length || (total && read >= total)) break
    }
    if (totals.size === 1 && found.size >= Math.max(...totals)) break
  }
  return [...found.values()]
}
