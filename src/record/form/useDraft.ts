/*
 * Connects an open form with its draft: restores the draft when the record opens, stores each input, and deletes the
 * draft after a save. `draft.ts` lists the other files about drafts.
 */
import { nextTick, onBeforeUnmount, ref, watch } from 'vue'
import { warnStorageFull, onAppHidden } from '@/common/script/keepInput'
import {
  toPendingAttachment,
  deleteMediaRows,
  fileLocation,
  assignFiles,
  findUnsentFiles,
} from '@/components/m-video/localMedia'
import { NewGuid } from '@/core/ids'
import { timeText } from '@/core/dates'
import type { Page } from '@/platform/types'
import { useConflictDialog } from './conflictDialog'
import { deferredSaveOf, isDeferredSave, photoPathsOf, toDeferredSave, type DeferredSave, type Draft } from './draft'
import { createDraftWriter } from './draftWriter'
import type { Form } from './engine'
import type { createFormFiles, Waiting } from './files'
import { keepInputWithPage } from './keepInputWithPage'
import { createDraftRestorer } from './restoreDrafts'
import { forgetRestoreAnswers } from './restoreQuestion'
import type { FormStore } from './store'
import {
  addToDraft,
  deleteDraftPhotos,
  discardStoredDraft,
  findDraftsOfNewRecords,
  findDraftsOfRecord,
  movePhotosToMediaTable,
  type StoredDraft,
} from './storedDrafts'
import type { FormTable } from './table'

interface FormContext {
  page: Page
  table: FormTable
  form: Form
  files: ReturnType<typeof createFormFiles>
  store(): FormStore
  /** Whether the files of this record are stored on the phone, in its media table. */
  onPhone(): boolean
  /**
   * Returns the draft keys, if they depend on the content of the open record: first the current key, then earlier keys.
   * Without this function, or if it returns no key, the store's draft keys are used.
   */
  names?: () => string[]
}

export function useDraft({ page, table, form, files, store, onPhone, names = () => [] }: FormContext) {
  const { record, opened } = form
  const formName = table.name ?? page.ref.route
  const hasDrafts = table.drafts !== 'returned' && !!store().draftKey
  const mediaKey = ref('')
  /**
   * Whether input is written to the draft: `false` until the drafts are restored, and after the input was saved or
   * discarded.
   */
  let isStoring = false
  /** The part of the draft that is a deferred save. It stays in the draft when the form stores no more input. */
  let deferredSave: DeferredSave | undefined
  /** Paths of the draft's photos that are in the phone's media table. */
  let localPhotos: string[] = []

  // ---- the draft of the open record
  const draftKeys = () =>
    (names().length ? names() : [store().draftKey, ...(store().earlierDraftKeys ?? [])]) as [string, ...string[]]
  const newRecordKey = () => (opened.value.isNew ? form.id() : '')
  /** The latest input, and when it was typed. */
  let latest = { input: '', at: '' }
  const currentInput = () => JSON.stringify(form.typedSoFar()?.fields)
  function currentDraft(): Draft | undefined {
    const waiting = files.waitingOnline()
    if (!isStoring) return deferredSaveOf({ files: waiting, here: localPhotos, saved: deferredSave })
    const typed = form.typedSoFar()
    const isNew = !!opened.value.isNew
    // If an existing record is stored on the phone, new photos alone need no draft: they are uploaded with the record.
    if (!typed && !waiting.length && !(isNew && localPhotos.length) && !deferredSave) return undefined
    const input = currentInput()
    if (input !== latest.input) latest = { input, at: timeText() }
    return {
      ...(isNew && { id: form.id() }),
      fields: {},
      ...typed,
      files: waiting,
      here: localPhotos,
      at: latest.at,
      saved: deferredSave,
    }
  }
  const writer = hasDrafts ? createDraftWriter(formName, currentDraft, () => warnStorageFull(page)) : undefined
  const writeDraft = async () => writer?.writeNow()
  const updateDraft = () => void (isStoring && writer?.scheduleWrite())
  if (writer) {
    watch(record, updateDraft)
    onAppHidden(() => writer.writeNow())
    onBeforeUnmount(() => writer.writeNow())
  } else if (table.drafts === 'returned') keepInputWithPage(table, form)
  /** Stores no more input, and deletes the draft. */
  function endDraft() {
    deferredSave = undefined
    isStoring = false
    return writeDraft()
  }

  // ---- opening a record
  const { choosing, choose } = useConflictDialog(table)
  const restorer = createDraftRestorer({ page, table, form, files, store, choose })
  /** Resolves when the drafts are restored, with their photos. A save waits until then. */
  let restoring: Promise<void> | undefined
  async function restoreAndStart(drafts: StoredDraft[]): Promise<void> {
    deferredSave = undefined
    localPhotos = []
    const restored = await restorer.restoreDrafts(drafts)
    if (!restored) return
    const { draft, storageKeys } = restored
    if (draft) {
      await nextTick()
      localPhotos = draft.here ?? []
      await movePhotos(draft.files)
      latest = { input: currentInput(), at: draft.at ?? timeText() }
      deferredSave = draft.saved
    }
    isStoring = true
    // `start` deletes the old drafts only after it has written the new draft, which contains their input.
    await writer?.start(draftKeys()[0], newRecordKey(), storageKeys)
    await deletePhotoRows()
  }
  /** Opens the record and restores its drafts. `onLoaded` is called as soon as the record is loaded. */
  async function load(onLoaded = () => {}): Promise<void> {
    const findDrafts = async (): Promise<StoredDraft[]> =>
      hasDrafts ? findDraftsOfRecord(formName, draftKeys(), store().ownsEarlierDraft) : []
    const [firstKey] = draftKeys()
    let drafts = await findDrafts()
    const isFree = ({ isBeingSaved }: StoredDraft) => !isBeingSaved
    if (!(await form.load(drafts.find(isFree)?.draft.id || NewGuid()))) return
    onLoaded()
    // Read the drafts again if the draft key has changed: for some records, the key depends on the loaded content.
    if (draftKeys()[0] !== firstKey) drafts = await findDrafts()
    if (opened.value.isNew) drafts = drafts.filter(isFree)
    else if (hasDrafts)
      drafts = [...drafts, ...(await restorer.findDraftsOfThisRecord(await findDraftsOfNewRecords(formName), drafts))]
    restoring = form.locked() ? undefined : restoreAndStart(drafts)
    await restoring
    mediaKey.value = opened.value.key ?? ''
  }

  // ---- photos
  /**
   * Moves photos to where this form needs them: the phone's media table offline, the list of pending uploads online.
   */
  async function movePhotos(waiting: Waiting[] = []): Promise<void> {
    // Remove duplicates: on a full phone, a photo can be both in the media table and in the list of pending uploads.
    if (onPhone()) localPhotos = [...new Set([...localPhotos, ...waiting.map(fileLocation)])]
    const rows = await findUnsentFiles(localPhotos)
    if (onPhone()) await assignFiles(rows, waiting, opened.value.key!)
    else files.resume([...waiting, ...rows.map(toPendingAttachment)])
  }
  /**
   * Deletes the rows of the draft's photos from the phone's media table: online, the draft itself lists its photos. If
   * the phone is full, the rows stay, because the draft could not be written.
   */
  async function deletePhotoRows(): Promise<void> {
    if (onPhone() || !localPhotos.length || writer?.isStorageFull()) return
    await deleteMediaRows(await findUnsentFiles(localPhotos))
    localPhotos = []
  }

  return {
    mediaKey,
    choosing,
    load,
    /** Starts another new record, in a form that stays open after each save. */
    async startNextRecord(onLoaded: () => void) {
      await endDraft()
      forgetRestoreAnswers(page)
      await load(onLoaded)
    },
    updateDraft,
    writeDraft,
    markSaving: <T>(save: Promise<T>): Promise<T> => writer?.markSaving(save) ?? save,
    isStoringInput: () => isStoring,
    /** Whether the phone has no room for the draft. */
    isStorageFull: () => !!writer?.isStorageFull(),
    waitForRestore: () => restoring,
    /** Call this when photos were added on the phone (`added`) or deleted. `paths`: the paths of these photos. */
    async noteFileChange(paths: string[] = [], added = false) {
      localPhotos = [...localPhotos.filter((path) => !paths.includes(path)), ...(added ? paths : [])]
      // Write the draft immediately: the next photo may open the camera, and the phone may close the app meanwhile.
      if (added && isStoring) void writeDraft()
      else updateDraft()
      if (!added || onPhone()) return
      // The form may have gone online while the photo was being chosen.
      await movePhotos()
      await writeDraft()
      await deletePhotoRows()
    },

    // ---- after a save, or when the user leaves
    /** Deletes the draft, because its input was saved or moved to another draft. */
    async deleteDraft() {
      // Offline, keep the rows in the media table: the photos belong to the saved record. Online, delete the rows that
      // a full phone may still have, because these photos are being uploaded.
      const sent = onPhone() ? [] : [...localPhotos, ...files.waitingOnline().map(fileLocation)]
      localPhotos = []
      await endDraft()
      if (sent.length) await deleteMediaRows(await findUnsentFiles(sent))
    },
    /** Discards the input of this form. A deferred save stays in the draft, unless `all` is set. */
    async discardInput(all = false): Promise<void> {
      if (all) deferredSave = undefined
      isStoring = false
      await files.deletePhotos(record)
      await deleteDraftPhotos({ files: files.waitingOnline(), here: localPhotos }, deferredSave)
      await writeDraft()
    },
    /** Stores input in the draft again, for a form that stays open after its save. */
    resumeDraft() {
      isStoring = true
      updateDraft()
    },
    /** Makes the whole draft a deferred save: the user reads that the input is saved, although only the draft has it. */
    async deferSave() {
      const draft = isStoring && currentDraft()
      if (!draft) return
      const earlier = deferredSave
      deferredSave = toDeferredSave(draft)
      await writeDraft()
      if (writer?.isStorageFull()) deferredSave = earlier
    },
    /** Whether input or photos were added since the deferred save. `undefined`: there is none. */
    hasInputSinceDeferredSave: () => deferredSave && !isDeferredSave(currentDraft()!),
    /** Whether discarding the draft would delete photos. */
    hasUnsavedPhotos: () =>
      photoPathsOf({ files: files.waitingOnline(), here: localPhotos }).some(
        (photo) => !deferredSave?.photos.includes(photo),
      ),

    // ---- drafts of other records of the same form, and other stores
    addToDraftOf: async (next: FormStore, input: Draft, isSaved?: boolean) =>
      hasDrafts && addToDraft(formName, next.draftKey, { ...input, here: localPhotos }, isSaved),
    /** Discards the drafts of another record, except for deferred saves. */
    async discardDraftsOf(next: FormStore): Promise<void> {
      for (const stored of hasDrafts ? await findDraftsOfRecord(formName, [next.draftKey]) : [])
        if (!stored.isBeingSaved) await discardStoredDraft(stored)
    },
    /**
     * Asks the user about the drafts of another record, and returns the drafts that the user has not discarded, the
     * newest last. Their photos move to the phone's media table, under `recordKey`.
     */
    async askAboutDraftsOf(next: FormStore, recordKey: string): Promise<Draft[]> {
      if (!hasDrafts) return []
      // Ask about all drafts first: the caller puts all returned drafts into its form.
      await restorer.discardUnwanted(await findDraftsOfRecord(formName, [next.draftKey]))
      const drafts = await findDraftsOfRecord(formName, [next.draftKey])
      await Promise.all(drafts.map((stored) => movePhotosToMediaTable(stored, recordKey)))
      return drafts.map(({ draft }) => draft)
    },
    /**
     * Moves the input of this new record to the draft of an existing record that replaces it. `accepts`: whether the
     * existing record has the field.
     */
    async moveInputToDraftOf(next: FormStore, accepts: (field: string) => boolean) {
      const { fields, first, files, here, at } = currentDraft() ?? {}
      if (!fields || !hasDrafts) return
      const accepted = Object.fromEntries(Object.entries(fields).filter(([field]) => accepts(field)))
      if (await addToDraft(formName, next.draftKey, { fields: accepted, before: first, files, here, at }))
        await endDraft()
    },
    /**
     * Moves the draft and its files after the form has changed to another store. `waiting`: files that were waiting for
     * an upload in the previous store.
     */
    async moveToStore(waiting: Waiting[]) {
      await writer?.moveTo(draftKeys()[0], newRecordKey())
      // Clear the key, so that the file list of the new store reads the files only after they are moved.
      mediaKey.value = ''
      await nextTick()
      await movePhotos(waiting)
      mediaKey.value = opened.value.key ?? ''
      await writeDraft()
      await deletePhotoRows()
    },
  }
}
