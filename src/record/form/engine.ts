/* The logic of a form without its components: opens a record, saves it, and restores drafts. */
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
  stepRunner,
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
  keep?: () => Promise<unknown>
  /**
   * Asks the user whether to send the input as a second record, because the first record was saved and can't be
   * changed.
   */
  another?: () => Promise<boolean>
  /**
   * Asks the user whether a record that was started on an earlier day gets today's date. `undefined`: the user closed
   * the question without an answer.
   */
  isOfToday?: (startedAt: string) => Promise<boolean | undefined>
  /** Returns the names of the files that belong to the record and are uploaded after its save. */
  files?: () => string[]
  /**
   * Called when an earlier attempt has become a record of its own, separate from the current input. `key`: record key
   * of that record. `files`: names of the files that were sent with it.
   */
  onSeparated?: (key: string, files: string[]) => Promise<unknown>
  /** Replaces the form's own store, for a page that saves several records together. */
  way?: SaveMethod
}
/** A save waits no longer than this for the phone to store its progress. Then it sends the record all the same. */
const STORAGE_TIMEOUT_MS = 2000

export function createForm(table: FormTable, first: FormStore, settings: FormOptions = {}) {
  let store = first
  const formRecord = createFormRecord(table, settings)
  const { record, state, opened, gone } = formRecord
  const presetTime = createPresetTime(table, formRecord)
  const rows = allRows(table)
  /** Why the server has refused to return the record. */
  const refusal = ref('')

  // ---- opening
  /** The record key that a new record gets. Fields of the record can contain this key, too. */
  let id = ''
  async function openIn(from: FormStore): Promise<OpenedForm | undefined> {
    const found = await from.open(id)
    if (!from.onPhone || !found?.record) return found
    return { ...found, onPhone: true, key: found.key || (found.isNew ? id : String(found.record.GUID)) }
  }
  let latestLoad = 0
  /** Opens the record. Returns `false` if the record did not load, or if `load` was called again meanwhile. */
  async function load(key: string): Promise<boolean> {
    const thisLoad = ++latestLoad
    id = key
    state.value = 'loading'
    const [found] = await Promise.all([openIn(store), formRecord.askLists()])
    if (thisLoad !== latestLoad) return false
    if (!found || found.refused) {
      refusal.value = found?.refused ?? ''
      state.value = 'failed'
      return false
    }
    const saved = opened.value.isNew ? {} : { ...record }
    formRecord.take(found)
    if (found.isNew) presetTime.setLaterThan([saved])
    formRecord.openGroups(!!found.isNew)
    state.value = 'ready'
    return true
  }

  /** Whether this is a new record that was started offline as a copy of a record on the phone. */
  const isCopy = () => !!opened.value.copied && !!opened.value.onPhone
  /**
   * Switches the form to another store and keeps the input. Returns `false` and changes nothing if the record can't be
   * opened in that store. The same applies if the record is new in only one of the two stores, unless it is a copy
   * (`isCopy`).
   */
  async function moveTo(next: FormStore): Promise<boolean> {
    const found = await openIn(next)
    if (!found?.record || found.refused || (!isCopy() && !found.isNew !== !opened.value.isNew)) return false
    const { fields, first } = ownFields()
    store = next
    // While the state is 'loading', changes of the record do not count as input.
    state.value = 'loading'
    formRecord.take(found)
    state.value = 'ready'
    if (found.isNew) {
      formRecord.setBack(first, true)
      formRecord.setBack(presetTime.timesIn(first))
    }
    Object.assign(record, fields)
    return true
  }

  // ---- saving
  let progress = emptyProgress()
  const fieldGroups = {
    always: table.together,
    ifNew: repeatedBlocks(rows).map(({ row, n }) => row.rows(n).flatMap(fieldsOf)),
  }
  /**
   * Returns the fields that differ from the opened record, and the fields for which an unconfirmed save has sent
   * another value: the server may have stored that value.
   */
  function changed(): Row {
    const sent = progress.tries.flatMap(({ typed }) => Object.keys(changedFieldValues(typed, record)))
    return {
      ...Object.fromEntries(sent.map((field) => [field, record[field]])),
      ...changedFieldValues(record, formRecord.base),
    }
  }

  /**
   * Returns what a draft stores of a new record: the input (`fields`), and the values that the form had set itself
   * (`first`). Values that were copied from another record are not stored.
   */
  function ownFields(): { fields: Row; first: Row; copied?: true } {
    const { base } = formRecord
    const { copied } = opened.value
    if (!copied) return { fields: changed(), first: { ...base } }
    const fields = withFieldGroups(Object.keys(changed()), record, base, fieldGroups)
    return { fields, first: changedFieldValues(base, copied), copied: true }
  }

  /**
   * Returns a function that reads the record again before a save, so that the save keeps changes by colleagues.
   * `undefined`: the record is new or stored on the phone, so there is no server version to read.
   */
  function rereadOf(found: OpenedForm) {
    const { isNew, onPhone, record: base } = found
    if (isNew || onPhone) return undefined
    return async () => {
      const current = await (store.reread ? store.reread(found) : store.open(''))
      const exists = current?.record && !(current as OpenedForm).isNew
      const gone = !!base && !exists && (!store.reread || !!(current as OpenedForm | undefined)?.isNew)
      return current && { ...current, gone, record: exists ? formRecord.prepared(current.record) : undefined }
    }
  }

  const photoFields = rows.flatMap((row) => (row.kind === 'photos' ? [row.field] : []))
  /**
   * Makes the input a separate record: sets a new record key, and the current time in fields where the form had set the
   * time.
   */
  function renew(): void {
    const key = NewGuid()
    for (const field in record) if (id && record[field] === id) formRecord.setBack({ [field]: key })
    if (opened.value.key === id) opened.value.key = key
    triggerRef(opened)
    id = key
    presetTime.renew()
    presetTime.setLaterThan(progress.tries.map(({ data }) => data))
  }
  function applyDay(ofToday: boolean): void {
    if (!ofToday) return presetTime.keepEarlierTime()
    renew()
    for (const tried of progress.tries) tried.other = true
  }

  async function save(callbacks: SaveOptions = {}): Promise<Outcome> {
    const { keep: write = async () => {}, another = async () => true, way = store } = callbacks
    const keep = () => withTimeout(STORAGE_TIMEOUT_MS, write())
    if (gone.value) return stoppedOutcome(RECORD_GONE_MESSAGE)
    const startedAt = presetTime.startedEarlier()
    if (startedAt && callbacks.isOfToday) {
      const ofToday = await callbacks.isOfToday(startedAt)
      if (ofToday === undefined) return stoppedOutcome('')
      applyDay(ofToday)
    }
    const found = opened.value
    let snapshot = copyAsJson(record)
    const savingOf = (existingKey = '', at = timeText()): SaveContext => ({
      opened: found,
      existingKey,
      at,
      unconfirmed: progress.tries.map((one) => ({ ...one.data, ...fieldsChangedByAttempt(one) })),
      step: stepRunner(progress, keep),
      async noteSentValues(fields) {
        const sent = progress.tries.at(-1)
        if (!sent || !Object.keys(fields).length) return
        sent.as = { ...sent.as, ...copyAsJson(fields) }
        await keep()
      },
      setFields(fields) {
        formRecord.takeOver(fields)
        Object.assign(snapshot, copyAsJson(fields))
      },
      options: formRecord.options,
    })
    const newRecord = (): RecordToAdd => ({
      record: (snapshot = copyAsJson(record)),
      typed: changedFieldValues(snapshot, formRecord.base),
      // A getter, because the user may add another file while the save is running.
      get files() {
        return callbacks.files?.()
      },
      apart: photoFields,
    })
    async function sendSecond(key: string, { other, files = [] }: SaveAttempt) {
      const isWanted = other || (await another())
      if (isWanted && !other) renew()
      await callbacks.onSeparated?.(key, files)
      return isWanted && newRecord()
    }
    const reread = rereadOf(found)
    const outcome = found.isNew
      ? await saveNewRecord(way, newRecord(), savingOf, progress, keep, sendSecond, fieldGroups)
      : reread
        ? await saveExistingRecord(
            way,
            {
              record: snapshot,
              baseVersion: formRecord.prepared(found.record),
              readServerVersion: reread,
              together: fieldGroups,
            },
            savingOf(),
            progress,
            keep,
          )
        : await way.save(snapshot, savingOf())
    if (!outcome.ok) return outcome
    progress = emptyProgress()
    const saved = { ...snapshot, ...outcome.record }
    // A form with `drafts: 'returned'` passes its record to the next page, which saves it. Until then the input counts
    // as unsaved.
    if (table.drafts !== 'returned') {
      opened.value = { ...found, isNew: false, prefilled: undefined, lateFields: undefined, record: saved }
      // Keep what the user typed during the save: it is not saved yet.
      const since = changedFieldValues(record, snapshot)
      formRecord.base = copyAsJson(saved)
      Object.assign(record, saved, since)
    }
    return { ...outcome, added: !!found.isNew }
  }

  // ---- drafts
  /**
   * For a form with several records: returns the fields that contain their record keys. If such a field is empty later,
   * its record was deleted.
   */
  const keysIn = (of: Row): Row =>
    Object.fromEntries(Object.entries(of).filter(([field, key]) => field.endsWith('.GUID') && !isBlank(key)))
  let draftRecordKeys: Row = {}
  /**
   * The values that the existing record had before the user typed. Used only if its draft was restored offline into a
   * copy (`isCopy`).
   */
  let beforeCopy: Row | undefined
  /** Makes missing fields `null`, because JSON drops `undefined`. */
  const withNulls = (of: Row): Row =>
    Object.fromEntries(Object.entries(of).map(([field, value]) => [field, value ?? null]))
  /** Returns the input to store in the draft. `undefined`: everything is saved. */
  function unsavedInput(): DraftInput | undefined {
    const { base } = formRecord
    const fields = Object.keys(changed())
    const isNew = !!opened.value.isNew && !gone.value
    if (!fields.length && !hasProgress(progress)) return undefined
    return {
      ...(isNew
        ? ownFields()
        : {
            fields: withFieldGroups(fields, record, base, fieldGroups),
            before: {
              ...withNulls(withFieldGroups(fields, base, base, fieldGroups)),
              ...keysIn(base),
              ...draftRecordKeys,
            },
          }),
      ...(isCopy() && beforeCopy && { first: undefined, before: beforeCopy }),
      achieved: hasProgress(progress) ? progress : undefined,
      ...(gone.value && { gone: true }),
    }
  }
  /**
   * Merges a draft into the open record. `undefined`: there is nothing to merge the draft with, for example because the
   * record is new.
   */
  function mergeDraft(typed: DraftInput) {
    // A draft of a new record has no `before`. If the server has saved the record meanwhile, compare the server version
    // with the values that the form had set itself.
    const baseValues = typed.before ?? (typed.copied ? undefined : typed.first)
    return opened.value.isNew || !baseValues ? undefined : applyDraft(typed, record, fieldGroups)
  }
  /**
   * Restores a draft into the opened record. If a colleague has changed fields that the draft contains, `choose` asks
   * the user which values to keep. Returns `false` and restores nothing if the user has not chosen.
   */
  async function restore(typed: DraftInput, choose?: ChooseValues): Promise<boolean> {
    const { fields, before, first = {} } = typed
    let restored = fields
    draftRecordKeys = keysIn(before ?? {})
    gone.value = opened.value.isNew
      ? !isCopy() && (!!typed.gone || !!before)
      : Object.keys(draftRecordKeys).some((field) => isBlank(record[field]))
    const draft = mergeDraft(typed)
    if (draft) {
      const { merged, clashes, ask } = draft
      const chosen = clashes.length && choose ? await ask(choose) : {}
      if (!chosen) return false
      restored = changedFieldValues({ ...merged, ...chosen }, record)
    } else if (opened.value.isNew) {
      // The form has just set some values itself, such as the current time. Replace them with the values that it set
      // when the user started the draft.
      const { copied = {} } = opened.value
      const ownValues = Object.entries(first).filter(([field, value]) => !isBlank(value) && isBlank(copied[field]))
      formRecord.setBack(Object.fromEntries(ownValues))
    }
    progress = typed.achieved ?? emptyProgress()
    Object.assign(record, restored)
    beforeCopy = before
    // Count restored fields as input even if the local copy has the same values, because that copy may be outdated.
    if (isCopy()) for (const field in restored) delete formRecord.base[field]
    // Remove the fields that were not restored from the unconfirmed saves, too. They need no save any more, because the
    // record already has the value that the user wants.
    if (!opened.value.isNew)
      for (const { typed } of progress.tries) for (const field in typed) if (!(field in restored)) delete typed[field]
    formRecord.count()
    return true
  }

  const { shown, locked, locks, counts, folds, options, lost, doubts, missing } = formRecord
  return {
    table,
    ...{ record, state, opened, gone, refusal, shown, locked, locks, counts, folds, options, lost, doubts, missing },
    load,
    isCopy,
    moveTo,
    /** Replaces the store, for a form that has not loaded its record yet. */
    setStore: (next: FormStore) => void (store = next),
    save,
    changed,
    setBack: (fields: Row) => formRecord.setBack(fields),
    /** Attempts to save that may have stored the record. */
    tries: () => progress.tries,
    unanswered: () => isUnconfirmed(progress),
    /**
     * Marks the outcome of the last attempt to save as known: the server refused it because the session had expired.
     */
    noteRefusal(): void {
      const last = progress.tries.at(-1)
      if (last) last.told = true
    },
    /** For one step of a save that has several steps: returns the requests that got no response. */
    unconfirmedSteps: (step: string): Row[] => (progress.sent[step] ?? []).map(({ data }) => data),
    /** Record key of a new record. */
    id: () => id,
    typedSoFar: unsavedInput,
    restore,
    /** Whether restoring a draft can change the opened record. */
    adds: (typed: DraftInput): boolean => {
      const draft = mergeDraft(typed)
      return !draft || draft.clashes.length > 0 || Object.keys(changedFieldValues(draft.merged, record)).length > 0
    },
  }
}
export type Form = ReturnType<typeof createForm>
