/*
 * The input of a form that is not saved yet: what the draft stores of it, and how it is restored into the opened
 * record. `DraftInput` in `applyDraft.ts` explains `fields`, `before`, `first` and `copied`.
 *
 * The record may open in another way than when the user typed the draft:
 *
 * | draft of           | record opens as        | what `restore` does                                            |
 * | ------------------ | ---------------------- | -------------------------------------------------------------- |
 * | an existing record | existing               | merges the draft: `before` shows what colleagues have changed  |
 * | an existing record | new                    | shows the input, but the record was deleted and can't be saved |
 * | an existing record | new, from a local copy | shows the input, and keeps `before` for the merge online       |
 * | a new record       | new                    | also restores what the form had set itself (`first`)           |
 * | a new record       | existing: it was saved | merges the draft: `first` shows what colleagues have changed   |
 * | a copy (`copied`)  | existing: it was saved | shows the input without a merge: `first` is not complete       |
 */
import type { Row } from '@/platform/types'
import { pickFieldsWithGroups, type FieldGroups } from '../merge'
import { applyDraft, type ChooseValues, type DraftInput } from './applyDraft'
import { changedFieldValues } from './changedFields'
import { isBlank, type FormRecord } from './formRecord'
import { emptyProgress, hasProgress } from './saving'

/** Makes missing fields `null`, because JSON drops `undefined`. */
const withNulls = (of: Row): Row =>
  Object.fromEntries(Object.entries(of).map(([field, value]) => [field, value ?? null]))
/**
 * For a form with several records: returns the fields that contain their record keys. If such a field is empty later,
 * its record was deleted.
 */
const recordKeysIn = (of: Row): Row =>
  Object.fromEntries(Object.entries(of).filter(([field, key]) => field.endsWith('.GUID') && !isBlank(key)))

export function createDraftInput(formRecord: FormRecord, fieldGroups: FieldGroups) {
  const { record, opened, isGone } = formRecord
  let progress = emptyProgress()
  /** Whether this is a new record that was started offline as a copy of a record on the phone. */
  const isFromLocalCopy = () => !!opened.value.copiedFrom && !!opened.value.onPhone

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
  /**
   * Returns the input (`fields`), and the values that the form had set itself (`first`). Values that were copied from
   * another record are left out.
   */
  function inputAndPresetValues(): { fields: Row; first: Row; copied?: true } {
    const { unchangedRecord: base } = formRecord
    const { copiedFrom } = opened.value
    if (!copiedFrom) return { fields: unsavedFields(), first: { ...base } }
    const fields = pickFieldsWithGroups(Object.keys(unsavedFields()), record, base, fieldGroups)
    return { fields, first: changedFieldValues(base, copiedFrom), copied: true }
  }

  /** Record keys from the restored draft. */
  let draftRecordKeys: Row = {}
  /**
   * `before` of the restored draft. Offline, some existing records can't be read, so their draft is restored into a new
   * copy (`isFromLocalCopy`). The next draft then keeps this `before`, to be merged with the existing record online.
   */
  let restoredBefore: Row | undefined
  /** Returns the input to store in the draft. `undefined`: everything is saved. */
  function unsavedInput(): DraftInput | undefined {
    const { unchangedRecord: base } = formRecord
    const fields = Object.keys(unsavedFields())
    // A deleted record can open as a new one (`isGone`). Its draft is still stored like that of an existing record.
    const isNew = !!opened.value.isNew && !isGone.value
    if (!fields.length && !hasProgress(progress)) return undefined
    return {
      ...(isNew
        ? inputAndPresetValues()
        : {
            fields: pickFieldsWithGroups(fields, record, base, fieldGroups),
            before: {
              ...withNulls(pickFieldsWithGroups(fields, base, base, fieldGroups)),
              ...recordKeysIn(base),
              ...draftRecordKeys,
            },
          }),
      ...(isFromLocalCopy() && restoredBefore && { first: undefined, before: restoredBefore }),
      achieved: hasProgress(progress) ? progress : undefined,
      ...(isGone.value && { gone: true }),
    }
  }

  /**
   * Merges a draft into the open record. `undefined`: there is nothing to merge the draft with, for example because the
   * record is new.
   */
  function mergeIntoRecord(draft: DraftInput) {
    // A draft of a new record has no `before`. If the server has saved the record meanwhile, compare the server version
    // with the values that the form had set itself.
    const baseValues = draft.before ?? (draft.copied ? undefined : draft.first)
    return opened.value.isNew || !baseValues ? undefined : applyDraft(draft, record, fieldGroups)
  }
  /**
   * Restores a draft into the opened record. If a colleague has changed fields that the draft contains, `choose` asks
   * the user which values to keep. `false`: the user has closed the page instead, and the input is not restored.
   */
  async function restore(draft: DraftInput, choose?: ChooseValues): Promise<boolean> {
    const { fields, before, first = {} } = draft
    let restored = fields
    draftRecordKeys = recordKeysIn(before ?? {})
    // Only a draft of an existing record has `before`. If the store now opens a new record, the old one was deleted.
    isGone.value = opened.value.isNew
      ? !isFromLocalCopy() && (!!draft.gone || !!before)
      : Object.keys(draftRecordKeys).some((field) => isBlank(record[field]))
    const merge = mergeIntoRecord(draft)
    if (merge) {
      const { merged, clashes, ask } = merge
      const chosen = clashes.length && choose ? await ask(choose) : {}
      if (!chosen) return false
      restored = changedFieldValues({ ...merged, ...chosen }, record)
    } else if (opened.value.isNew) {
      // The form has just set some values itself, such as the current time. Replace them with the values that it set
      // when the user started the draft.
      const { copiedFrom = {} } = opened.value
      const presetValues = Object.entries(first).filter(
        ([field, value]) => !isBlank(value) && isBlank(copiedFrom[field]),
      )
      formRecord.presetFields(Object.fromEntries(presetValues))
    }
    progress = draft.achieved ?? emptyProgress()
    Object.assign(record, restored)
    restoredBefore = before
    // Count restored fields as input even if the local copy has the same values, because that copy may be outdated.
    if (isFromLocalCopy()) for (const field in restored) delete formRecord.unchangedRecord[field]
    // If a field was not restored, the record already has the value that the user wants. Remove the field from the
    // unconfirmed saves, too: otherwise `unsavedFields` could count it as input again.
    if (!opened.value.isNew)
      for (const { typed } of progress.tries) for (const field in typed) if (!(field in restored)) delete typed[field]
    formRecord.updateBlockCounts()
    return true
  }

  return {
    /** Returns the progress of the save that has not succeeded yet. */
    getProgress: () => progress,
    clearProgress: () => void (progress = emptyProgress()),
    isFromLocalCopy,
    unsavedFields,
    undoInput,
    inputAndPresetValues,
    unsavedInput,
    restore,
    /** Whether restoring a draft can change the opened record. */
    wouldChangeRecord: (draft: DraftInput): boolean => {
      const merge = mergeIntoRecord(draft)
      return !merge || merge.clashes.length > 0 || Object.keys(changedFieldValues(merge.merged, record)).length > 0
    },
  }
}
