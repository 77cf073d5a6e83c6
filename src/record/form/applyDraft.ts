/* Merges a draft into the record as it is now. */
import type { Row } from '@/platform/types'
import { isIgnoredByMerge, merge, type FieldGroups } from '../merge'
import { copyAsJson, isBlank } from './formRecord'
import { fieldsChangedByAttempt, type SaveProgress } from './saving'

/** Unsaved input, as a draft stores it. */
export interface DraftInput {
  /**
   * `fields`: input that differs from the opened record. `before`: the values that an existing record had in these
   * fields.
   */
  fields: Row
  before?: Row
  /**
   * For a new record: values that the form had set itself, such as the time of its first opening. They are restored
   * with the draft.
   */
  first?: Row
  /** Progress of a save that has not succeeded, so that the next save can continue it. */
  achieved?: SaveProgress
  /** The new record was started as a copy of another record, so `first` does not contain the values of all fields. */
  copied?: true
  /** The record was deleted on the server. */
  gone?: boolean
}
/**
 * Asks the user which values to keep in fields that a colleague has changed, too. Returns the fields in which the user
 * keeps their own value, with these values. `undefined`: the user has closed the page instead.
 */
export type ChooseValues = (
  clashes: string[][],
  mine: Row,
  serverVersion: Row,
  baseVersion: Row,
) => Promise<Row | undefined>

/** Merges a draft into `record`, which the form has just opened. */
export function applyDraft(
  { fields, before: known = {}, first, achieved }: DraftInput,
  record: Row,
  together: FieldGroups,
) {
  const current = copyAsJson(record)
  function valueBefore(field: string) {
    if (field in known) return known[field]
    // If a field is empty on the server, use the draft's value without asking the user: the server may have created the
    // record without this field.
    return first && !isBlank(current[field]) ? first[field] : current[field]
  }
  const before = Object.fromEntries(Object.keys(fields).map((field) => [field, valueBefore(field)]))
  const [mine, baseVersion] = [fields, before].map((of) => ({ ...current, ...of })) as [Row, Row]
  const tried = (achieved?.tries ?? []).map(fieldsChangedByAttempt)
  const { record: merged, clashes } = merge(mine, baseVersion, current, together, tried)
  // The merge ignores record keys and the times of changes: take them from the draft.
  const rest = Object.keys(fields).filter(isIgnoredByMerge)
  for (const field of rest) merged[field] = mine[field]
  return { merged, clashes, ask: (choose: ChooseValues) => choose(clashes, mine, current, baseVersion) }
}
