/* Writes the draft of an open form to the phone. Several forms can have the same draft, for example while a closed page
   is still saving: then only the form that opened the draft last writes it. */
import { createAutosave, kept } from '@/platform/kept'
import type { PageRef } from '@/platform/types'
import { draftStorageKey, hasMoreInput, photoPathsOf, type Draft, type DraftPhotos } from './draft'

interface WritingForm {
  page: PageRef
  /**
   * Call this when a closed page has saved or discarded `draft`: from now on, this form stores its draft only if it has
   * added something. `isSaved`: the form must not save the photos of `draft` again.
   */
  leaveOut(draft: Draft, isSaved: boolean): Promise<void>
}
/** For each storage key, the only form that may write the draft. */
const writingForms = new Map<string, WritingForm>()
/** Returns the id of the page whose form writes this draft; 0: there is none. Newer pages have higher ids. */
export const writingPageId = (storageKey: string): number => writingForms.get(storageKey)?.page.id ?? 0
/** Stops the form that writes this draft. */
export const stopWriting = (storageKey: string) => void writingForms.delete(storageKey)

/** Storage keys of drafts, and draft keys of pages, whose save is still running. */
const runningSaves = new Set<string>()
export const isBeingSaved = (key: string) => runningSaves.has(key)
/**
 * Marks drafts as being saved until `save` ends. During that time, no page asks the user whether to restore them.
 * `key`: the storage key of one draft, or the draft key of a page.
 */
export function markSaving<T>(key: string, save: Promise<T>): Promise<T> {
  runningSaves.add(key)
  return save.finally(() => runningSaves.delete(key))
}

/**
 * `currentDraft` returns the draft to write; `undefined` deletes the stored draft. Nothing is written before `start`,
 * so that a draft stays unchanged while the user is asked about it. `leaveOutPhotos` is called when a closed page has
 * saved photos that this form also shows. `onStorageFull` is called when the phone has no room.
 */
export function createDraftWriter(
  formName: string,
  page: PageRef,
  currentDraft: () => Draft | undefined,
  leaveOutPhotos: (paths: string[]) => Promise<void>,
  onStorageFull?: () => void,
) {
  const thisForm: WritingForm = {
    page,
    async leaveOut(draft, isSaved) {
      leftOut = draft
      if (isSaved) await leaveOutPhotos(photoPathsOf(draft))
      await writeNow()
    },
  }
  /** The draft that a closed page has saved or discarded since this form restored it. */
  let leftOut: Draft | undefined
  /** Whether a closed page was still saving the draft when this form restored it. */
  let wasBeingSaved = false
  /** The draft as this form has last written it, and as it was when the latest save of the form began. */
  let writtenDraft: Draft | undefined
  let savedDraft: Draft | undefined
  let storageKey = ''
  let autosave: ReturnType<typeof createAutosave> | undefined
  const mayWrite = () => !!autosave && writingForms.get(storageKey) === thisForm
  const writeNow = async () => void (mayWrite() && (await autosave!.writeNow()))
  function writeTo(nextStorageKey: string) {
    storageKey = nextStorageKey
    writingForms.set(storageKey, thisForm)
    autosave = createAutosave(storageKey, draftToWrite, onStorageFull)
  }
  function draftToWrite(): Draft | undefined {
    writtenDraft = currentDraft()
    return leftOut && !hasMoreInput(writtenDraft, leftOut) ? undefined : writtenDraft
  }

  return {
    /**
     * Starts to write the draft. `newRecordKey`: '' for an existing record. `restoredKeys`: storage keys of the
     * restored drafts, which the new draft replaces.
     */
    async start(draftKey: string, newRecordKey: string, restoredKeys: string[] = []): Promise<void> {
      writeTo(draftStorageKey(formName, draftKey, newRecordKey))
      wasBeingSaved = restoredKeys.some(isBeingSaved)
      if (!restoredKeys.length) return
      // Stop a form that is still saving after its page was closed: it must not write these drafts again.
      for (const key of restoredKeys) writingForms.set(key, thisForm)
      await writeNow()
      // Keep the old drafts if the phone is full, because then the new draft was not written.
      if (!autosave!.hasFailed()) await Promise.all(restoredKeys.filter((key) => key !== storageKey).map(kept.remove))
    },
    /** Writes the draft soon, after the user has typed. */
    scheduleWrite: () => void (mayWrite() && autosave!.scheduleWrite()),
    /** Writes the draft immediately. Resolves when it is stored. */
    writeNow,
    /**
     * Call this after the input of this form was saved (`isSaved`) or discarded. Deletes the draft, unless a newer page
     * writes it and has added input or photos. `photos`: the photos of this form. `savedDraft` may not have their paths:
     * the phone may still have been copying a photo when the save began. Returns whether a newer page writes the draft.
     */
    async finish(isSaved: boolean, photos: DraftPhotos): Promise<boolean> {
      await writeNow()
      if (writingPageId(storageKey) <= page.id) return false
      const draft = { fields: {}, ...(savedDraft ?? writtenDraft), ...photos }
      await writingForms.get(storageKey)!.leaveOut(draft, isSaved)
      return true
    },
    wasBeingSaved: () => wasBeingSaved,
    /** Whether the phone had no room for the latest input. */
    isStorageFull: () => !!autosave?.hasFailed(),
    markSaving<T>(save: Promise<T>): Promise<T> {
      savedDraft = currentDraft()
      leftOut = undefined
      wasBeingSaved = false
      return storageKey ? markSaving(storageKey, save) : save
    },
    /** Moves the draft to another draft key. On a full phone, the draft keeps its key. */
    async moveTo(draftKey: string, newRecordKey: string): Promise<void> {
      const previous = { storageKey, autosave }
      const nextStorageKey = draftStorageKey(formName, draftKey, newRecordKey)
      if (!previous.autosave || nextStorageKey === storageKey) return
      writeTo(nextStorageKey)
      await writeNow()
      if (!autosave!.hasFailed()) return void (await previous.autosave.removeForGood())
      stopWriting(nextStorageKey)
      storageKey = previous.storageKey
      autosave = previous.autosave
      await writeNow()
    },
  }
}
