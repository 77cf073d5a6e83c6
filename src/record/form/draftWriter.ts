/* Writes the draft of an open form to the phone. */
import { createAutosave, kept } from '@/platform/kept'
import { draftStorageKey, type Draft } from './draft'

/**
 * For each storage key, the `autosave` of the form that has opened the draft last. Only this form writes the draft: the
 * phone may still be storing a photo of a closed page, and then the older input of that page would come back. The
 * references are weak, because an `autosave` keeps its whole page in memory.
 */
const newestAutosaves = new Map<string, WeakRef<ReturnType<typeof createAutosave>>>()

/**
 * `currentDraft` returns the draft to write; `undefined` deletes the stored draft. Nothing is written before `start`,
 * so that a draft stays unchanged while the user is asked about it. `onStorageFull` is called when the phone has no
 * room.
 */
export function createDraftWriter(formName: string, currentDraft: () => Draft | undefined, onStorageFull?: () => void) {
  let storageKey = ''
  let autosave: ReturnType<typeof createAutosave> | undefined
  const mayWrite = () => !!autosave && newestAutosaves.get(storageKey)?.deref() === autosave
  const writeNow = async () => void (mayWrite() && (await autosave!.writeNow()))
  function writeTo(nextStorageKey: string) {
    storageKey = nextStorageKey
    autosave = createAutosave(storageKey, currentDraft, onStorageFull)
    newestAutosaves.set(storageKey, new WeakRef(autosave))
  }

  return {
    /**
     * Starts to write the draft. `newRecordKey`: '' for an existing record. `restoredKeys`: storage keys of the
     * restored drafts, which the new draft replaces.
     */
    async start(draftKey: string, newRecordKey: string, restoredKeys: string[] = []): Promise<void> {
      writeTo(draftStorageKey(formName, draftKey, newRecordKey))
      if (!restoredKeys.length) return
      await writeNow()
      // Keep the old drafts if the phone is full, because then the new draft was not written.
      if (!autosave?.hasFailed()) await Promise.all(restoredKeys.filter((key) => key !== storageKey).map(kept.remove))
    },
    /** Writes nothing more until `start` is called again. */
    stop() {
      storageKey = ''
      autosave = undefined
    },
    /** Returns the storage key of the draft. '': nothing is written yet. */
    storageKey: () => storageKey,
    /** Writes the draft soon, after the user has typed. */
    scheduleWrite: () => void (mayWrite() && autosave!.scheduleWrite()),
    /** Writes the draft immediately. Resolves when it is stored. */
    writeNow,
    /** Whether the phone had no room for the latest input. */
    isStorageFull: () => !!autosave?.hasFailed(),
    /** Moves the draft to another draft key. On a full phone, the draft keeps its key. */
    async moveTo(draftKey: string, newRecordKey: string): Promise<void> {
      const previous = { storageKey, autosave }
      const nextStorageKey = draftStorageKey(formName, draftKey, newRecordKey)
      if (!previous.autosave || nextStorageKey === storageKey) return
      writeTo(nextStorageKey)
      await writeNow()
      if (!autosave?.hasFailed()) return void (await previous.autosave.removeForGood())
      storageKey = previous.storageKey
      autosave = previous.autosave
      await writeNow()
    },
  }
}
