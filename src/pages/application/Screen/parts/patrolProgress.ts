/*
 * Progress of a patrol: which of its parts the server has stored. While a patrol is not completely saved, the phone
 * keeps this progress, so that a retry continues from there even after the app was closed. While a patrol is open, only
 * this module changes it. (When a patrol opens, `patrolDrafts.ts` moves or deletes the progress of an unsaved new point.)
 * - When the page opens: it begins with the keys in the task list. `restore` adds the progress of an earlier page, and
 *   `switchToServerRecord` the keys of the record that the form has read.
 * - During a save: `noteSentRecord` before a new point is sent, `updateProgress` after the server has stored a part, and
 *   `wrapDeclarationForm` after its form has saved the declaration.
 * - After the save: `remove` deletes it from the phone.
 *
 * A patrol has two declaration forms, for a change and for a write-off. Both save to the same declaration, so the
 * progress contains which of them has saved last.
 */
import { reactive } from 'vue'
import type { Declaration, Patrol } from '@/core/records'
import { POINT_CHANGED, POINT_WRITTEN_OFF } from '@/core/review'
import { CHANGE_TAB, WRITE_OFF_TAB } from '@/hazard/review/patrolForm'
import { patrolProgressKey } from '@/hazard/review/unsavedPatrolInput'
import { kept } from '@/platform/kept'
import type { StoredParts, SavableForm } from './savePatrol'

interface PartsOnServer extends StoredParts {
  /** Key of the tab whose form has last saved the declaration. */
  declarationTab: string
  /** The user's input in the saved declaration, from both forms. */
  declarationInput: Declaration
}
/** The progress as phones have stored it, so the names of its fields can't change. */
export interface PatrolProgress extends StoredParts {
  /** See `declarationTab`. */
  by: string
  /** See `declarationInput`. */
  typed: Declaration
  /** Only for a new point: the patrol's record as the latest save has sent it, or was about to send it. */
  record?: Patrol
}

/**
 * Returns the key of the tab with the declaration for this result (`ISYHDCHANGE`). '': the patrol found no change, or
 * has no result yet.
 */
const declarationTabOf = (result: unknown) =>
  ({ [POINT_CHANGED]: CHANGE_TAB, [POINT_WRITTEN_OFF]: WRITE_OFF_TAB })[String(result)] ?? ''
/** Returns the parts that belong to this record. A record without a key is not on the server. */
function partsOfRecord({ GUID, DECLAREGUID = '', ISYHDCHANGE }: Patrol): PartsOnServer {
  const noParts = { XC_RECORDGUID: '', DECLAREGUID: '', ZhdGuid: '', declarationTab: '', declarationInput: {} }
  if (!GUID) return noParts
  return { ...noParts, XC_RECORDGUID: GUID, DECLAREGUID, declarationTab: declarationTabOf(ISYHDCHANGE) }
}

/**
 * Tracks which parts of a patrol the server has stored. `draftKey`: draft key of the patrol. `listedRecord`: its record
 * in the task list. `addToDraft` adds input to the draft of the declaration form in a tab.
 */
export function trackPartsOnServer(
  draftKey: string,
  listedRecord: Patrol,
  addToDraft: (tab: string, input: Declaration) => Promise<unknown>,
) {
  const storageKey = patrolProgressKey(draftKey)
  const storedParts = reactive(partsOfRecord(listedRecord))
  /** See `PatrolProgress.record`. */
  let sentRecord: Patrol | undefined
  function storeProgress(): void {
    const { declarationTab: by, declarationInput: typed, ...keys } = storedParts
    const progress: PatrolProgress = { ...keys, by, typed, record: sentRecord }
    // A few kilobytes at most: texts and keys, but no photos.
    void kept.setShort(storageKey, progress)
  }
  /**
   * Call this when the server has stored further parts. `declarationTab`: if the declaration is one of them, the key of
   * the tab whose form has saved it.
   */
  function updateProgress(newParts: Partial<StoredParts>, declarationTab?: string): void {
    Object.assign(storedParts, newParts)
    if (newParts.DECLAREGUID && declarationTab) storedParts.declarationTab = declarationTab
    storeProgress()
  }
  return {
    storedParts: storedParts as Readonly<StoredParts>,
    updateProgress,
    /**
     * Call this before the record of a new point is sent. If the response is lost, the stored record shows later which
     * patrol reports the point (`findDraftsOfReportedPoint`).
     */
    noteSentRecord(record: Patrol): void {
      sentRecord = record
      storeProgress()
    },
    /** Continues from the progress of an earlier page, unless the task list already has the declaration. */
    async restore(): Promise<void> {
      const earlierProgress = await kept.get<PatrolProgress>(storageKey)
      if (!earlierProgress || listedRecord.DECLAREGUID) return
      // Progress that was stored by an earlier version may lack some fields.
      const { by = storedParts.declarationTab, typed = {}, record, ...keys } = earlierProgress
      Object.assign(storedParts, keys, { declarationTab: by, declarationInput: typed })
      sentRecord = record
    },
    /** Deletes the progress: the patrol is completely saved, or the user discarded it. */
    remove: () => kept.remove(storageKey),
    /**
     * Returns the key of the saved declaration if it fits the result of the patrol (`ISYHDCHANGE`). '': there is none,
     * or it was saved for another result.
     */
    declarationKeyFor: (result: string) =>
      declarationTabOf(result) === storedParts.declarationTab ? storedParts.DECLAREGUID : '',
    /**
     * If the server has a record that the task list did not show yet, takes over the keys of this record. If the record
     * refers to a colleague's declaration, the user's own input becomes a draft for that declaration, and the stored
     * progress is deleted. Returns whether the keys have changed.
     */
    async switchToServerRecord(record: Patrol): Promise<boolean> {
      const { DECLAREGUID } = record
      const isKnown = !!storedParts.XC_RECORDGUID || storedParts.DECLAREGUID === DECLAREGUID
      if (isKnown || !DECLAREGUID) return false
      if (storedParts.DECLAREGUID) {
        await addToDraft(storedParts.declarationTab, storedParts.declarationInput)
        await kept.remove(storageKey)
      }
      Object.assign(storedParts, partsOfRecord(record))
      return true
    },
    /**
     * Wraps the declaration form in a tab for `savePatrol`. The form also counts as unsaved if the other declaration form
     * was saved after it.
     */
    wrapDeclarationForm: (form: SavableForm & { unsavedFields(): Declaration }, tab: string): SavableForm => ({
      isSaved: () => form.isSaved() && storedParts.declarationTab === tab,
      async Savedata(wrapStore) {
        const declarationInput = { ...storedParts.declarationInput, ...form.unsavedFields() }
        const outcome = await form.Savedata(wrapStore)
        if (outcome.ok) {
          storedParts.declarationInput = declarationInput
          storeProgress()
        }
        return outcome
      },
    }),
  }
}
