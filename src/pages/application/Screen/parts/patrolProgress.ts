/*
 * Progress of a patrol: which of its parts the server has stored. It begins with the keys in the task list. While a
 * patrol is not completely saved, the phone keeps this progress, so that a retry continues from there even after the
 * app was closed.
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
  by: string
  /** The user's input in the saved declaration. */
  typed: Declaration
}
/** Phones have stored this progress, so the names of its fields can't change. */
export interface PatrolProgress extends PartsOnServer {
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
  const noParts = { XC_RECORDGUID: '', DECLAREGUID: '', ZhdGuid: '', by: '', typed: {} }
  if (!GUID) return noParts
  return { ...noParts, XC_RECORDGUID: GUID, DECLAREGUID, by: declarationTabOf(ISYHDCHANGE) }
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
    const progress: PatrolProgress = { ...storedParts, record: sentRecord }
    // A few kilobytes at most: texts and keys, but no photos.
    void kept.setShort(storageKey, progress)
  }
  /** Call this when the server has stored further parts. */
  function updateProgress(newParts: Partial<PartsOnServer>): void {
    Object.assign(storedParts, newParts)
    storeProgress()
  }
  return {
    storedParts,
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
      const { record, ...parts } = earlierProgress
      Object.assign(storedParts, parts)
      sentRecord = record
    },
    /** Deletes the progress: the patrol is completely saved, or the user discarded it. */
    remove: () => kept.remove(storageKey),
    /**
     * Returns the key of the saved declaration if it fits the result of the patrol (`ISYHDCHANGE`). '': there is none,
     * or it was saved for another result.
     */
    declarationKeyFor: (result: string) => (declarationTabOf(result) === storedParts.by ? storedParts.DECLAREGUID : ''),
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
        await addToDraft(storedParts.by, storedParts.typed)
        await kept.remove(storageKey)
      }
      Object.assign(storedParts, partsOfRecord(record))
      return true
    },
    /**
     * Wraps a declaration form for `savePatrol`. A patrol has two declaration forms, which save to the same
     * declaration. So a form also counts as unsaved if the other form was saved after it.
     */
    wrapDeclarationForm: (form: SavableForm & { unsavedFields(): Declaration }, tab: string): SavableForm => ({
      isSaved: () => form.isSaved() && storedParts.by === tab,
      async Savedata(wrapStore) {
        const typed = { ...storedParts.typed, ...form.unsavedFields() }
        const outcome = await form.Savedata(wrapStore)
        if (outcome.ok) updateProgress({ typed })
        return outcome
      },
    }),
  }
}
