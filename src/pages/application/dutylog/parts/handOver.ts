import { storage } from '@/platform/storage'
import type { Page, Row } from '@/platform/types'

/** Where a log looks for what was chosen. No other place of the store can be written from outside. */
const PLACES = ['DUTYNAME', 'PERSONJJ', 'PERSONJB', 'RBJS_text']

/** Leaves the marked rows where the page that asked looks for them. */
export const handOver = (page: Page) => (rows: Row[]) => {
  const { type = '' } = page.query
  if (PLACES.includes(type))
    storage.set(
      type,
      rows.map((row) => ({ ...row, selected: true })),
    )
  page.back()
}
