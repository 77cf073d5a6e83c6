/*
 * The logic of a form without its components: opens a record, saves it, and restores drafts. The parts of a form, from
 * the record to the page:
 * - formRecord.ts holds the record that the user edits, and checks the input.
 * - engine.ts (this file) connects this record with its store. saving.ts has the steps of a save.
 * - useForm.ts adds what needs a page: the draft (useDraft.ts), the files (files.ts), and going online or offline.
 * - useFormPage.ts handles the buttons of a page with one form, and tells the user the outcome of a save.
 * A form table (table.ts) says what the form shows, and a store (store.ts) where its record is read and saved.
 */
import { ref, triggerRef } from 'vue'
import { timeText } from '@/core/dates'
import { NewGuid } from '@/core/ids'
import { withTimeout } from '@/core/withTimeout'
import type { Row } from '@/platform/types'
import { withFieldGroups } from '../merge'
import { changedFieldValues } from './changedFields'
import { copyAsJson, createFormRecord, isBlank, type FormOptions } from './formRecord'
import { applyDraft, type ChooseValues, type DraftInput } from './applyDraft'
import { createPresetTime } from './presetTime'
import {
  saveNewRecord,
  saveExistingRecord,
  fieldsChangedByAttempt,
  RECORD_GONE_MESSAGE,
  hasProgress,
  isUnconfirmed,
  emptyProgress,
  createStepRunner,
  type RecordToAdd,
  type SaveAttempt,
} from './saving'
import {
  stoppedOutcome,
  type FormStore,
  type OpenedForm,
  type Outcome,
  type SaveContext,
  type SaveMethod,
} from './store'
import { allRows, fieldsOf, repeatedBlocks, type FormTable } from './table'

/**
 * Callbacks for the parts of a save that the engine can't do itself: storing drafts, asking the user, and handling
 * files.
 */
export interface SaveOptions {
  /** Stores the progress of the save, so that the save can continue after the phone has closed the app. */
  storeProgress?: () => Promise<unknown>
  /**
   * Asks the user whether to send the input as a second record, because the first record was saved and can't be
   * changed.
   */
  confirmSecondRecord?: () => Promise<boolean>
  /**
   * Asks the user whether a record that was started on an earlier day gets today's date. `undefined`: the user closed
   * the question without an answer.
   */
  askIsOfToday?: (startedAt: string) => Promise<boolean | undefined>
  /** Returns the names of the files that belong to the record and are uploaded after its save. */
  fileNames?: () => string[]
  /**
   * Called when an earlier attempt has become a record of its own, separate from the current input. `key`: record key
   * of that record. `files`: names of the files that were sent with it.
   */
  onSeparated?: (key: string, files: string[]) => Promise<unknown>
  /** Replaces the form's own store, for a page that saves several records together. */
  saveMethod?: SaveMethod
}
/** A save waits no longer than this for the phone to store its progress. Then it sends the record all the same. */
const STORAGE_TIMEOUT_MS = 2000

export function createForm(table: FormTable, firstStore: FormStore, formOptions: FormOptions = {}) {
  let store = firstStore
  const formRecord = createFormRecord(table, formOptions)
  const { record, state, opened, isGone } = formRecord
  const presetTime = createPresetTime(table, formRecord)
  const rows = allRows(table)
  /** Why the server has refused to return the record. */
  const refusal = ref('')

  // ---- opening
  /** The record key that a new record gets. Fields of the record can contain this key, too. */
  let keyIfNew = ''
  async function openInStore(from: FormStore): Promise<OpenedForm | undefined> {
    const found = await from.open(keyIfNew)
    if (!from.onPhone || !found?.record) return found
    return { ...found, onPhone: true, key: found.key || (found.isNew ? keyIfNew : String(found.record.GUID)) }
  }
  let latestLoad = 0
  /** Opens the record. Returns `false` if the record did not load, or if `load` was called again meanwhile. */
  async function load(key: string): Promise<boolean> {
    const thisLoad = ++latestLoad
    keyIfNew = key
    state.value = 'loading'
    const [found] = await Promise.all([openInStore(store), formRecord.loadLists()])
    if (thisLoad !== latestLoad) return false
    if (!found || found.refused) {
      refusal.value = found?.refused ?? ''
      state.value = 'failed'
      return false
    }
    const previousRecord = opened.value.isNew ? {} : { ...record }
    formRecord.setRecord(found)
    if (found.isNew) presetTime.setLaterThan([previousRecord])
    formRecord.resetBlockCounts(!!found.isNew)
    state.value = 'ready'
    return true
  }

  /** Whether this is a new record that was started offline as a copy of a record on the phone. */
  const isFromLocalCopy = () => !!opened.value.copiedFrom && !!opened.value.onPhone
  /**
   * Switches the form to another store and keeps the input. Returns `false` and changes nothing if the record can't be
   * opened in that store. The same applies if the record is new in only one of the two stores, unless it is a copy
   * (`isFromLocalCopy`).
   */
  async function reopenInStore(nextStore: FormStore): Promise<boolean> {
    const found = await openInStore(nextStore)
    if (!found?.record || found.refused || (!isFromLocalCopy() && !found.isNew !== !opened.value.isNew)) return false
    const { fields, first } = inputAndPresetValues()
    store = nextStore
    // While the state is 'loading', changes of the record do not count as input.
    state.value = 'loading'
    formRecord.setRecord(found)
    state.value = 'ready'
    if (found.isNew) {
      formRecord.presetFields(first, true)
      formRecord.presetFields(presetTime.timesIn(first))
    }
    Object.assign(record, fields)
    return true
  }

  // ---- saving
  let progress = emptyProgress()
  const fieldGroups = {
    always: table.fieldGroups,
    ifNew: repeatedBlocks(rows).map(({ row, n }) => row.rows(n).flatMap(fieldsOf)),
  }
  /**
   * Returns the fields that differ from the opened record, and the fields for which an unconfirmed save has sent
   * another value: the server may have stored that value.
   */
  function changedFields(): Row {
    const sentFields = progress.tries.flatMap(({ typed }) => Object.keys(changedFieldValues(typed, record)))
    return {
      ...Object.fromEntries(sentFields.map((field) => [field, record[field]])),
      ...changedFieldValues(record, formRecord.unchangedRecord),
    }
  }

  /**
   * Returns what a draft stores of a new record: the input (`fields`), and the values that the form had set itself
   * (`first`). Values that were copied from another record are not stored.
   */
  function inputAndPresetValues(): { fields: Row; first: Row; copied?: true } {
    const { unchangedRecord: base } = formRecord
    const { copiedFrom } = opened.value
    if (!copiedFrom) return { fields: changedFields(), first: { ...base } }
    const fields = withFieldGroups(Object.keys(changedFields()), record, base, fieldGroups)
    return { fields, first: changedFieldValues(base, copiedFrom), copied: true }
  }

  /**
   * Returns a function that reads the record again before a save, so that the save keeps changes by colleagues.
   * `undefined`: the record is new or stored on the phone, so there is no server version to read.
   */
  function serverVersionReader(found: OpenedForm) {
    const { isNew, onPhone, record: base } = found
    if (isNew || onPhone) return undefined
    return async () => {
      const current = await (store.reread ? store.reread(found) : store.open(''))
      const exists = current?.record && !(current as OpenedForm).isNew
      const gone = !!base && !exists && (!store.reread || !!(current as OpenedForm | undefined)?.isNew)
      return current && { ...current, gone, record: exists ? formRecord.withDerivedFields(current.record) : undefined }
    }
  }

  const photoFields = rows.flatMap((row) => (row.kind === 'photos' ? [row.field] : []))
  /**
   * Makes the input a separate record: sets a new record key, and the current time in fields where the form had set the
   * time.
   */
  function makeSeparateRecord(): void {
    const key = NewGuid()
    for (const field in record) if (keyIfNew && record[field] === keyIfNew) formRecord.presetFields({ [field]: key })
    if (opened.value.key === keyIfNew) opened.value.key = key
    triggerRef(opened)
    keyIfNew = key
    presetTime.setCurrentTime()
    presetTime.setLaterThan(progress.tries.map(({ data }) => data))
  }
  /** Applies the user's answer to the question whether a record that was started earlier gets today's date. */
  function applyDay(isOfToday: boolean): void {
    if (!isOfToday) return presetTime.keepEarlierTime()
    makeSeparateRecord()
    for (const attempt of progress.tries) attempt.other = true
  }

  async function save(callbacks: SaveOptions = {}): Promise<Outcome> {
    const {
      storeProgress: write = async () => {},
      confirmSecondRecord = async () => true,
      saveMethod = store,
    } = callbacks
    const storeProgress = () => withTimeout(STORAGE_TIMEOUT_MS, write())
    if (isGone.value) return stoppedOutcome(RECORD_GONE_MESSAGE)
    const startedAt = presetTime.startedEarlier()
    if (startedAt && callbacks.askIsOfToday) {
      const isOfToday = await callbacks.askIsOfToday(startedAt)
      if (isOfToday === undefined) return stoppedOutcome('')
      applyDay(isOfToday)
    }
    const found = opened.value
    let sentInput = copyAsJson(record)
    const createContext = (existingKey = '', at = timeText()): SaveContext => ({
      opened: found,
      existingKey,
      at,
      unconfirmedRecords: progress.tries.map((one) => ({ ...one.data, ...fieldsChangedByAttempt(one) })),
      runStep: createStepRunner(progress, storeProgress),
      async noteSentValues(fields) {
        const attempt = progress.tries.at(-1)
        if (!attempt || !Object.keys(fields).length) return
        attempt.as = { ...attempt.as, ...copyAsJson(fields) }
        await storeProgress()
      },
      setFields(fields) {
        formRecord.setFieldsFromStore(fields)
        Object.assign(sentInput, copyAsJson(fields))
      },
      options: formRecord.options,
    })
    const newRecord = (): RecordToAdd => ({
      record: (sentInput = copyAsJson(record)),
      typed: changedFieldValues(sentInput, formRecord.unchangedRecord),
      // A getter, because the user may add another file while the save is running.
      get files() {
        return callbacks.fileNames?.()
      },
      photoFields,
    })
    async function prepareSecondRecord(firstKey: string, { other, files = [] }: SaveAttempt) {
      const isWanted = other || (await confirmSecondRecord())
      if (isWanted && !other) makeSeparateRecord()
      await callbacks.onSeparated?.(firstKey, files)
      return isWanted && newRecord()
    }
    const readServerVersion = serverVersionReader(found)
    const outcome = found.isNew
      ? await saveNewRecord(
          saveMethod,
          newRecord(),
          createContext,
          progress,
          storeProgress,
          prepareSecondRecord,
          fieldGroups,
        )
      : readServerVersion
        ? await saveExistingRecord(
            saveMethod,
            {
              record: sentInput,
              baseVersion: formRecord.withDerivedFields(found.record),
              readServerVersion,
              fieldGroups,
            },
            createContext(),
            progress,
            storeProgress,
          )
        : await saveMethod.save(sentInput, createContext())
    if (!outcome.ok) return outcome
    progress = emptyProgress()
    const saved = { ...sentInput, ...outcome.record }
    // A form with `drafts: 'returned'` passes its record to the next page, which saves it. Until then the input counts
    // as unsaved.
    if (table.drafts !== 'returned') {
      opened.value = { ...found, isNew: false, prefilled: undefined, lateFields: undefined, record: saved }
      // Keep what the user typed during the save: it is not saved yet.
      const typedSince = changedFieldValues(record, sentInput)
      formRecord.unchangedRecord = copyAsJson(saved)
      Object.assign(record, saved, typedSince)
    }
    return { ...outcome, added: !!found.isNew }
  }

  // ---- drafts
  /**
   * For a form with several records: returns the fields that contain their record keys. If such a field is empty later,
   * its record was deleted.
   */
  const recordKeysIn = (of: Row): Row =>
    Object.fromEntries(Object.entries(of).filter(([field, key]) => field.endsWith('.GUID') && !isBlank(key)))
  let draftRecordKeys: Row = {}
  /**
   * The values that the existing record had before the user typed. Used only if its draft was restored offline into a
   * copy (`isFromLocalCopy`).
   */
  let restoredBefore: Row | undefined
  /** Makes missing fields `null`, because JSON drops `undefined`. */
  const withNulls = (of: Row): Row =>
    Object.fromEntries(Object.entries(of).map(([field, value]) => [field, value ?? null]))
  /** Returns the input to store in the draft. `undefined`: everything is saved. */
  function unsavedInput(): DraftInput | undefined {
    const { unchangedRecord: base } = formRecord
    const fields = Object.keys(changedFields())
    const isNew = !!opened.value.isNew && !isGone.value
    if (!fields.length && !hasProgress(progress)) return undefined
    return {
      ...(isNew
        ? inputAndPresetValues()
        : {
            fields: withFieldGroups(fields, record, base, fieldGroups),
            before: {
              ...withNulls(withFieldGroups(fields, base, base, fieldGroups)),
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
  function mergeDraft(draft: DraftInput) {
    // A draft of a new record has no `before`. If the server has saved the record meanwhile, compare the server version
    // with the values that the form had set itself.
    const baseValues = draft.before ?? (draft.copied ? undefined : draft.first)
    return opened.value.isNew || !baseValues ? undefined : applyDraft(draft, record, fieldGroups)
  }
  /**
   * Restores a draft into the opened record. If a colleague has changed fields that the draft contains, `choose` asks
   * the user which values to keep. Returns `false` and restores nothing if the user has not chosen.
   */
  async function restore(draft: DraftInput, choose?: ChooseValues): Promise<boolean> {
    const { fields, before, first = {} } = draft
    let restored = fields
    draftRecordKeys = recordKeysIn(before ?? {})
    isGone.value = opened.value.isNew
      ? !isFromLocalCopy() && (!!draft.gone || !!before)
      : Object.keys(draftRecordKeys).some((field) => isBlank(record[field]))
    const merge = mergeDraft(draft)
    if (merge) {
      const { merged, clashes, ask } = merge
      const chosen = clashes.length && choose ? await ask(choose) : {}
      if (!chosen) return false
      restored = changedFieldValues({ ...merged, ...chosen }, record)
    } else if (opened.value.isNew) {
      // The form has just set some values itself, such as the current time. Replace them with the values that it set
      // when the user started the draft.
      const { copiedFrom = {} } = opened.value
      const ownValues = Object.entries(first).filter(([field, value]) => !isBlank(value) && isBlank(copiedFrom[field]))
      formRecord.presetFields(Object.fromEntries(ownValues))
    }
    progress = draft.achieved ?? emptyProgress()
    Object.assign(record, restored)
    restoredBefore = before
    // Count restored fields as input even if the local copy has the same values, because that copy may be outdated.
    if (isFromLocalCopy()) for (const field in restored) delete formRecord.unchangedRecord[field]
    // Remove the fields that were not restored from the unconfirmed saves, too. They need no save any more, because the
    // record already has the value that the user wants.
    if (!opened.value.isNew)
      for (const { typed } of progress.tries) for (const field in typed) if (!(field in restored)) delete typed[field]
    formRecord.updateBlockCounts()
    return true
  }

  const { readableForm, isLocked, isRowLocked, blockCounts, openFolds } = formRecord
  const { options, retryOfList, inputWarnings, findInputProblem } = formRecord
  return {
    table,
    ...{ record, state, opened, isGone, refusal, readableForm, isLocked, isRowLocked, blockCounts, openFolds },
    ...{ options, retryOfList, inputWarnings, findInputProblem },
    load,
    isFromLocalCopy,
    reopenInStore,
    /** Replaces the store, for a form that has not loaded its record yet. */
    setStore: (next: FormStore) => void (store = next),
    save,
    changedFields,
    presetFields: (fields: Row) => formRecord.presetFields(fields),
    /** Attempts to save that may have stored the record. */
    attempts: () => progress.tries,
    isUnconfirmed: () => isUnconfirmed(progress),
    /**
     * Marks the outcome of the last attempt to save as known: the server refused it because the session had expired.
     */
    markLastAttemptRefused(): void {
      const attempt = progress.tries.at(-1)
      if (attempt) attempt.told = true
    },
    /** For one step of a save that has several steps: returns the requests that got no response. */
    unconfirmedRequestsOf: (step: string): Row[] => (progress.sent[step] ?? []).map(({ data }) => data),
    /** Record key of a new record. */
    keyIfNew: () => keyIfNew,
    unsavedInput,
    restore,
    /** Whether restoring a draft can change the opened record. */
    wouldChangeRecord: (draft: DraftInput): boolean => {
      const merge = mergeDraft(draft)
      return !merge || merge.clashes.length > 0 || Object.keys(changedFieldValues(merge.merged, record)).length > 0
    },
  }
}
export type Form = ReturnType<typeof createForm>
