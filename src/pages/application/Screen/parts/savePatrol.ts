/*
 * Saves all parts of a patrol in the order in which they depend on each other: the declaration, the record that refers
 * to it, the survey of the point. The progress is stored after each part, so that a retry begins with the part that
 * failed. If this part got no response, its form first asks the server whether the part has arrived. If it has, the
 * form changes it instead of creating it again (`record/form/saving.ts`).
 */
import { readForSubmission, submitPatrol } from '@/common/hazard/submitPatrol'
import { signedInUserId } from '@/common/script/sessionExpired'
import type { Patrol } from '@/core/records'
import { notSentOutcome, type Outcome, type SaveMethod } from '@/record/form/store'
import { storeOfNewDeclaration, storeOfCreatedRecord } from './saveNewPoint'

/** Keys of the parts of a patrol that the server has, from this save or an earlier one. '': the part is not saved. */
export interface StoredParts {
  XC_RECORDGUID: string
  DECLAREGUID: string
  /** Key of the survey record that the server created for the declaration. */
  ZhdGuid: string
}

/** The part of a form that `savePatrol` needs. */
export interface SavableForm {
  isSaved(): boolean
  /** Saves the form. `wrapStore` changes how the store of the form saves. */
  Savedata(wrapStore?: (formStore: SaveMethod) => SaveMethod): Promise<Outcome>
}

export interface PatrolToSave {
  recordForm: SavableForm & {
    /** Asks the server for a reason not to save the patrol, such as a running approval. `undefined`: there is none. */
    findSaveBlocker?(): Promise<Outcome | undefined>
  }
  /** Declaration of a change or a write-off. `undefined`: the patrol declares nothing. */
  declarationForm?: SavableForm
  surveyForm?: SavableForm
  /** Only for a new point: its project. The server then creates the record and the declaration in one call. */
  newPointProject?: { PROJECTGUID: string }
  /** Only for a new point: the record as this save sends it. */
  sentRecord?: Patrol
  /** Whether the patrol is submitted, and its declaration sent to the approval, after everything is saved. */
  submitsNow: boolean
  storedParts: StoredParts
  /**
   * Writes the keys of a stored part into `storedParts`. At a known point, the declaration form does this itself, with
   * `onYhdSave` in `patrolTabComponents.ts`.
   */
  updateProgress(newParts: Partial<StoredParts>): void
}

/** Saves one form. The forms for a new point save it with other stores than the forms for a known point. */
function saveForm(form: SavableForm, patrol: PatrolToSave): Promise<Outcome> {
  const { recordForm, declarationForm, newPointProject, storedParts } = patrol
  if (newPointProject && form === declarationForm && !storedParts.DECLAREGUID)
    return form.Savedata((formStore) => storeOfNewDeclaration(patrol, formStore))
  if (newPointProject && form === recordForm)
    return form.Savedata((formStore) => storeOfCreatedRecord(patrol, formStore))
  return form.Savedata()
}

/** Saves the parts that are not saved yet, then submits the patrol. Stops at the first part that fails. */
export async function savePatrol(patrol: PatrolToSave): Promise<Outcome> {
  const { recordForm, declarationForm, surveyForm, submitsNow, storedParts, updateProgress } = patrol
  const userId = signedInUserId()
  const forms = [declarationForm, recordForm, surveyForm]
  const isUnsaved = (form: SavableForm | undefined): form is SavableForm => !!form && !form.isSaved()
  // Ask the server whether the patrol may be saved, before any part is sent. The save of the record also asks this, but
  // another part may be saved before the record.
  const firstUnsaved = forms.find(isUnsaved)
  if (firstUnsaved && firstUnsaved !== recordForm) {
    const blocker = await recordForm.findSaveBlocker?.()
    if (blocker) return blocker
  }
  let earlyReading: ReturnType<typeof readForSubmission> | undefined
  for (const form of forms) {
    // The first save of a new point sends the record together with the declaration. The record is then already saved.
    if (!isUnsaved(form)) continue
    // The survey is the last part, and its save does not change what the submission has to read. So read it meanwhile:
    // on a slow network, each call takes seconds.
    if (submitsNow && form === surveyForm)
      earlyReading = readForSubmission(storedParts.XC_RECORDGUID, storedParts.DECLAREGUID)
    const outcome = await saveForm(form, patrol)
    if (!outcome.ok) return outcome
    // An offline save returns no keys.
    if (form === recordForm && outcome.keys[0]) updateProgress({ XC_RECORDGUID: outcome.keys[0] })
  }

  // Submit last: once an approval has the patrol, nothing of it can be changed.
  if (!submitsNow) return { ok: true, keys: [] }
  const reading = await earlyReading
  // Another user may have signed in during the save.
  if (signedInUserId() !== userId) return notSentOutcome
  const submitted = await submitPatrol(storedParts.XC_RECORDGUID, storedParts.DECLAREGUID, reading)
  return submitted.ok ? { ok: true, keys: [], todo: submitted.todo } : submitted
}
