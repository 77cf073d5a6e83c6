import { storage } from '@/platform/storage'
import type { Page, Row } from '@/platform/types'

/** Leaves the marked rows where the page that asked looks for them. */
export const handOver = (page: Page) => (rows: Row[]) => {
  storage.set(
    page.query.type ?? '',
    rows.map((row) => ({ ...row, selected: true })),
  )
  page.back()
}
