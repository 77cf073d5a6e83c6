/* Records that came from elsewhere and are only looked at: risk surveys, write-offs, quick reports. */
import type { Read } from '../recordByKey'
import { dict } from '@/record/codes'
import { named, type Settings, type ViewRow, type ViewTable } from '@/record/view/table'

export interface RiskView extends ViewTable {
  read: Read
  /** Some tables send a record with a refusal, which counts all the same; this one's does not. */
  onlySuccess?: true
}

/** One code of the server's list; several show nothing. */
export const code = (label: string, field: string, list: string, more: Settings = {}): ViewRow =>
  named(label, field, dict(list), { whole: true, ...more })
