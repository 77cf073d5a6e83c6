/* For a form that saves its input to another record later: changes the drafts of that record. `store`: the store of the
   other record. */
import type { Draft } from './draft'
import type { createDraftRestorer } from './restoreDrafts'
import type { FormStore } from './store'
import { addToDraft, discardStoredDraft, findDraftsOfRecord, movePhotosToMediaTable } from './storedDrafts'

/** `localPhotos`: paths of the form's photos in the phone's media table. */
export function createOtherDrafts(
  formName: string,
  { askAndDiscard }: ReturnType<typeof createDraftRestorer>,
  localPhotos: () => string[],
) {
  const findDrafts = (store: FormStore) => findDraftsOfRecord(formName, [store.draftKey])
  return {
    /** Adds input and the form's photos. `asDeferredSave`: see `addToDraft`. */
    addToDraftOf: (store: FormStore, input: Draft, asDeferredSave?: boolean): Promise<boolean> =>
      addToDraft(formName, store.draftKey, { ...input, here: localPhotos() }, asDeferredSave),
    /** Discards the drafts, except for deferred saves. */
    async discardDraftsOf(store: FormStore): Promise<void> {
      for (const stored of await findDrafts(store)) await discardStoredDraft(stored)
    },
    /**
     * Asks the user about the drafts, and returns those that the user has not discarded, the newest last. Their photos
     * move to the phone's media table, under `recordKey`.
     */
    async askAboutDraftsOf(store: FormStore, recordKey: string): Promise<Draft[]> {
      // Ask about all drafts first: the caller puts all returned drafts into its form.
      await askAndDiscard(await findDrafts(store))
      const drafts = await findDrafts(store)
      await Promise.all(drafts.map((stored) => movePhotosToMediaTable(stored, recordKey)))
      return drafts.map(({ draft }) => draft)
    },
  }
}
