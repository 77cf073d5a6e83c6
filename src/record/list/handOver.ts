import { storage } from '@/platform/storage'
import type { Page, Row } from '@/platform/types'

/**
 * Leaves the marked rows of a list where the form that asked looks for them: under the name in the query. Only these
 * places of the store can be written from outside.
 */
export const handOver = (page: Page, places: string[]) => (rows: Row[]) => {
  const { type = '' } = page.query
  if (places.includes(type))
    storage.set(
      type,
      rows.map((row) => ({ ...row, selected: true })),
    )
  page.back()
}
