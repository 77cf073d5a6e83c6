/* The view table for risk surveys, and `codeRow`, which the views of write-offs and quick reports use, too. */
import type { ReadRecordCall } from '../recordByKey'
import { dict } from '@/record/codes'
import { named, type Settings, type ViewRow, type ViewTable } from '@/record/view/table'

export interface RiskViewTable extends ViewTable {
  read: ReadRecordCall
  /**
   * Ignores a record in a response with `Success: false`. By default the record is shown, because some calls send valid
   * records in such a response.
   */
  onlySuccess?: true
}

/**
 * A row that shows the name of a code from a dictionary of the server. If the value contains several codes, the row
 * shows nothing.
 */
export const codeRow = (label: string, field: string, list: string, more: Settings = {}): ViewRow =>
  named(label, field, dict(list), { isSingleCode: true, ...more })
