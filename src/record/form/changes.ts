import type { Row } from '@/platform/types'

const text = (value: unknown) =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '')
/** What a form changed; a field that was emptied again and one that never was there are the same. */
export const changes = (record: Row, opened: Row): Row =>
  Object.fromEntries(Object.entries(record).filter(([field, value]) => text(value) !== text(opened[field])))
