/* Stores the input of a form as a draft while the user fills in the form. When the record is opened again, asks the
   user whether to restore the draft. */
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
import {
  forgetRestoreAnswers,
  confirmRestore,
  createFormDrafts,
  deleteDraftPhotos,
  deleteStoredDraft,
  discardStoredDraft,
  isDeferredSave,
  mergeDrafts,
  photoPathsOf,
  movePhotosToMediaTable,
  deferredSaveOf,
  toDeferredSave,
  type Draft,
  type DraftSummary,
  type StoredDraft,
} from './draft'
import type { Form } from './engine'
import type { createFormFiles, Waiting } from './files'
import { keepInputWithPage } from './keepInputWithPage'
import { findArrivedAttempt, keyOfFoundRecord, isUnconfirmed, emptyProgress } from './saving'
import type { FormStore } from './store'
import { recordName, type FormTable } from './table'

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
  const { record, state, opened } = form
  const mediaKey = ref('')
  /**
   * Whether input is written to the draft: `false` until the drafts are restored, and after the input was saved or
   * discarded.
   */
  let isStoring = false
  /** The part of the draft that was saved offline. */
  let deferredSave: Draft['saved']
  /** Paths of the draft's photos that are in the phone's media table. */
  let localPhotos: string[] = []
  const draftKeys = () =>
    (names().length ? names() : [store().draftKey, ...(store().earlierDraftKeys ?? [])]) as [string, ...string[]]
  const draftKey = () => draftKeys()[0]
  /** Resolves when the drafts are restored, with their photos. A save waits until then. */
  let restoring: Promise<void> | undefined

  /** The latest input, and when it was typed. */
  let last = { input: '', at: '' }
  const currentInput = () => JSON.stringify(form.typedSoFar()?.fields)
  function currentDraft(): Draft | undefined {
    const waiting = files.waitingOnline()
    if (!isStoring) return deferredSaveOf({ files: waiting, here: localPhotos, saved: deferredSave })
    const typed = form.typedSoFar()
    const isNew = !!opened.value.isNew
    // If an existing record is stored on the phone, new photos alone need no draft: they are uploaded with the record.
    if (!typed && !waiting.length && !(isNew && localPhotos.length) && !deferredSave) return undefined
    const input = currentInput()
    if (input !== last.input) last = { input, at: timeText() }
    return {
      ...(isNew && { id: form.id() }),
      fields: {},
      ...typed,
      files: waiting,
      here: localPhotos,
      at: last.at,
      saved: deferredSave,
    }
  }
  const offersDrafts = table.drafts !== 'returned' && !!store().draftKey
  const drafts = offersDrafts
    ? createFormDrafts(table.name ?? page.ref.route, currentDraft, () => warnStorageFull(page))
    : undefined
  const updateDraft = () => void (isStoring && drafts?.changed())
  if (drafts) {
    watch(record, updateDraft)
    onAppHidden(() => drafts.now())
    onBeforeUnmount(() => drafts.now())
  } else if (table.drafts === 'returned') keepInputWithPage(table, form)

  const { choosing, choose } = useConflictDialog(table)

  const summaryOf = (draft: Draft): DraftSummary => ({
    name: recordName(table, { ...record, ...draft.first, ...draft.fields }),
    at: draft.at,
    unconfirmed: isUnconfirmed(draft.achieved ?? emptyProgress()),
    photos: photoPathsOf(draft).length > 0 || files.hasPhotos(draft.fields),
  })
  /**
   * Merges these drafts into one and restores the merged draft, if necessary after asking the user. Returns the
   * restored draft. `false`: nothing was restored. `undefined`: the user has not answered, or the record did not load.
   */
  async function askAndRestore(offers: StoredDraft[], n: number): Promise<Draft | false | undefined> {
    const draft = offers.map(({ draft }) => draft).reduce(mergeDrafts)
    // Leave out photos that have been uploaded since.
    draft.here = (await findUnsentFiles(draft.here)).map(fileLocation)
    const hasFiles = !!draft.files?.length || draft.here.length > 0
    const hasLaterInput = !!draft.saved && !isDeferredSave(draft)
    // If the draft would change nothing in the record, the server has already saved it: don't ask the user.
    if (!hasFiles && !hasLaterInput && !Object.keys(draft.achieved?.steps ?? {}).length && !form.adds(draft))
      return false
    const restores =
      isDeferredSave(draft) || offers.some(({ saving }) => saving) || (await confirmRestore(page, n, summaryOf(draft)))
    if (restores === undefined) return undefined
    const toRestore = restores ? draft : deferredSaveOf(draft)
    if (!toRestore) return false
    if (!restores) await deleteDraftPhotos(draft, draft.saved)
    if (opened.value.isNew && draft.id && draft.id !== form.id()) await form.load(draft.id)
    return (state.value === 'ready' && (await form.restore(toRestore, choose)) && toRestore) || undefined
  }
  /** Returns the drafts of new records whose save has created this record, although the response was lost. */
  async function findDraftsOfThisRecord(candidates: StoredDraft[], known: StoredDraft[]): Promise<StoredDraft[]> {
    const keys = Object.values(opened.value.record ?? {})
    const isThis = async ({ key, draft }: StoredDraft) => {
      if (known.some((offer) => offer.key === key)) return false
      const { tries } = draft.achieved ?? emptyProgress()
      if (!tries.length || keys.includes(draft.id)) return !!tries.length
      const found = await findArrivedAttempt(tries, store().find)
      return !!found && keys.includes(keyOfFoundRecord(found.found))
    }
    const matches = await Promise.all(candidates.map(isThis))
    return candidates.filter((_, n) => matches[n])
  }
  async function continueWith(offers: StoredDraft[]): Promise<void> {
    deferredSave = undefined
    localPhotos = []
    let restoredFrom: StoredDraft[] = []
    let draft: Draft | false | undefined
    const isTyped = ({ draft }: StoredDraft) => !isDeferredSave(draft)
    // When drafts are merged, later drafts override earlier ones. Put typed drafts last, so that their input overrides
    // what was saved offline.
    const inOrder = [...offers.filter((offer) => !isTyped(offer)), ...offers.filter(isTyped)]
    // For new records, each draft is a record of its own, so ask about each draft separately. All drafts of an existing
    // record are merged.
    const groups = opened.value.isNew ? offers.map((offer) => [offer]) : [inOrder]
    for (const [n, group] of offers.length ? groups.entries() : []) {
      draft = await askAndRestore(group, n)
      // The page was closed before the user answered: keep the drafts for the next time.
      if (draft === undefined) return
      if (draft) {
        restoredFrom = group
        break
      }
      await Promise.all(group.map(deleteDraft))
    }
    const { isNew } = opened.value
    // Take a new record key. The form still has the key of the draft that the user has just discarded, and a record on
    // the server may have the same key.
    if (!draft && isNew && offers.length) await form.load(NewGuid())
    if (draft) {
      await nextTick()
      localPhotos = draft.here ?? []
      await movePhotos(draft.files)
      last = { input: currentInput(), at: draft.at ?? timeText() }
      deferredSave = draft.saved
    }
    isStoring = true
    // `start` deletes the old drafts only after it has written the new draft, which contains their input.
    const oldKeys = restoredFrom.map(({ key }) => key)
    await drafts?.start(draftKey(), isNew ? form.id() : '', oldKeys)
    await deletePhotoRows()
  }
  /**
   * Moves photos to where this form needs them: the phone's media table offline, the list of pending uploads online.
   */
  async function movePhotos(waited: Waiting[] = []): Promise<void> {
    // Remove duplicates: on a full phone, a photo can be both in the media table and in the list of pending uploads.
    if (onPhone()) localPhotos = [...new Set([...localPhotos, ...waited.map(fileLocation)])]
    const rows = await findUnsentFiles(localPhotos)
    if (onPhone()) await assignFiles(rows, waited, opened.value.key!)
    else files.resume([...waited, ...rows.map(toPendingAttachment)])
  }
  /**
   * Deletes the rows of the draft's photos from the phone's media table: online, the draft itself lists its photos. If
   * the phone is full, the rows stay, because the draft could not be written.
   */
  async function deletePhotoRows(): Promise<void> {
    if (onPhone() || !localPhotos.length || drafts?.isRefused()) return
    await deleteMediaRows(await findUnsentFiles(localPhotos))
    localPhotos = []
  }
  /** Deletes a draft that the user does not want, with its photos. */
  async function deleteDraft(offer: StoredDraft) {
    await files.deletePhotos(offer.draft.fields)
    await deleteStoredDraft(offer)
  }
  /** Discards the input of this form. The part that was saved offline stays, unless `all` is set. */
  async function discardInput(all = false): Promise<void> {
    if (all) deferredSave = undefined
    isStoring = false
    await files.deletePhotos(record)
    await deleteDraftPhotos({ files: files.waitingOnline(), here: localPhotos }, deferredSave)
    await drafts?.now()
  }

  /** Discards the drafts of another record, except for the parts that were saved offline. */
  async function discardDraftsOf(next: FormStore): Promise<void> {
    for (const offer of (await drafts?.storedDrafts(next.draftKey)) ?? [])
      if (!offer.saving) await discardStoredDraft(offer)
  }

  /** Opens the record and restores its drafts. `onLoaded` is called as soon as the record is loaded. */
  async function load(onLoaded = () => {}): Promise<void> {
    const readOffers = () => drafts?.storedDrafts(draftKey(), draftKeys().slice(1), store().ownsEarlierDraft) ?? []
    const firstKey = draftKey()
    let offers = await readOffers()
    const isFree = ({ saving }: StoredDraft) => !saving
    if (!(await form.load(offers.find(isFree)?.draft.id || NewGuid()))) return
    onLoaded()
    // Read the drafts again if the draft key has changed: for some records, the key depends on the loaded content.
    if (draftKey() !== firstKey) offers = await readOffers()
    if (opened.value.isNew) offers = offers.filter(isFree)
    else if (drafts) offers = [...offers, ...(await findDraftsOfThisRecord(await drafts.draftsOfNewRecords(), offers))]
    restoring = form.locked() ? undefined : continueWith(offers)
    await restoring
    mediaKey.value = opened.value.key ?? ''
  }

  return {
    mediaKey,
    choosing,
    load,
    /** Starts another new record, in a form that stays open after each save. */
    async startNextRecord(onLoaded: () => void) {
      deferredSave = undefined
      isStoring = false
      await drafts?.now()
      forgetRestoreAnswers(page)
      await load(onLoaded)
    },
    updateDraft,
    /** Call this when photos were added on the phone (`added`) or deleted. `paths`: the paths of these photos. */
    async noteFileChange(paths: string[] = [], added = false) {
      localPhotos = [...localPhotos.filter((place) => !paths.includes(place)), ...(added ? paths : [])]
      // Write the draft immediately: the next photo may open the camera, and the phone may close the app meanwhile.
      if (added && isStoring) void drafts?.now()
      else updateDraft()
      if (!added || onPhone()) return
      // The form may have gone online while the photo was being chosen.
      await movePhotos()
      await drafts?.now()
      await deletePhotoRows()
    },
    writeDraft: async () => drafts?.now(),
    markSaving: <T>(save: Promise<T>): Promise<T> => drafts?.during(save) ?? save,
    discardInput,
    discardDraftsOf,
    /** Deletes the draft, because its input was saved or moved to another draft. */
    async deleteDraft() {
      // Offline, keep the rows in the media table: the photos belong to the saved record. Online, delete the rows that
      // a full phone may still have, because these photos are being uploaded.
      const sent = onPhone() ? [] : [...localPhotos, ...files.waitingOnline().map(fileLocation)]
      deferredSave = undefined
      isStoring = false
      localPhotos = []
      await drafts?.now()
      if (sent.length) await deleteMediaRows(await findUnsentFiles(sent))
    },
    /** Starts to store input in the draft again, for a form that stays open after its save. */
    resumeDraft() {
      isStoring = true
      updateDraft()
    },
    isStoringInput: () => isStoring,
    /** Whether discarding the draft would delete photos. */
    hasUnsavedPhotos: () =>
      photoPathsOf({ files: files.waitingOnline(), here: localPhotos }).some(
        (photo) => !deferredSave?.photos.includes(photo),
      ),
    /**
     * Whether input or photos were added since the draft was saved offline. `undefined`: the draft was not saved
     * offline.
     */
    hasInputSinceDeferredSave: () => deferredSave && !isDeferredSave(currentDraft()!),
    /**
     * Marks the draft as saved offline: the user reads that the input is saved, although it is stored in the draft
     * only.
     */
    async deferSave() {
      const draft = isStoring && currentDraft()
      if (!draft) return
      const earlier = deferredSave
      deferredSave = toDeferredSave(draft)
      await drafts?.now()
      if (drafts?.isRefused()) deferredSave = earlier
    },
    /** Whether the phone has no room for the draft. */
    isStorageFull: () => !!drafts?.isRefused(),
    waitForRestore: () => restoring,
    addToDraftOf: (next: FormStore, draft: Draft, saved?: boolean) =>
      drafts?.addToDraft(next.draftKey, { ...draft, here: localPhotos }, saved),
    /**
     * Asks the user about the drafts of another record, and returns the drafts that the user has not discarded, the
     * newest last. Their photos move to the phone's media table, under the record key `owner`.
     */
    async askAboutDraftsOf(next: FormStore, owner: string) {
      const readOffers = async () => (await drafts?.storedDrafts(next.draftKey)) ?? []
      // Ask the user about each draft first, and discard what they do not want: the caller puts all returned drafts
      // into its form.
      for (const offer of await readOffers()) {
        const isAsked = !offer.saving && !isDeferredSave(offer.draft)
        if (isAsked && (await confirmRestore(page, 0, summaryOf(offer.draft))) === false)
          await discardStoredDraft(offer)
      }
      const offers = await readOffers()
      await Promise.all(offers.map((offer) => movePhotosToMediaTable(offer, owner)))
      return offers.map(({ draft }) => draft)
    },
    /**
     * Moves the input of this new record to the draft of an existing record that replaces it. `accepts`: whether the
     * existing record has the field.
     */
    async moveInputToDraftOf(next: FormStore, accepts: (field: string) => boolean) {
      const { fields, first, files, here, at } = currentDraft() ?? {}
      if (!fields) return
      const accepted = Object.fromEntries(Object.entries(fields).filter(([field]) => accepts(field)))
      if (!(await drafts?.addToDraft(next.draftKey, { fields: accepted, before: first, files, here, at }))) return
      deferredSave = undefined
      isStoring = false
      await drafts?.now()
    },
    /**
     * Moves the draft and its files after the form has changed to another store. `waiting`: files that were waiting for
     * an upload in the previous store.
     */
    async moveToStore(waiting: Waiting[]) {
      await drafts?.moveTo(draftKey(), opened.value.isNew ? form.id() : '')
      // Clear the key, so that the file list of the new store reads the files only after they are moved.
      mediaKey.value = ''
      await nextTick()
      await movePhotos(waiting)
      mediaKey.value = opened.value.key ?? ''
      await drafts?.now()
      await deletePhotoRows()
    },
  }
}
