/* All rows of a paged list, without showing them. */
import type { Listed } from '@/common/types'

/** A province has thousands of rows. */
const SIZE = 200

/** `load` is told how many rows have come so far; nothing from it ends the reading with nothing. */
export async function readAll<T>(
  load: (page: number, size: number, come: number) => Promise<Listed<T> | undefined>,
  keyOf: (row: T) => string,
): Promise<T[] | undefined> {
  const found = new Map<string, T>()
  // A row that changes its place meanwhile may be passed over: then the pages are read once more.
  for (let again = 0; again < 2; again++) {
    const totals = new Set<number>()
    for (let page = 1, read = 0; ; page++) {
      const reply = await load(page, SIZE, found.size)
      if (!reply) return undefined
      const rows = reply.rows ?? []
      const total = Number(reply.total) || 0
      totals.add(total)
      read += rows.length
      for (const row of rows) found.set(keyOf(row), row)
      // Some servers send shorter pages than they were asked for.
      if (!rows.length || (total && read >= total)) break
    }
    if (totals.size === 1 && found.size >= Math.max(...totals)) break
  }
  return [...found.values()]
}
