/*
 * Decides which forms a save of a patrol includes. `patrolSaveSteps.ts` lists which of them must be complete before
 * anything is sent: all except the survey of a known point.
 */
import { resultNeedsDeclaration, POINT_UNCHANGED, POINT_WRITTEN_OFF } from '@/core/review'
import { CHANGE_TAB, WRITE_OFF_TAB } from '@/hazard/review/patrolForm'

/** The facts about a patrol from which `planSave` decides what to save. */
export interface SaveFacts {
  /** `ISYHDCHANGE` of the record: what the patrol found at the point. '' or "0": the patrol has no result yet. */
  result: string
  /** Whether the server does not know the point yet. Such a point needs a declaration, whatever the patrol found. */
  isNewPoint: boolean
  /** Whether the patrol can be saved on the server now. Otherwise it is saved on the phone. */
  toServer: boolean
  /** Whether the patrol has more than its record: a declaration on the server, or unsaved input in another form. */
  hasMoreThanRecord: boolean
  /** Whether the survey form has a survey to edit. Offline, the phone may have no copy of it. */
  hasSurvey: boolean
  /** Whether the user has tapped "提交", not "保存". */
  wantsSubmit: boolean
}

export interface SavePlan {
  /**
   * Whether the patrol needs a declaration. If the patrol is saved on the phone, the user fills in the declaration
   * after the upload.
   */
  declares: boolean
  /** Key of the tab with the declaration that this save sends to the server. `undefined`: it sends none. */
  declarationTab?: typeof CHANGE_TAB | typeof WRITE_OFF_TAB
  savesSurvey: boolean
  /**
   * Whether the patrol is submitted right after the save. `false` for a patrol without a change at a known point: its
   * save already completes the task.
   */
  submitsNow: boolean
}

export function planSave(facts: SaveFacts): SavePlan {
  const { result, isNewPoint, toServer, hasMoreThanRecord, hasSurvey, wantsSubmit } = facts
  // A patrol that found no change at a known point is complete with its record: there is nothing to approve. Before the
  // save, `patrolCompletesTask` can't tell this: the record may still refer to the declaration of its previous result.
  const endsTask = result === POINT_UNCHANGED && !isNewPoint
  const declares = !endsTask && (isNewPoint || resultNeedsDeclaration(result) || hasMoreThanRecord)
  const writesOff = result === POINT_WRITTEN_OFF
  return {
    declares,
    // The phone can't store a declaration. The user completes the declaration after the upload.
    declarationTab: declares && toServer ? (writesOff ? WRITE_OFF_TAB : CHANGE_TAB) : undefined,
    savesSurvey: declares && !writesOff && (toServer || hasSurvey),
    submitsNow: wantsSubmit && toServer && !endsTask,
  }
}
