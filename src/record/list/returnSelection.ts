import { storage } from '@/platform/storage'
import type { Page, Row } from '@/platform/types'

/**
 * Returns a function that passes the selected rows of a list to the form that asked for them, and closes the page. The
 * form reads the rows from `storage`, under the key in the query. Only the keys in `places` are allowed, because the
 * query may come from outside the app.
 */
export const returnSelectionToForm = (page: Page, places: string[]) => (rows: Row[]) => {
  const { type = '' } = page.query
  if (places.includes(type))
    storage.set(
      type,
      rows.map((row) => ({ ...row, selected: true })),
    )
  page.back()
}
