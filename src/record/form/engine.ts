/* A form without its component: opens a record, saves it, and restores drafts. */
import { ref, triggerRef } from 'vue'
import { timeText } from '@/core/dates'
import { NewGuid } from '@/core/ids'
import { withTimeout } from '@/core/withTimeout'
import type { Row } from '@/platform/types'
import { withFieldGroups } from '../merge'
import { changedFields } from './changedFields'
import { copy, createFormRecord, isBlank, type FormOptions } from './formRecord'
import { applyDraft, type ChooseValues, type DraftInput } from './applyDraft'
import { presetTimeOf } from './presetTime'
import {
  saveNew,
  saveChange,
  fieldsChangedBy,
  RECORD_GONE,
  hasProgress,
  isUnconfirmed,
  noProgress,
  stepRunner,
  type RecordToAdd,
  type SaveAttempt,
} from './saving'
import { stopped, type FormStore, type OpenedForm, type Outcome, type SaveContext, type SaveMethod } from './store'
import { allRows, fieldsOf, repeatedBlocks, type FormTable } from './table'

/** Callbacks with which the component around the form takes part in a save. */
export interface SaveOptions {
  /** Stores the progress of the save, so that it survives when the phone closes the app. */
  keep?: () => Promise<unknown>
  /** Asks whether to send a second record. */
  another?: () => Promise<boolean>
  /** Asks whether a record that was started on an earlier day is of today. `undefined`: the user has not answered. */
  isOfToday?: (begun: string) => Promise<boolean | undefined>
  /** Names of the files that wait for the save of the record. */
  files?: () => string[]
  /**
   * Called when an earlier attempt turns out to be a record of its own: `key` is its record key, `files` are the files
   * that it had.
   */
  parted?: (key: string, files: string[]) => Promise<unknown>
  /** Replaces the form's own store, for a page that saves several records together. */
  way?: SaveMethod
}
/** A save waits no longer than this for the phone's storage. */
const STORAGE_TIMEOUT_MS = 2000

export function createForm(table: FormTable, first: FormStore, how: FormOptions = {}) {
  let store = first
  const filling = createFormRecord(table, how)
  const { record, state, opened, gone } = filling
  const ownTime = presetTimeOf(table, filling)
  const rows = allRows(table)
  /** The server's reason for refusing the record. */
  const refusal = ref('')

  // ---- opening
  /** Record key of a new record, for fields that refer to it. */
  let id = ''
  async function openIn(from: FormStore): Promise<OpenedForm | undefined> {
    const found = await from.open(id)
    if (!from.onPhone || !found?.record) return found
    return { ...found, onPhone: true, key: found.key || (found.isNew ? id : String(found.record.GUID)) }
  }
  let latestLoad = 0
  /** Returns `false` if the record did not load, or if the form was opened again meanwhile. */
  async function load(key: string): Promise<boolean> {
    const thisLoad = ++latestLoad
    id = key
    state.value = 'loading'
    const [found] = await Promise.all([openIn(store), filling.askLists()])
    if (thisLoad !== latestLoad) return false
    if (!found || found.refused) {
      refusal.value = found?.refused ?? ''
      state.value = 'failed'
      return false
    }
    const saved = opened.value.isNew ? {} : { ...record }
    filling.take(found)
    if (found.isNew) ownTime.comeAfter([saved])
    filling.openGroups(!!found.isNew)
    state.value = 'ready'
    return true
  }

  /** Whether a new record began offline with a copy of what the phone has. */
  const isCopy = () => !!opened.value.copied && !!opened.value.onPhone
  /**
   * Continues in another store, with the input. `false`: that store does not have the record, and nothing has changed.
   */
  async function moveTo(next: FormStore): Promise<boolean> {
    const found = await openIn(next)
    if (!found?.record || found.refused || (!isCopy() && !found.isNew !== !opened.value.isNew)) return false
    const { fields, first } = ownFields()
    store = next
    // In this state, nothing takes the loaded fields for input.
    state.value = 'loading'
    filling.take(found)
    state.value = 'ready'
    if (found.isNew) {
      filling.setBack(first, true)
      filling.setBack(ownTime.in(first))
    }
    Object.assign(record, fields)
    return true
  }

  // ---- saving
  let achieved = noProgress()
  const fieldGroups = {
    always: table.together,
    ifNew: repeatedBlocks(rows).map(({ row, n }) => row.rows(n).flatMap(fieldsOf)),
  }
  /**
   * The fields that differ from the opened record, and those that an unconfirmed save may have changed on the server.
   */
  function changed(): Row {
    const sent = achieved.tries.flatMap(({ typed }) => Object.keys(changedFields(typed, record)))
    return {
      ...Object.fromEntries(sent.map((field) => [field, record[field]])),
      ...changedFields(record, filling.base),
    }
  }

  /**
   * What a draft stores of a new record: the input, and the fields that the form had set itself. Fields that were only
   * copied are neither.
   */
  function ownFields(): { fields: Row; first: Row; copied?: true } {
    const { base } = filling
    const { copied } = opened.value
    if (!copied) return { fields: changed(), first: { ...base } }
    const fields = withFieldGroups(Object.keys(changed()), record, base, fieldGroups)
    return { fields, first: changedFields(base, copied), copied: true }
  }

  /**
   * Returns the function that reads the record again before a save, to keep what colleagues have changed. `undefined`:
   * the record is new, or stored on the phone.
   */
  function rereadOf(found: OpenedForm) {
    const { isNew, onPhone, record: base } = found
    if (isNew || onPhone) return undefined
    return async () => {
      const current = await (store.reread ? store.reread(found) : store.open(''))
      const exists = current?.record && !(current as OpenedForm).isNew
      const gone = !!base && !exists && (!store.reread || !!(current as OpenedForm | undefined)?.isNew)
      return current && { ...current, gone, record: exists ? filling.prepared(current.record) : undefined }
    }
  }

  const photoFields = rows.flatMap((row) => (row.kind === 'photos' ? [row.field] : []))
  /**
   * Turns the form into another record: with a new record key, and with the current time where the form had set the
   * time.
   */
  function renew(): void {
    const key = NewGuid()
    for (const field in record) if (id && record[field] === id) filling.setBack({ [field]: key })
    if (opened.value.key === id) opened.value.key = key
    triggerRef(opened)
    id = key
    ownTime.renew()
    ownTime.comeAfter(achieved.tries.map(({ data }) => data))
  }
  function applyDay(ofToday: boolean): void {
    if (!ofToday) return ownTime.stands()
    renew()
    for (const tried of achieved.tries) tried.other = true
  }

  async function save(how: SaveOptions = {}): Promise<Outcome> {
    const { keep: write = async () => {}, another = async () => true, way = store } = how
    const keep = () => withTimeout(STORAGE_TIMEOUT_MS, write())
    if (gone.value) return stopped(RECORD_GONE)
    const startedAt = ownTime.begunEarlier()
    if (startedAt && how.isOfToday) {
      const ofToday = await how.isOfToday(startedAt)
      if (ofToday === undefined) return stopped('')
      applyDay(ofToday)
    }
    const found = opened.value
    let snapshot = copy(record)
    const savingOf = (existingKey = '', at = timeText()): SaveContext => ({
      opened: found,
      existingKey,
      at,
      unconfirmed: achieved.tries.map((one) => ({ ...one.data, ...fieldsChangedBy(one) })),
      step: stepRunner(achieved, keep),
      async noteSentValues(fields) {
        const sent = achieved.tries.at(-1)
        if (!sent || !Object.keys(fields).length) return
        sent.as = { ...sent.as, ...copy(fields) }
        await keep()
      },
      setFields(fields) {
        filling.takeOver(fields)
        Object.assign(snapshot, copy(fields))
      },
      options: filling.options,
    })
    const newRecord = (): RecordToAdd => ({
      record: (snapshot = copy(record)),
      typed: changedFields(snapshot, filling.base),
      // A getter, because another file may be added while the save is under way.
      get files() {
        return how.files?.()
      },
      apart: photoFields,
    })
    async function sendSecond(key: string, { other, files = [] }: SaveAttempt) {
      const isWanted = other || (await another())
      if (isWanted && !other) renew()
      await how.parted?.(key, files)
      return isWanted && newRecord()
    }
    const reread = rereadOf(found)
    const outcome = found.isNew
      ? await saveNew(way, newRecord(), savingOf, achieved, keep, sendSecond, fieldGroups)
      : reread
        ? await saveChange(
            way,
            { record: snapshot, came: filling.prepared(found.record), again: reread, together: fieldGroups },
            savingOf(),
            achieved,
            keep,
          )
        : await way.save(snapshot, savingOf())
    if (!outcome.ok) return outcome
    achieved = noProgress()
    const saved = { ...snapshot, ...outcome.record }
    // A form with `drafts: 'returned'` hands its record to the next page, which saves it: until then the input counts
    // as unsaved.
    if (table.drafts !== 'returned') {
      opened.value = { ...found, isNew: false, prefilled: undefined, lateFields: undefined, record: saved }
      // Input typed during the save is not saved yet.
      const since = changedFields(record, snapshot)
      filling.base = copy(saved)
      Object.assign(record, saved, since)
    }
    return { ...outcome, added: !!found.isNew }
  }

  // ---- drafts
  /** The record keys in a form with several records. If a key is missing later, that record was deleted. */
  const keysIn = (of: Row): Row =>
    Object.fromEntries(Object.entries(of).filter(([field, key]) => field.endsWith('.GUID') && !isBlank(key)))
  let draftRecordKeys: Row = {}
  /** For a draft that was restored into a copy: what stood in the record itself before the user typed. */
  let beforeCopy: Row | undefined
  /** Makes missing fields `null`, because JSON drops `undefined`. */
  const withNulls = (of: Row): Row =>
    Object.fromEntries(Object.entries(of).map(([field, value]) => [field, value ?? null]))
  /** The input to store in the draft. `undefined`: everything is saved. */
  function unsavedInput(): DraftInput | undefined {
    const { base } = filling
    const fields = Object.keys(changed())
    const isNew = !!opened.value.isNew && !gone.value
    if (!fields.length && !hasProgress(achieved)) return undefined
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
      achieved: hasProgress(achieved) ? achieved : undefined,
      ...(gone.value && { gone: true }),
    }
  }
  /** Merges a draft into the open record. `undefined`: the record is new, so there is nothing to merge with. */
  function mergeDraft(typed: DraftInput) {
    // The draft may have been started in a new record, which exists by now.
    const baseValues = typed.before ?? (typed.copied ? undefined : typed.first)
    return opened.value.isNew || !baseValues ? undefined : applyDraft(typed, record, fieldGroups)
  }
  /**
   * Restores a draft into the opened record. Where a colleague has changed the same fields since, `choose` returns
   * those that keep the user's input. Returns `false` if the user has not chosen; then nothing changes.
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
      restored = changedFields({ ...merged, ...chosen }, record)
    } else if (opened.value.isNew) {
      // Fields that the form has set itself give way to those of the draft.
      const { copied = {} } = opened.value
      const ownValues = Object.entries(first).filter(([field, value]) => !isBlank(value) && isBlank(copied[field]))
      filling.setBack(Object.fromEntries(ownValues))
    }
    achieved = typed.achieved ?? noProgress()
    Object.assign(record, restored)
    beforeCopy = before
    // Count the draft as input even where the phone's copy says the same: that copy may be outdated.
    if (isCopy()) for (const field in restored) delete filling.base[field]
    // Forget what earlier attempts sent in fields that need no restoring: it has arrived, or the user changed it back.
    if (!opened.value.isNew)
      for (const { typed } of achieved.tries) for (const field in typed) if (!(field in restored)) delete typed[field]
    filling.count()
    return true
  }

  const { shown, locked, locks, counts, folds, options, lost, doubts, missing } = filling
  return {
    table,
    ...{ record, state, opened, gone, refusal, shown, locked, locks, counts, folds, options, lost, doubts, missing },
    load,
    isCopy,
    moveTo,
    /** Sets the store to open from, before anything was loaded. */
    setStore: (next: FormStore) => void (store = next),
    save,
    changed,
    setBack: (fields: Row) => filling.setBack(fields),
    /** Saves that got no response. */
    tries: () => achieved.tries,
    unanswered: () => isUnconfirmed(achieved),
    /** Notes that the last attempt was refused because the session has expired, and that the user was told. */
    noteRefusal(): void {
      const last = achieved.tries.at(-1)
      if (last) last.told = true
    },
    /** Returns the requests of a step that got no response. */
    unconfirmedSteps: (step: string): Row[] => (achieved.sent[step] ?? []).map(({ data }) => data),
    /** Record key of a new record. */
    id: () => id,
    typedSoFar: unsavedInput,
    restore,
    /** Whether a draft would change anything in the opened record. */
    adds: (typed: DraftInput): boolean => {
      const draft = mergeDraft(typed)
      return !draft || draft.clashes.length > 0 || Object.keys(changedFields(draft.merged, record)).length > 0
    },
  }
}
export type Form = ReturnType<typeof createForm>
