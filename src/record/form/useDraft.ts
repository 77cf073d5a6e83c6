/*
 * Connects an open form with its draft: restores the draft when the record opens, stores each input, and deletes the
 * draft after a save. `draft.ts` lists the other files about drafts. The form is always in one of these phases:
 *
 * | phase     | begins when                                               | `writeDraft` does to the stored draft  |
 * | --------- | --------------------------------------------------------- | -------------------------------------- |
 * | opening   | a record opens                                            | nothing                                |
 * | storing   | the drafts are restored, or `resumeDraft` is called       | replaces it with the current input     |
 * | reloading | the record loads again after 'storing'                    | replaces it with the current input     |
 * | stopped   | the input was saved, discarded, or moved to another draft | deletes it, except for a deferred save |
 * | added     | the user has left too early, see below                    | nothing                                |
 *
 * If the user leaves during 'opening' or 'reloading', nothing may be sent. If the page is still saving, the next
 * `writeDraft` then adds the input to the stored drafts, and 'added' begins. Otherwise `writeDraft` does nothing.
 *
 * `load` opens a record in this order:
 * 1. Wait for saves by other pages, find the drafts, and load the record. 'opening' or 'reloading' begins.
 * 2. For an existing record, search for drafts from before its first save. If another page is saving one of the drafts
 *    or the record, begin again.
 * 3. Restore the drafts, and write the new draft in their place. `waitForRestore` waits for this step alone, and only
 *    once it has begun.
 * 4. Let the file lists read the files (`mediaKey`). `loaded` waits for all steps.
 */
import { nextTick, onBeforeUnmount, ref, watch } from 'vue'
import { warnStorageFull, onAppHidden } from '@/common/script/keepInput'
import { session } from '@/common/script/session'
import { deleteMediaRows, findUnsentFiles } from '@/components/m-video/localMedia'
import { NewGuid } from '@/core/ids'
import { withTimeout } from '@/core/withTimeout'
import type { Page, Row } from '@/platform/types'
import type { DraftInput } from './applyDraft'
import { useConflictDialog } from './conflictDialog'
import { draftStorageKey, NEW_RECORD_MARK, photoPathsOf, toDeferredSave, type Draft } from './draft'
import { createDraftContent } from './draftContent'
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

/**
 * Adds input to the drafts that its form has not restored. `newRecordKey`: '' for an existing record. Returns `false` if
 * the phone has no room for the input.
 */
function addToUnrestoredDrafts(
  formName: string,
  draftKey: string,
  input: DraftInput,
  newRecordKey: string,
): Promise<boolean> {
  if (!newRecordKey) return addToDraft(formName, draftKey, input)
  // The form has opened with the record key of a stored draft. The input is another record, so give it another key.
  const id = NewGuid()
  const separateInput = JSON.parse(JSON.stringify(input).replaceAll(newRecordKey, id))
  return addToDraft(formName, draftKey + NEW_RECORD_MARK + id, { ...separateInput, id })
}
async function deleteRowsOf(photoPaths: string[]): Promise<void> {
  if (photoPaths.length) await deleteMediaRows((await findUnsentFiles(photoPaths)) ?? [])
}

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
  const content = createDraftContent(form, photos)
  const { hasDeferredSave, hasInputSinceDeferredSave, hasPhotosSinceDeferredSave } = content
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

  // ---- phases
  let phase: 'opening' | 'storing' | 'reloading' | 'stopped' | 'added' = 'opening'
  /** Whether drafts still have to be restored. A read-only record stays in the phase 'opening', without its drafts. */
  const isOpening = () => (phase === 'opening' || phase === 'reloading') && !form.isLocked()
  /** Whether the phone stores what the user types. Also `true` for a form without a draft: `hasUnsavedInput` needs this. */
  const isStoringInput = () => phase === 'storing' || phase === 'reloading'
  /** `undefined`: there is nothing to store, and a stored draft is deleted. */
  const draftToStore = () => (phase === 'stopped' ? content.deferredPart() : content.wholeDraft())

  // ---- writing the draft
  /** Whether messages on the page say that the phone is full. Updated when a write fails, and while the user types. */
  const showsStorageFull = ref(false)
  function onStorageFull() {
    showsStorageFull.value = true
    warnStorageFull(page)
  }
  /** Once another form has restored the draft, only that form writes it. */
  const writer = hasDrafts ? createDraftWriter(formName, draftToStore, onStorageFull) : undefined
  /**
   * Changes the stored draft immediately, as the table at the top of this file says. Not `async`: the phase may change as
   * soon as this function returns, so it can't wait for anything before it reads the draft.
   */
  function writeDraft(): Promise<void> {
    if (wasLeftTooEarly()) return addToStoredDrafts()
    return phase === 'added' || !writer ? Promise.resolve() : writer.writeNow()
  }
  /** Call this after each input: writes the draft soon. */
  function scheduleWrite() {
    showsStorageFull.value = !!writer?.isStorageFull()
    if (phase !== 'stopped') writer?.scheduleWrite()
  }
  /**
   * Deletes the draft except for its deferred save, and stores no more input until `resumeDraft` is called or the next
   * record opens.
   */
  function stopStoringInput(): Promise<void> {
    phase = 'stopped'
    return writeDraft()
  }
  /** The same, and deletes the deferred save, too. */
  function stopAndDeleteDraft(): Promise<void> {
    content.setDeferredSave(undefined)
    return stopStoringInput()
  }
  /** Call this after a write: deletes the rows of photos that the stored draft lists now, unless the phone was full. */
  async function deletePhotoRows(): Promise<void> {
    if (!writer?.isStorageFull()) await photos.deleteRows()
  }
  async function writeDraftAndDeletePhotoRows(): Promise<void> {
    await writeDraft()
    await deletePhotoRows()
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
  /**
   * Whether the user left before the drafts were restored. Then nothing may be sent. Check this before `writeDraft`,
   * which adds the input to these drafts: then the phase is 'added', and this function returns `false`.
   */
  const wasLeftTooEarly = () => isOpening() && !page.ref.alive
  /** Whether the phone had no room for the input in `addToStoredDrafts`. */
  let isInputLost = false
  /** Keeps the input of a page that was left too early, until the user opens the record again. */
  async function addToStoredDrafts(): Promise<void> {
    const input = form.unsavedInput()
    if (!hasDrafts || !input || !mayChangeDrafts()) return
    phase = 'added'
    isInputLost = !(await addToUnrestoredDrafts(formName, draftKeys()[0], input, keyOfNewRecord()))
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
  /** Opens the record and restores its drafts. `keys`: see `waitForSaves`. */
  async function openRecord(keys = saveKeys()): Promise<void> {
    const waits = hasDrafts || table.drafts === 'returned'
    const savedRecord = waits && !form.isLocked() ? await waitForSaves(page, keys) : undefined
    const [keyBeforeLoading] = draftKeys()
    // Read the drafts first: a new record opens with the record key of its draft. A draft that another page is still
    // saving becomes a record of its own.
    let drafts = (await findOwnDrafts()).filter(({ storageKey }) => !isSavedElsewhere(page.ref, [storageKey]))
    if (!(await form.load(drafts[0]?.draft.id || NewGuid(), savedRecord))) return
    beginOpening()
    // Read the drafts again if the draft key has changed: for some records, the key depends on the loaded content.
    if (draftKeys()[0] !== keyBeforeLoading) drafts = await findOwnDrafts()
    // Don't let a new record wait any longer: its rows already call `waitForRestore`.
    if (opened.value.isNew || !hasDrafts || form.isLocked()) return restoreAndShowFiles(drafts)
    // The record may also have drafts from before its first save, if that save got no response.
    const allDrafts = [...drafts, ...(await findDraftsThatCreatedRecord(drafts))]
    // Only now all drafts of the record are known. If another page is saving one of them, wait and start again.
    const draftsAndRecord = [...saveKeys(), ...allDrafts.map(({ storageKey }) => storageKey)]
    if (!isSavedElsewhere(page.ref, draftsAndRecord)) return restoreAndShowFiles(allDrafts)
    typedBeforeReload = form.unsavedFields()
    form.state.value = 'loading'
    return openRecord(draftsAndRecord)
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
  /** Restores the drafts, and then lets the file lists read the files of the record. */
  async function restoreAndShowFiles(drafts: StoredDraft[]): Promise<void> {
    // A closed page can't ask the user about drafts, and no component could take over their photos. A read-only record
    // opens without its drafts, too. They stay on the phone.
    const skipsDrafts = form.isLocked() || (!page.ref.alive && drafts.length > 0)
    restoring = skipsDrafts ? undefined : restoreAndStart(drafts)
    await restoring
    mediaKey.value = opened.value.key ?? ''
  }
  /** Restores the drafts, and then begins to store the input, unless the user has left without an answer. */
  async function restoreAndStart(drafts: StoredDraft[]): Promise<void> {
    content.setDeferredSave(undefined)
    photos.setLocal([])
    const restored = await restorer.restoreDrafts(drafts)
    typedBeforeReload = form.state.value === 'failed' ? form.unsavedFields() : {}
    if (restored === 'unanswered' || restored === 'notLoaded' || !mayChangeDrafts()) return
    if (restored.draft) await continueDraft(restored.draft)
    await startStoring(restored.storageKeys)
  }
  /** Takes over what belongs to the restored input: the photos, the time of the input, and the deferred save. */
  async function continueDraft(draft: Draft): Promise<void> {
    await nextTick()
    photos.setLocal(draft.here ?? [])
    await photos.move(draft.files)
    content.continueDraft(draft)
  }
  /** Begins to store the input in a new draft. `restoredKeys`: storage keys of the drafts that the new draft replaces. */
  async function startStoring(restoredKeys: string[]): Promise<void> {
    phase = 'storing'
    // Write the new draft before the old drafts and the photos' rows in the media table are deleted. Otherwise input
    // would be lost if the app closed in between.
    await writer?.start(draftKeys()[0], keyOfNewRecord(), restoredKeys)
    // Store what the user has typed while the form was looking for drafts.
    if (form.unsavedInput()) scheduleWrite()
    await deletePhotoRows()
  }

  return {
    ...{ mediaKey, choosing, saveKeys, writeDraft, isOpening, isStoringInput, wasLeftTooEarly, showsStorageFull },
    ...{ hasDeferredSave, hasInputSinceDeferredSave, hasPhotosSinceDeferredSave },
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
      await writeDraftAndDeletePhotoRows()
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
      await writeDraftAndDeletePhotoRows()
    },

    // ---- after a save, or when the user leaves
    /** Deletes the draft, but not its photos: its input was saved, or moved to another draft. */
    finishDraft(): Promise<void> {
      // Offline, keep the rows in the media table: the photos belong to the saved record. Online, delete the rows that
      // a full phone may still have, because these photos are being uploaded.
      const sent = onPhone() ? [] : photoPathsOf(photos.current())
      photos.setLocal([])
      // Not `async`: the caller may call `resumeDraft` as soon as this function returns.
      const whenDeleted = stopAndDeleteDraft()
      return whenDeleted.then(() => deleteRowsOf(sent))
    },
    /** Discards the input of this form. Its deferred save stays in the draft, unless `withDeferredSave` is set. */
    async discardInput({ withDeferredSave = false } = {}): Promise<void> {
      form.showProblems(undefined)
      await (withDeferredSave ? stopAndDeleteDraft() : stopStoringInput())
      await photoFields.deletePhotos(record)
      await deleteDraftPhotos(photos.current(), content.deferredSave())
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
      const draft = isStoringInput() && content.wholeDraft()
      if (!draft) return
      const earlier = content.deferredSave()
      content.setDeferredSave(toDeferredSave(draft))
      await writeDraft()
      // Without room on the phone, the input is not saved.
      if (writer?.isStorageFull()) content.setDeferredSave(earlier)
    },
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
