/*
 * Connects an open form with its draft: restores the draft when the record opens, stores each input, and deletes the
 * draft after a save. `draft.ts` lists the other files about drafts.
 *
 * The draft of a form has five phases:
 * - 'opening': the record still has to load, or its stored drafts still have to be restored. A read-only record stays in
 *   this phase.
 * - 'storing': the phone stores what the user types, if the form has a draft.
 * - 'reloading': like 'opening', but the record was open before, and the phone was already storing its draft.
 * - 'stopped': the input was saved, discarded, or moved to the draft of another record.
 * - 'added': the user left the page before the stored drafts were restored, and the input was added to these drafts.
 *
 * What `writeDraft` does to the stored draft:
 *
 * | phase     | on an open page                        | on a closed page, during its save | on a closed page |
 * | --------- | -------------------------------------- | --------------------------------- | ---------------- |
 * | opening   | nothing                                | adds the input, then 'added'      | nothing          |
 * | storing   | replaces it with the current input     | the same                          | the same         |
 * | reloading | replaces it with the current input     | adds the input, then 'added'      | nothing          |
 * | stopped   | deletes it, except for a deferred save | the same                          | the same         |
 * | added     |                                        | nothing                           | nothing          |
 *
 * Once another form has restored the draft, only that form writes it (`draftWriter.ts`).
 */
import { nextTick, onBeforeUnmount, ref, watch } from 'vue'
import { warnStorageFull, onAppHidden } from '@/common/script/keepInput'
import { session } from '@/common/script/session'
import { deleteMediaRows, findUnsentFiles } from '@/components/m-video/localMedia'
import { NewGuid } from '@/core/ids'
import { timeText } from '@/core/dates'
import { withTimeout } from '@/core/withTimeout'
import type { Page, Row } from '@/platform/types'
import type { DraftInput } from './applyDraft'
import { useConflictDialog } from './conflictDialog'
import {
  draftStorageKey,
  isDeferredSave,
  NEW_RECORD_MARK,
  photoPathsOf,
  toDeferredSave,
  withoutLaterInput,
  type DeferredSave,
  type Draft,
} from './draft'
import { createDraftPhotos } from './draftPhotos'
import { createDraftWriter } from './draftWriter'
import type { Form } from './engine'
import type { FileLists, WaitingFile } from './fileLists'
import { keepInputWithPage } from './keepInputWithPage'
import { createOtherDrafts } from './otherDrafts'
import type { PhotoFields } from './photoFields'
import { createDraftRestorer } from './restoreDrafts'
import { forgetRestoreAnswers } from './restoreQuestion'
import { isSavedElsewhere, isSaving, waitForSaves } from './runningSaves'
import type { FormStore } from './store'
import {
  addToDraft,
  deleteDraftPhotos,
  findDraftsOfNewRecords,
  findDraftsOfRecord,
  type StoredDraft,
} from './storedDrafts'
import type { FormTable } from './table'

/**
 * How long an existing record looks on the server for drafts that have created it. On a dead line, a save would wait for
 * this search. Drafts that are not found stay on the phone.
 */
const SEARCH_TIMEOUT_MS = 30_000

export interface DraftOptions {
  /**
   * Returns the draft keys, if they depend on the content of the open record: first the current key, then earlier keys.
   * Without this function, or if it returns no key, the store's draft keys are used.
   */
  draftKeys?: () => string[]
  /** Called when a file of this record was added to the phone or deleted from it. */
  onPhoneFilesChanged?: () => void
}
interface FormContext {
  page: Page
  table: FormTable
  form: Form
  fileLists: FileLists
  photoFields: PhotoFields
  store(): FormStore
  /** Whether the files of this record are stored on the phone, in its media table. */
  onPhone(): boolean
  /** Called as soon as the record has loaded, before its drafts are restored. */
  onLoaded?: () => void
}

export function useDraft(
  { page, table, form, fileLists, photoFields, store, onPhone, onLoaded }: FormContext,
  options: DraftOptions = {},
) {
  const { record, opened } = form
  const formName = table.name ?? page.ref.route
  const hasDrafts = table.drafts !== 'returned' && !!store().draftKey
  const photos = createDraftPhotos({ fileLists, onPhone, recordKey: () => opened.value.key! })
  /** Key under which the file lists of the form find the record's files. '': the files are not ready yet. */
  const mediaKey = ref('')

  // ---- keys
  function draftKeys(): [string, ...string[]] {
    const [current, ...earlier] = options.draftKeys?.() ?? []
    return current ? [current, ...earlier] : [store().draftKey, ...(store().earlierDraftKeys ?? [])]
  }
  /** Returns the record key of a new record, because each new record has a draft of its own. '': the record exists. */
  const keyOfNewRecord = () => (opened.value.isNew ? form.keyIfNew() : '')
  /** Returns the keys under which `runningSaves.ts` knows the saves of this record. */
  function saveKeys(): string[] {
    // If only one such record can exist, its forms share a key, so that each of them waits for the saves of the others.
    const newRecordKey = store().appendOnly === 'one' ? '' : keyOfNewRecord()
    const ofDrafts = draftKeys().map((draftKey) => draftStorageKey(formName, draftKey, newRecordKey))
    // A restored draft keeps its storage key, even if its record gets another record key.
    return [...ofDrafts, writer?.storageKey() ?? '', ...(store().sharedKeys?.(record) ?? [])].filter(Boolean)
  }

  // ---- the draft as it should be stored now
  let phase: 'opening' | 'storing' | 'reloading' | 'stopped' | 'added' = 'opening'
  /** Whether drafts still have to be restored. A read-only record opens without its drafts. */
  const isOpening = () => (phase === 'opening' || phase === 'reloading') && !form.isLocked()
  /** Whether the phone stores what the user types. Also `true` for a form without a draft: `hasUnsavedInput` needs this. */
  const isStoringInput = () => phase === 'storing' || phase === 'reloading'
  /** The part of the draft that is a deferred save. It stays in the draft when the form stores no more input. */
  let deferredSave: DeferredSave | undefined
  /** The latest input, and when it was typed. `isDeferredSave` compares this time. */
  let latest = { input: '', at: '' }
  const currentInput = () => JSON.stringify(form.unsavedInput()?.fields)
  /** Returns when the current input was typed: now, if it has changed since the last call. */
  function noteInputTime(): string {
    const input = currentInput()
    if (input !== latest.input) latest = { input, at: timeText() }
    return latest.at
  }
  /** `undefined`: there is nothing to store, and a stored draft is deleted. */
  function draftToStore(): Draft | undefined {
    const current = photos.current()
    if (phase === 'stopped') return withoutLaterInput({ ...current, saved: deferredSave })
    const typed = form.unsavedInput()
    const isNew = !!opened.value.isNew
    // If an existing record is stored on the phone, new photos alone need no draft: they are uploaded with the record.
    if (!typed && !current.files.length && !(isNew && current.here.length) && !deferredSave) return undefined
    const at = noteInputTime()
    return { ...(isNew && { id: form.keyIfNew() }), fields: {}, ...typed, ...current, at, saved: deferredSave }
  }

  // ---- writing the draft
  /** Whether messages on the page say that the phone is full. Updated when a write fails, and while the user types. */
  const showsStorageFull = ref(false)
  function onStorageFull() {
    showsStorageFull.value = true
    warnStorageFull(page)
  }
  const writer = hasDrafts ? createDraftWriter(formName, draftToStore, onStorageFull) : undefined
  /**
   * Changes the stored draft immediately, as the table at the top of this file says. Don't await anything before
   * `writeNow`: `resumeDraft` may change the phase next.
   */
  async function writeDraft(): Promise<void> {
    if (wasLeftTooEarly()) await addToStoredDrafts()
    else if (phase !== 'added') await writer?.writeNow()
  }
  /** Call this after each input: writes the draft soon. */
  function scheduleWrite() {
    showsStorageFull.value = !!writer?.isStorageFull()
    if (phase !== 'stopped') writer?.scheduleWrite()
  }
  /** Deletes the draft, and stores no more input until `resumeDraft` is called or the next record opens. */
  function stopAndDeleteDraft() {
    deferredSave = undefined
    phase = 'stopped'
    return writeDraft()
  }
  /** Call this after a write: deletes the rows of photos that the stored draft lists now, unless the phone was full. */
  async function deletePhotoRows(): Promise<void> {
    if (!writer?.isStorageFull()) await photos.deleteRows()
  }
  if (writer) {
    watch(record, scheduleWrite)
    onAppHidden(() => writer.writeNow())
    // Don't call `writeDraft` here: it would end the phase 'opening', and a save that still waits for the stored drafts
    // would be sent without them.
    onBeforeUnmount(() => writer.writeNow())
  } else if (table.drafts === 'returned') keepInputWithPage(page, table, form)

  // ---- after the user has left the page
  const userId = session.userId()
  /**
   * Whether the form may still restore drafts, or add input to them. After a closed page has saved, another page may
   * open its drafts. Another user may sign in, too.
   */
  const mayChangeDrafts = () => page.ref.alive || (isSaving(page.ref) && session.userId() === userId)
  /** A closed page does not restore drafts: it can't ask the user, and no component could take over the photos. */
  const canRestore = (drafts: StoredDraft[]) => page.ref.alive || !drafts.length
  /**
   * Whether the user left before the drafts were restored. Then nothing may be sent. Check this before
   * `writeDraft`, which adds the input to these drafts.
   */
  const wasLeftTooEarly = () => isOpening() && !page.ref.alive
  /** Whether the phone had no room for the input in `addToStoredDrafts`. */
  let isInputLost = false
  /** Keeps the input of a page that was left too early, until the user opens the record again. */
  async function addToStoredDrafts(): Promise<void> {
    const input = form.unsavedInput()
    if (!hasDrafts || !input || !mayChangeDrafts()) return
    phase = 'added'
    const [draftKey] = draftKeys()
    const isStored = opened.value.isNew
      ? await storeAsSeparateRecord(draftKey, input)
      : await addToDraft(formName, draftKey, input)
    isInputLost = !isStored
  }
  /** Stores input under a new record key: the form has opened with the key of a stored draft, which is another record. */
  function storeAsSeparateRecord(draftKey: string, input: DraftInput): Promise<boolean> {
    const id = NewGuid()
    const separateInput = JSON.parse(JSON.stringify(input).replaceAll(form.keyIfNew(), id))
    return addToDraft(formName, draftKey + NEW_RECORD_MARK + id, { ...separateInput, id })
  }

  // ---- opening a record
  const { choosing, choose } = useConflictDialog(table, page.ref)
  const restorer = createDraftRestorer({ page, table, form, photoFields, store, choose })
  /** Resolves when the latest `load` has ended. `startNextRecord` does not change this. */
  let loading: Promise<void> = Promise.resolve()
  /** Resolves when the drafts that were found are restored, with their photos. */
  let restoring: Promise<void> | undefined
  /**
   * Input that the user typed before the form had to load its record again: it could not read the photos of its drafts,
   * or it noticed that another page was still saving the record. This input is put back.
   */
  let typedBeforeReload: Row = {}
  async function restoreAndStart(drafts: StoredDraft[]): Promise<void> {
    deferredSave = undefined
    photos.setLocal([])
    const restored = await restorer.restoreDrafts(drafts)
    typedBeforeReload = form.state.value === 'failed' ? form.unsavedFields() : {}
    if (restored === 'unanswered' || restored === 'notLoaded' || !mayChangeDrafts()) return
    const { draft, storageKeys } = restored
    if (draft) {
      await nextTick()
      photos.setLocal(draft.here ?? [])
      await photos.move(draft.files)
      latest = { input: currentInput(), at: draft.at ?? timeText() }
      deferredSave = draft.saved
    }
    phase = 'storing'
    // Write the new draft before the old drafts and the photos' rows in the media table are deleted. Otherwise input
    // would be lost if the app closed in between.
    await writer?.start(draftKeys()[0], keyOfNewRecord(), storageKeys)
    // Store what the user has typed while the form was looking for drafts.
    if (currentInput()) scheduleWrite()
    await deletePhotoRows()
  }
  /** Call this as soon as a record has loaded. The form may have had another record before. */
  function beginOpening(): void {
    // The files of this record are not ready yet.
    mediaKey.value = ''
    // This may be the next new record. Write nothing more to the draft of the last one.
    if (phase === 'stopped') writer?.stop()
    phase = writer?.storageKey() ? 'reloading' : 'opening'
    Object.assign(record, typedBeforeReload)
    onLoaded?.()
  }
  const findOwnDrafts = async () =>
    hasDrafts ? findDraftsOfRecord(formName, draftKeys(), store().ownsEarlierDraft) : []
  /** Returns the drafts of new records that have become this existing record, except for the `known` drafts. */
  async function findDraftsThatCreatedRecord(known: StoredDraft[]): Promise<StoredDraft[]> {
    const ofNewRecords = await findDraftsOfNewRecords(formName)
    const search = restorer.findDraftsThatCreatedRecord(ofNewRecords, known)
    return (await withTimeout(SEARCH_TIMEOUT_MS, search)) ?? []
  }
  /** Opens the record and restores its drafts. `keys`: see `waitForSaves`. */
  async function openRecord(keys = saveKeys()): Promise<void> {
    const waits = hasDrafts || table.drafts === 'returned'
    const saved = waits && !form.isLocked() ? await waitForSaves(page, keys) : undefined
    const [firstKey] = draftKeys()
    // Read the drafts first: a new record opens with the record key of its draft. A draft that another page is still
    // saving becomes a record of its own.
    let drafts = (await findOwnDrafts()).filter(({ storageKey }) => !isSavedElsewhere(page.ref, [storageKey]))
    if (!(await form.load(drafts[0]?.draft.id || NewGuid(), saved))) return
    beginOpening()
    // Read the drafts again if the draft key has changed: for some records, the key depends on the loaded content.
    if (draftKeys()[0] !== firstKey) drafts = await findOwnDrafts()
    // For a new record, don't await anything until `restoring` is set: its rows already call `waitForRestore`.
    if (!opened.value.isNew && hasDrafts && !form.isLocked()) {
      drafts = [...drafts, ...(await findDraftsThatCreatedRecord(drafts))]
      // Only now all drafts of the record are known. If another page is saving one of them, wait and start again.
      const draftsAndRecord = [...saveKeys(), ...drafts.map(({ storageKey }) => storageKey)]
      if (isSavedElsewhere(page.ref, draftsAndRecord)) {
        typedBeforeReload = form.unsavedFields()
        form.state.value = 'loading'
        return openRecord(draftsAndRecord)
      }
    }
    // A read-only record opens without its drafts. They stay on the phone.
    restoring = form.isLocked() || !canRestore(drafts) ? undefined : restoreAndStart(drafts)
    await restoring
    mediaKey.value = opened.value.key ?? ''
  }

  return {
    ...{ mediaKey, choosing, saveKeys, writeDraft, isOpening, isStoringInput, wasLeftTooEarly, showsStorageFull },
    ...createOtherDrafts(formName, restorer, () => photos.current().here),
    /**
     * Opens the record and restores its drafts. Don't call this while an open record has new input: input that the phone
     * has not stored yet is lost.
     */
    load: () => (loading = openRecord()),
    /** Resolves when the record is open and its drafts are restored, or when it could not be loaded. */
    loaded: () => loading,
    /**
     * Resolves when the drafts of the open record are found and restored, so that a save includes this input. Does not
     * wait for a record that is not open: it may never open.
     */
    async waitForDrafts(): Promise<void> {
      if (form.state.value === 'ready') await loading
      await restoring
    },
    /** Resolves when the drafts that were found are restored. Does not wait for the search for drafts. */
    waitForRestore: () => restoring,
    /** Starts another new record, in a form that stays open after each save. */
    async startNextRecord() {
      await stopAndDeleteDraft()
      forgetRestoreAnswers(page)
      await openRecord()
    },
    /** Whether the phone has no room for the draft. */
    isStorageFull: () => isInputLost || !!writer?.isStorageFull(),
    /** Call this before an online save: the record gets only photos that the form shows. See `draftPhotos.ts`. */
    showUnreadPhotos: () => photos.showUnread(),
    /** Call this when the files have changed. `paths`: photos that were added on the phone (`added`) or deleted. */
    async noteFileChange(paths: string[] = [], added = false) {
      photos.noteChange(paths, added)
      // Write the draft immediately: the next photo may open the camera, and the phone may close the app meanwhile.
      if (added && isStoringInput()) void writeDraft()
      else scheduleWrite()
      if (onPhone()) options.onPhoneFilesChanged?.()
      if (!added || onPhone()) return
      // The form may have gone online while the photo was being chosen.
      await photos.move()
      await writeDraft()
      await deletePhotoRows()
    },
    /**
     * Moves the draft and its files after the form has changed to another store. `waiting`: files that were waiting for
     * an upload in the previous store.
     */
    async moveToStore(waiting: WaitingFile[]) {
      await writer?.moveTo(draftKeys()[0], keyOfNewRecord())
      // Clear the key, so that the file list of the new store reads the files only after they are moved.
      mediaKey.value = ''
      await nextTick()
      await photos.move(waiting)
      mediaKey.value = opened.value.key ?? ''
      await writeDraft()
      await deletePhotoRows()
    },

    // ---- after a save, or when the user leaves
    /** Deletes the draft, but not its photos: its input was saved, or moved to another draft. */
    async finishDraft() {
      // Offline, keep the rows in the media table: the photos belong to the saved record. Online, delete the rows that
      // a full phone may still have, because these photos are being uploaded.
      const sent = onPhone() ? [] : photoPathsOf(photos.current())
      photos.setLocal([])
      // Don't await anything before this: the caller doesn't wait for `finishDraft`, and may call `resumeDraft` next.
      await stopAndDeleteDraft()
      if (sent.length) await deleteMediaRows((await findUnsentFiles(sent)) ?? [])
    },
    /** Discards the input of this form. Its deferred save stays in the draft, unless `withDeferredSave` is set. */
    async discardInput({ withDeferredSave = false } = {}): Promise<void> {
      if (withDeferredSave) deferredSave = undefined
      form.showProblems(undefined)
      phase = 'stopped'
      await writeDraft()
      await photoFields.deletePhotos(record)
      await deleteDraftPhotos(photos.current(), deferredSave)
    },
    /** Stores input in the draft again, for a form that stays open after its save. */
    resumeDraft() {
      // A page with several forms also calls this for forms that are still 'opening'.
      if (phase === 'stopped') phase = 'storing'
      scheduleWrite()
    },
    /**
     * Makes the whole draft a deferred save: the user reads that the input is saved, although only the draft has it.
     */
    async deferSave() {
      const draft = isStoringInput() && draftToStore()
      if (!draft) return
      const earlier = deferredSave
      deferredSave = toDeferredSave(draft)
      await writeDraft()
      if (writer?.isStorageFull()) deferredSave = earlier
    },
    hasDeferredSave: () => !!deferredSave,
    /** Whether input or photos were added since the deferred save. */
    hasInputSinceDeferredSave: () => !!deferredSave && !isDeferredSave(draftToStore()!),
    /** Whether photos were added since the deferred save, or without one. Discarding the draft would delete them. */
    hasPhotosSinceDeferredSave: () =>
      photoPathsOf(photos.current()).some((photo) => !deferredSave?.photos.includes(photo)),
    /**
     * Moves the input of this new record to the draft of an existing record that replaces it. `accepts`: whether the
     * existing record has the field. `false`: the phone has no room for that draft.
     */
    async moveInputToDraftOf(replacement: FormStore, accepts: (field: string) => boolean): Promise<boolean> {
      const { fields, first, files, here, at } = draftToStore() ?? {}
      if (!fields) return true
      const accepted = Object.fromEntries(Object.entries(fields).filter(([field]) => accepts(field)))
      // `first`: what the new record contained before the user typed. The existing record may have changed since.
      const input = { fields: accepted, before: first, files, here, at }
      const isMoved = await addToDraft(formName, replacement.draftKey, input)
      if (isMoved) await stopAndDeleteDraft()
      return isMoved
    },
  }
}
export type FormDraft = ReturnType<typeof useDraft>
