/*
 * The input of a form that is not saved yet: what the draft stores of it, and how it is restored. Besides the input
 * (`fields`), a draft contains what was in the record before the user typed:
 * - `before`: the values of an existing record. `gone`: this record was deleted on the server.
 * - `first`: the values that the form had set itself in a new record. `copied`: this record was started as a copy of
 *   another one, and `first` lacks the copied values.
 *
 * `situationOf` finds out what has happened to the record since then. The first row that applies counts:
 *
 * | record opens as        | draft contains           | because                                   | situation       |
 * | ---------------------- | ------------------------ | ----------------------------------------- | --------------- |
 * | existing               | `before`                 | the user has changed this existing record | 'mergeable'     |
 * | existing               | `first` without `copied` | the new record was saved since then       | 'mergeable'     |
 * | existing               | anything else            | the draft lacks values for a merge        | 'not mergeable' |
 * | new, from a local copy | anything                 | the record was opened offline             | 'local copy'    |
 * | new                    | `before` or `gone`       | the existing record was deleted           | 'deleted'       |
 * | new                    | neither                  | the new record was never saved            | 'new'           |
 */
import type { Row } from '@/platform/types'
import { pickFieldsWithGroups, type FieldGroups } from '../merge'
import { applyDraft, type ChooseValues, type DraftInput } from './applyDraft'
import { changedFieldValues } from './changedFields'
import { isBlank, type FormRecord } from './formRecord'
import { emptyProgress, hasProgress } from './saving'
import type { OpenedForm } from './store'

/** Whether this is a new record that was started offline as a copy of a record on the phone. */
const isLocalCopy = ({ copiedFrom, onPhone }: OpenedForm): boolean => !!copiedFrom && !!onPhone

type Situation = 'mergeable' | 'not mergeable' | 'new' | 'deleted' | 'local copy'
/** Returns the situation in which the draft is restored: see the table above. */
function situationOf(draft: DraftInput, opened: OpenedForm): Situation {
  if (!opened.isNew) {
    const baseValues = draft.before ?? (draft.copied ? undefined : draft.first)
    return baseValues ? 'mergeable' : 'not mergeable'
  }
  if (isLocalCopy(opened)) return 'local copy'
  return draft.before || draft.gone ? 'deleted' : 'new'
}

/** Makes missing fields `null`, because JSON drops `undefined`. */
const withNulls = (row: Row): Row =>
  Object.fromEntries(Object.entries(row).map(([field, value]) => [field, value ?? null]))
/** For a form with several records: returns the fields that contain their record keys. */
const recordKeysIn = (row: Row = {}): Row =>
  Object.fromEntries(Object.entries(row).filter(([field, key]) => field.endsWith('.GUID') && !isBlank(key)))

export function createDraftInput(formRecord: FormRecord, fieldGroups: FieldGroups) {
  const { record, opened, isGone } = formRecord
  let progress = emptyProgress()
  /** `before` of the restored draft. Drafts that are stored later take values from it. */
  let restoredBefore: Row | undefined

  // ---- what is not saved yet
  /**
   * Returns the fields that differ from the opened record, and the fields for which an unconfirmed save has sent
   * another value: the server may have stored that value.
   */
  function unsavedFields(): Row {
    const sentFields = progress.tries.flatMap(({ typed }) => Object.keys(changedFieldValues(typed, record)))
    return {
      ...Object.fromEntries(sentFields.map((field) => [field, record[field]])),
      ...changedFieldValues(record, formRecord.unchangedRecord),
    }
  }
  /** Sets the fields with input back to their opened or last saved values. `accepts`: only these fields. */
  function undoInput(accepts: (field: string) => boolean): void {
    for (const field of Object.keys(unsavedFields()).filter(accepts))
      record[field] = formRecord.unchangedRecord[field] ?? ''
  }

  // ---- what the draft stores
  /** Returns the input in a new record, without copied values: the original may change before the record is saved. */
  function inputAndPresetValues(): { fields: Row; first: Row; copied?: true } {
    const { unchangedRecord: base } = formRecord
    const { copiedFrom } = opened.value
    if (!copiedFrom) return { fields: unsavedFields(), first: { ...base } }
    const fields = pickFieldsWithGroups(Object.keys(unsavedFields()), record, base, fieldGroups)
    return { fields, first: changedFieldValues(base, copiedFrom), copied: true }
  }
  /** Returns the input in an existing record. `before` also contains the record keys, which `isPartDeleted` needs. */
  function inputAndValuesBefore(): { fields: Row; before: Row } {
    const { unchangedRecord: base } = formRecord
    const changedFields = Object.keys(unsavedFields())
    const before = withNulls(pickFieldsWithGroups(changedFields, base, base, fieldGroups))
    return {
      fields: pickFieldsWithGroups(changedFields, record, base, fieldGroups),
      before: { ...before, ...recordKeysIn(base), ...recordKeysIn(restoredBefore) },
    }
  }
  /** Returns the input to store in the draft. `undefined`: everything is saved. */
  function unsavedInput(): DraftInput | undefined {
    if (!Object.keys(unsavedFields()).length && !hasProgress(progress)) return undefined
    // A deleted record can open as a new one (`isGone`). Its draft is still stored like that of an existing record.
    const isNew = opened.value.isNew && !isGone.value
    const input: DraftInput = isNew ? inputAndPresetValues() : inputAndValuesBefore()
    // Offline, some existing records can't be read, so their draft was restored into a new copy. Keep the draft's
    // `before`, to merge the input with the existing record online.
    if (isLocalCopy(opened.value) && restoredBefore) {
      input.first = undefined
      input.before = restoredBefore
    }
    input.achieved = hasProgress(progress) ? progress : undefined
    if (isGone.value) input.gone = true
    return input
  }

  // ---- restoring a draft
  /**
   * For an existing record that consists of several records: whether one of them was deleted after the user had typed
   * the draft.
   */
  const isPartDeleted = ({ before }: DraftInput): boolean =>
    !opened.value.isNew && Object.keys(recordKeysIn(before)).some((field) => isBlank(record[field]))
  /**
   * The form has just set some values itself, such as the current time. Replaces them with the values that it set when
   * the user started the draft (`first`).
   */
  function restorePresetValues(first: Row = {}): void {
    const { copiedFrom = {} } = opened.value
    const presetValues = Object.entries(first).filter(([field, value]) => !isBlank(value) && isBlank(copiedFrom[field]))
    formRecord.presetFields(Object.fromEntries(presetValues))
  }
  function restoreIntoNewRecord({ fields, first, achieved }: DraftInput): void {
    restorePresetValues(first)
    progress = achieved ?? emptyProgress()
    Object.assign(record, fields)
  }
  /** `fields`: the part of the draft's input that the record does not have yet. */
  function restoreIntoExistingRecord({ achieved }: DraftInput, fields: Row): void {
    progress = achieved ?? emptyProgress()
    Object.assign(record, fields)
    // If a field is not restored, the record already has the value that the user wants. Remove the field from the
    // unconfirmed saves, too: otherwise `unsavedFields` could count it as input again.
    for (const attempt of progress.tries)
      attempt.typed = Object.fromEntries(Object.entries(attempt.typed).filter(([field]) => field in fields))
  }
  /**
   * Restores a draft into the opened record. If a colleague has changed fields that the draft contains, `choose` asks
   * the user which values to keep. `false`: the user has closed the page instead, and the input is not restored.
   */
  async function restore(draft: DraftInput, choose?: ChooseValues): Promise<boolean> {
    const situation = situationOf(draft, opened.value)
    isGone.value = situation === 'deleted' || isPartDeleted(draft)
    restoredBefore = draft.before
    switch (situation) {
      case 'mergeable': {
        const { merged, clashes, ask } = applyDraft(draft, record, fieldGroups)
        const chosen = clashes.length && choose ? await ask(choose) : {}
        if (!chosen) return false
        restoreIntoExistingRecord(draft, changedFieldValues({ ...merged, ...chosen }, record))
        break
      }
      case 'not mergeable':
        restoreIntoExistingRecord(draft, draft.fields)
        break
      case 'new':
      case 'deleted':
        restoreIntoNewRecord(draft)
        break
      case 'local copy':
        restoreIntoNewRecord(draft)
        // Count restored fields as input even if the local copy has the same values, because that copy may be outdated.
        for (const field in draft.fields) delete formRecord.unchangedRecord[field]
    }
    formRecord.updateBlockCounts()
    return true
  }
  /** Whether restoring a draft can change the opened record. */
  function wouldChangeRecord(draft: DraftInput): boolean {
    if (situationOf(draft, opened.value) !== 'mergeable') return true
    const { merged, clashes } = applyDraft(draft, record, fieldGroups)
    return clashes.length > 0 || Object.keys(changedFieldValues(merged, record)).length > 0
  }

  return {
    /** Returns the progress of the save that has not succeeded yet. */
    getProgress: () => progress,
    clearProgress: () => void (progress = emptyProgress()),
    isFromLocalCopy: () => isLocalCopy(opened.value),
    ...{ unsavedFields, undoInput, inputAndPresetValues, unsavedInput, restore, wouldChangeRecord },
  }
}
