/*
 * The logic of a form without its components: opens a record and saves it. The parts of a form, from the record to the
 * page:
 * - formRecord.ts holds the record that the user edits, and checks the input.
 * - draftInput.ts knows which input is not saved yet, and restores such input from a draft.
 * - engine.ts (this file) connects the record with its store. saving.ts has the steps of a save.
 * - useRecordForm.ts adds what needs a page: the draft (useDraft.ts), the files (fileLists.ts, photoFields.ts), and the
 *   change of stores (storeSwitch.ts).
 * - useFormPage.ts handles the buttons of a page with one form. outcomeMessages.ts tells the user why a save failed.
 * A form table (table.ts) says what the form shows, and a store (store.ts) where its record is read and saved.
 */
import { ref, triggerRef } from 'vue'
import { LOCAL_READ_FAILED_MESSAGE } from '@/common/script/db/db'
import { timeText } from '@/core/dates'
import { NewGuid } from '@/core/ids'
import { withTimeout } from '@/core/withTimeout'
import type { Row } from '@/platform/types'
import { changedFieldValues } from './changedFields'
import { createDraftInput } from './draftInput'
import { copyAsJson, createFormRecord, type FormOptions } from './formRecord'
import { createPresetTime } from './presetTime'
import {
  saveNewRecord,
  saveExistingRecord,
  fieldsChangedByAttempt,
  RECORD_GONE_MESSAGE,
  isUnconfirmed,
  createStepRunner,
  type RecordToAdd,
  type SaveAttempt,
  type SaveProgress,
  type SaveSetup,
  type StoredProgress,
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
   * of that record. `files`: names of the files that were sent with it. Removes these files from the current input.
   */
  onSeparated?: (key: string, files: string[]) => Promise<unknown>
  /** Replaces the form's own store, for a page that saves several records together. */
  saveMethod?: SaveMethod
}
/**
 * What the functions of one save share. `found` and `progress` are the form's own objects: until the save ends, change
 * them, but don't replace them. `sentInput` is a copy.
 */
interface CurrentSave extends StoredProgress {
  /** The object in `opened`. If the input becomes a second record, `makeSeparateRecord` changes its `key`. */
  readonly found: OpenedForm
  /** The object in the draft (`achieved`): saving.ts changes it, and `storeProgress` stores the draft. */
  readonly progress: SaveProgress
  /**
   * The record as the user has filled it in, without what they type during the save. The store can set fields in it
   * (`setFields`), and `prepareSecondRecord` copies the record again.
   */
  sentInput: Row
  readonly method: SaveMethod
  readonly callbacks: SaveOptions
}
/** A save waits no longer than this for the phone to store its progress. Then it sends the record all the same. */
const STORAGE_TIMEOUT_MS = 2000

export function createForm(table: FormTable, firstStore: FormStore, formOptions: FormOptions = {}) {
  let store = firstStore
  const formRecord = createFormRecord(table, formOptions)
  const { record, state, opened, isGone } = formRecord
  const presetTime = createPresetTime(table, formRecord)
  const rows = allRows(table)
  const fieldGroups = {
    always: table.fieldGroups,
    ifNew: repeatedBlocks(rows).map(({ row, n }) => row.rows(n).flatMap(fieldsOf)),
  }
  const draftInput = createDraftInput(formRecord, fieldGroups)
  const { getProgress, isFromLocalCopy } = draftInput
  /** Why the record did not open. '': there was no response. */
  const refusal = ref('')

  // ---- opening
  /** Record key that the record gets if it is new. Also set while an existing record is open. */
  let keyIfNew = ''
  async function openInStore(from: FormStore, saved?: Row): Promise<OpenedForm | undefined> {
    const found = await from.open(keyIfNew, saved)
    if (!from.onPhone || !found?.record) return found
    return { ...found, onPhone: true, key: found.key || (found.isNew ? keyIfNew : String(found.record.GUID)) }
  }
  let latestLoad = 0
  /**
   * Opens the record. `saved`: see `FormStore.open`. Returns `false` if the record did not load, or if `load` was called
   * again meanwhile.
   */
  async function load(key: string, saved?: Row): Promise<boolean> {
    const thisLoad = ++latestLoad
    keyIfNew = key
    refusal.value = ''
    state.value = 'loading'
    const [found] = await Promise.all([openInStore(store, saved), formRecord.loadLists()])
    if (thisLoad !== latestLoad) return false
    if (!found || found.refused) {
      refusal.value = found?.refused ?? (store.onPhone ? LOCAL_READ_FAILED_MESSAGE : '')
      state.value = 'failed'
      return false
    }
    const previousRecord = opened.value.isNew ? {} : { ...record }
    formRecord.setRecord(found)
    // The next record must not get the same time as the one that was just saved.
    if (found.isNew) presetTime.setLaterThan([previousRecord])
    formRecord.resetBlockCounts(!!found.isNew)
    formRecord.showProblems(undefined)
    state.value = 'ready'
    return true
  }

  /**
   * Switches the form to another store and keeps the input. Returns `false` and changes nothing if the record can't be
   * opened in that store. The same applies if the record is new in only one of the two stores, unless it is a copy
   * (`isFromLocalCopy`), and if `canSwitch` returns `false` when the record has been read.
   */
  async function reopenInStore(nextStore: FormStore, canSwitch = () => true): Promise<boolean> {
    const found = await openInStore(nextStore)
    if (!found?.record || found.refused || !canSwitch()) return false
    if (!isFromLocalCopy() && !found.isNew !== !opened.value.isNew) return false
    const { fields, first } = draftInput.inputAndPresetValues()
    store = nextStore
    // While the state is 'loading', changes of the record do not count as input.
    state.value = 'loading'
    formRecord.setRecord(found)
    state.value = 'ready'
    if (found.isNew) {
      formRecord.presetFields(first, true)
      // The other store has just set the current time. Go back to the time at which the user started the record.
      formRecord.presetFields(presetTime.timesIn(first))
    }
    Object.assign(record, fields)
    return true
  }

  // ---- saving
  /**
   * Reads the record again before a save, so that the save keeps changes by colleagues. `gone`: the record was deleted
   * since it was opened. `undefined`: no response.
   */
  async function readServerVersion(found: OpenedForm): Promise<(OpenedForm & { gone: boolean }) | undefined> {
    const current: OpenedForm | undefined = await (store.reread ? store.reread(found) : store.open(''))
    if (!current) return undefined
    if (current.record && !current.isNew)
      return { ...current, gone: false, record: formRecord.withDerivedFields(current.record) }
    // Without a record, `reread` says only that there are no changes to keep, not that the record was deleted.
    const isDeleted = !store.reread || !!current.isNew
    return { ...current, gone: !!found.record && isDeleted, record: undefined }
  }

  const photoFields = rows.flatMap((row) => (row.kind === 'photos' ? [row.field] : []))
  /**
   * Makes the input a separate record: changes its record key everywhere (in fields of the record, `opened` and
   * `keyIfNew`), and sets the current time in fields where the form had set the time. `applyDay` calls this before the
   * record is sent, and `prepareSecondRecord` during the save.
   */
  function makeSeparateRecord(): void {
    const newKey = NewGuid()
    for (const field in record) if (keyIfNew && record[field] === keyIfNew) formRecord.presetFields({ [field]: newKey })
    // Don't replace this object: the current save uses it as `found`.
    if (opened.value.key === keyIfNew) opened.value.key = newKey
    triggerRef(opened)
    keyIfNew = newKey
    presetTime.setCurrentTime()
    presetTime.setLaterThan(getProgress().tries.map(({ data }) => data))
  }
  /** Applies the user's answer to the question whether a record that was started earlier gets today's date. */
  function applyDay(isOfToday: boolean): void {
    if (!isOfToday) return presetTime.keepEarlierTime()
    makeSeparateRecord()
    for (const attempt of getProgress().tries)
      // If the text is already published, its other date makes the form ask whether to publish it again.
      if (table.isPublication) attempt.typed = { ...attempt.typed, ...presetTime.timesIn(attempt.data) }
      else attempt.other = true
  }

  /** Returns what a store gets for a save, besides the record. */
  function contextOf(currentSave: CurrentSave, existingKey = '', at = timeText()): SaveContext {
    const { found, progress, storeProgress } = currentSave
    return {
      opened: found,
      existingKey,
      at,
      unconfirmedRecords: progress.tries.map((one) => ({ ...one.data, ...fieldsChangedByAttempt(one) })),
      runStep: createStepRunner({ progress, storeProgress }),
      async noteSentValues(fields) {
        const attempt = progress.tries.at(-1)
        if (!attempt || !Object.keys(fields).length) return
        attempt.as = { ...attempt.as, ...copyAsJson(fields) }
        await storeProgress()
      },
      setFields(fields) {
        formRecord.setFieldsFromStore(fields)
        Object.assign(currentSave.sentInput, copyAsJson(fields))
      },
      options: formRecord.options,
    }
  }
  const setupOf = (currentSave: CurrentSave): SaveSetup => ({
    method: currentSave.method,
    progress: currentSave.progress,
    storeProgress: currentSave.storeProgress,
    fieldGroups,
    createContext: (existingKey, at) => contextOf(currentSave, existingKey, at),
  })

  function sendNewRecord(currentSave: CurrentSave): Promise<Outcome> {
    const { confirmSecondRecord = async () => true, onSeparated, fileNames } = currentSave.callbacks
    const recordToAdd = (): RecordToAdd => ({
      record: currentSave.sentInput,
      typed: changedFieldValues(currentSave.sentInput, formRecord.unchangedRecord),
      // A getter, because the user may add another file while the save is running.
      get files() {
        return fileNames?.()
      },
      photoFields,
    })
    /**
     * If the user agrees, makes the input a second record. Its earlier files stay with the first record in any case.
     */
    async function prepareSecondRecord(firstKey: string, { other, files = [] }: SaveAttempt) {
      const isWanted = other || (await confirmSecondRecord())
      // With `other`, `applyDay` has already made the input a separate record.
      if (isWanted && !other) makeSeparateRecord()
      await onSeparated?.(firstKey, files)
      // Copy the record only now: `onSeparated` has removed the photos of the first record from it.
      currentSave.sentInput = copyAsJson(record)
      return isWanted && recordToAdd()
    }
    return saveNewRecord(setupOf(currentSave), recordToAdd(), prepareSecondRecord)
  }
  function sendExistingRecord(currentSave: CurrentSave): Promise<Outcome> {
    const { found, sentInput } = currentSave
    return saveExistingRecord(setupOf(currentSave), {
      record: sentInput,
      baseVersion: formRecord.withDerivedFields(found.record),
      readServerVersion: () => readServerVersion(found),
    })
  }
  function sendRecord(currentSave: CurrentSave): Promise<Outcome> {
    const { isNew, onPhone } = currentSave.found
    if (isNew) return sendNewRecord(currentSave)
    // An existing record that is stored on the phone has no server version to merge with.
    if (onPhone) return currentSave.method.save(currentSave.sentInput, contextOf(currentSave))
    return sendExistingRecord(currentSave)
  }
  /** Continues with the saved record. Keeps what the user typed during the save: it is not saved yet. */
  function continueWithSaved({ found, sentInput }: CurrentSave, changedBySave: Row | undefined): void {
    const saved = { ...sentInput, ...changedBySave }
    opened.value = { ...found, isNew: false, prefilled: undefined, lateFields: undefined, record: saved }
    const typedSince = changedFieldValues(record, sentInput)
    formRecord.unchangedRecord = copyAsJson(saved)
    Object.assign(record, saved, typedSince)
  }

  async function save(callbacks: SaveOptions = {}): Promise<Outcome> {
    const { storeProgress = async () => {}, saveMethod = store } = callbacks
    if (isGone.value) return stoppedOutcome(RECORD_GONE_MESSAGE)
    const startedAt = presetTime.startedEarlier()
    if (startedAt && callbacks.askIsOfToday) {
      const isOfToday = await callbacks.askIsOfToday(startedAt)
      if (isOfToday === undefined) return stoppedOutcome('')
      applyDay(isOfToday)
    }
    const currentSave: CurrentSave = {
      found: opened.value,
      sentInput: copyAsJson(record),
      method: saveMethod,
      progress: getProgress(),
      storeProgress: () => withTimeout(STORAGE_TIMEOUT_MS, storeProgress()),
      callbacks,
    }
    const outcome = await sendRecord(currentSave)
    if (!outcome.ok) return outcome
    draftInput.clearProgress()
    // A form with `drafts: 'returned'` passes its record to the next page, which saves it. Until then the input counts
    // as unsaved.
    if (table.drafts !== 'returned') continueWithSaved(currentSave, outcome.record)
    return { ...outcome, added: !!currentSave.found.isNew }
  }

  const { readableForm, isLocked, isRowLocked, blockCounts, openFolds } = formRecord
  const { options, retryOfList, inputWarnings, findInputProblem, showProblems, fieldProblems } = formRecord
  const { unsavedFields, undoInput, unsavedInput, restore, wouldChangeRecord } = draftInput
  return {
    table,
    ...{ record, state, opened, isGone, refusal, readableForm, isLocked, isRowLocked, blockCounts, openFolds },
    ...{ options, retryOfList, inputWarnings, findInputProblem, showProblems, fieldProblems },
    ...{ unsavedFields, undoInput, unsavedInput, restore, wouldChangeRecord, isFromLocalCopy },
    load,
    reopenInStore,
    /** Returns the store that the form uses now. */
    store: () => store,
    /** Replaces the store, for a form that has not loaded its record yet. */
    setStore: (next: FormStore) => void (store = next),
    save,
    presetFields: (fields: Row) => formRecord.presetFields(fields),
    /** Attempts to save that may have stored the record. */
    attempts: () => getProgress().tries,
    isUnconfirmed: () => isUnconfirmed(getProgress()),
    /**
     * Marks the outcome of the last attempt to save as known: the server refused it because the session had expired.
     */
    markLastAttemptRefused(): void {
      const attempt = getProgress().tries.at(-1)
      if (attempt) attempt.told = true
    },
    /** For one step of a save that has several steps: returns the requests that got no response. */
    unconfirmedRequestsOf: (step: string): Row[] => (getProgress().sent[step] ?? []).map(({ data }) => data),
    /** Returns the record key that the record gets if it is new. */
    keyIfNew: () => keyIfNew,
  }
}
export type Form = ReturnType<typeof createForm>
