/* Merges a draft into the record as it is now. */
import type { Row } from '@/platform/types'
import { isNotMerged, merge, type FieldGroups } from '../merge'
import { copy, isBlank } from './formRecord'
import { fieldsChangedBy, type SaveProgress } from './saving'

/** Unsaved input, as a draft stores it. */
export interface DraftInput {
  /** `fields` differ from the record that was opened; `before` is what stood there. */
  fields: Row
  before?: Row
  /**
   * For a new record: fields that the form had set itself. The time of the first opening counts, so they are restored.
   */
  first?: Row
  achieved?: SaveProgress
  /**
   * The input was typed over a copy of another record. Only fields with a `before` can be compared with this record.
   */
  copied?: true
  /** The record was deleted on the server. */
  gone?: boolean
}
/**
 * Asks whose values stay where a colleague has changed the same fields. Returns the fields that keep the user's input.
 * `undefined`: the user has not chosen.
 */
export type ChooseValues = (
  clashes: string[][],
  mine: Row,
  serverVersion: Row,
  baseVersion: Row,
) => Promise<Row | undefined>

/** `record`: the record as the form has just opened it. */
export function applyDraft(
  { fields, before: known = {}, first, achieved }: DraftInput,
  record: Row,
  together: FieldGroups,
) {
  const current = copy(record)
  function valueBefore(field: string) {
    if (field in known) return known[field]
    // A field that is empty on the server was not changed there: the server may have created the record without it.
    return first && !isBlank(current[field]) ? first[field] : current[field]
  }
  const before = Object.fromEntries(Object.keys(fields).map((field) => [field, valueBefore(field)]))
  const [mine, baseVersion] = [fields, before].map((of) => ({ ...current, ...of })) as [Row, Row]
  const tried = (achieved?.tries ?? []).map(fieldsChangedBy)
  const { record: merged, clashes } = merge(mine, baseVersion, current, together, tried)
  // The merge leaves out record keys and stamps: take them from the draft.
  const rest = Object.keys(fields).filter(isNotMerged)
  for (const field of rest) merged[field] = mine[field]
  return { merged, clashes, ask: (choose: ChooseValues) => choose(clashes, mine, current, baseVersion) }
}
