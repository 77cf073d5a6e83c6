import type { Row } from '@/platform/types'

const text = (value: unknown) =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '')
/** Returns the fields of `record` that differ from `opened`. An empty field equals a missing field. */
export const changedFieldValues = (record: Row, opened: Row): Row =>
  Object.fromEntries(Object.entries(record).filter(([field, value]) => text(value) !== text(opened[field])))
