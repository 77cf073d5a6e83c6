/*
 * The two steps of a save of a patrol. `prepareSave` decides which forms the save includes, and switches them to the
 * records on the server. `savePreparedForms` saves them. In between, the page checks that the forms are complete.
 */
import { nextTick } from 'vue'
import { LOCAL_READ_FAILED_MESSAGE } from '@/common/script/db/db'
import { POINT_CHANGED } from '@/core/review'
import { patrolFormNames, RECORD_TAB, SURVEY_TAB, tabsByResult } from '@/hazard/review/patrolForm'
import { findPatrolSaveBlocker } from '@/hazard/review/patrolStore'
import type { Outcome } from '@/record/form/store'
import { hasDraft } from '@/record/form/storedDrafts'
import { savePatrol } from './savePatrol'
import { planSave } from './savePlan'
import type { OpenPatrol } from './useOpenPatrol'
import type { PatrolTabs, RequiredForm } from './usePatrolTabs'

/** Whether the declaration or the survey of the patrol has input or photos that are not saved. */
export function hasUnsavedInputBesidesRecord({ formIn, forms }: PatrolTabs): boolean {
  const recordForm = formIn(RECORD_TAB)
  return forms().some(
    (form) => form !== recordForm && (Object.keys(form.unsavedFields()).length > 0 || form.hasUnsavedPhotos()),
  )
}

/**
 * If the survey form still shows the local copy, moves its input to the survey on the server that belongs to the
 * declaration. This creates the form again, so call `findSurveyForm` afterwards.
 */
async function moveSurveyToServer({ findSurveyForm }: PatrolTabs): Promise<void> {
  if (!findSurveyForm()?.onPhone()) return
  await findSurveyForm()!.moveToDeclaration()
  await nextTick()
  await findSurveyForm()?.loaded()
}

/**
 * Decides which forms the save includes, and switches them to the server if they still show local copies.
 * `requiredForms`: the forms that must be complete.
 */
export async function prepareSave(patrol: OpenPatrol, tabs: PatrolTabs, wantsSubmit: boolean) {
  const { addsPoint, draftKey, isNewPoint, worksOnline } = patrol
  const { formIn, findSurveyForm } = tabs
  const recordForm = formIn(RECORD_TAB)
  const result = String(recordForm?.record.ISYHDCHANGE ?? '')
  // If the form of the record still edits the local copy, save the patrol on the phone. After the upload, the user
  // saves the declaration and the survey.
  const toServer = addsPoint || (worksOnline.value && !recordForm?.onPhone())
  const surveyRefusal = findSurveyForm()?.refusal.value
  const plan = planSave({
    result,
    wantsSubmit,
    isNewPoint: isNewPoint.value,
    toServer,
    // Don't look at `storedParts` here: it can contain a declaration that was saved without its record, and whose input
    // the user has discarded since.
    hasMoreThanRecord:
      !!recordForm?.record.DECLAREGUID ||
      hasUnsavedInputBesidesRecord(tabs) ||
      (await hasDraft([patrolFormNames.change, patrolFormNames.survey], draftKey)),
    // If the read has failed, the phone may have a survey. The user then has to retry before the save.
    hasSurvey: !surveyRefusal || surveyRefusal === LOCAL_READ_FAILED_MESSAGE,
  })
  const declarationForm = plan.declarationTab && formIn(plan.declarationTab)
  if (plan.savesSurvey && toServer) await moveSurveyToServer(tabs)
  const surveyForm = plan.savesSurvey ? findSurveyForm() : undefined
  // Read the declaration again: if the server did not respond when the app went online, the form still shows the local
  // copy.
  await declarationForm?.refreshCopy()

  const requiredForms: RequiredForm[] = [{ tab: RECORD_TAB, form: recordForm }]
  if (plan.declarationTab) requiredForms.push({ tab: plan.declarationTab, form: declarationForm })
  // The survey of a known point may have been incomplete before this patrol.
  if (plan.savesSurvey && patrol.kind.value)
    requiredForms.push({ tab: SURVEY_TAB, form: surveyForm, skipsChecks: !isNewPoint.value })
  return { ...plan, toServer, result, recordForm, declarationForm, surveyForm, requiredForms }
}
export type PreparedSave = Awaited<ReturnType<typeof prepareSave>>

/** Saves the forms that `prepareSave` has chosen, and submits the patrol if the user wants that. */
export function savePreparedForms(patrol: OpenPatrol, save: PreparedSave): Promise<Outcome> {
  const { addsPoint, projectGUID, progressTracker } = patrol
  const { storedParts, updateProgress, wrapDeclarationForm } = progressTracker
  const { submitsNow, toServer, declarationTab, declarationForm, surveyForm } = save
  const recordForm = save.recordForm!
  // If the user has filled in a declaration but left the question about a change open, the result is "changed". The
  // record of a new point needs no result, because it already refers to its declaration. `Screening.vue` notices the
  // new result and changes the tabs while the save is running. If the save fails, the result stays.
  if (declarationForm && !addsPoint && !tabsByResult[save.result] && !recordForm.record.DECLAREGUID)
    recordForm.record.ISYHDCHANGE = POINT_CHANGED
  if (addsPoint) updateProgress({ record: { ...recordForm.record } })
  return savePatrol({
    submitsNow,
    storedParts,
    updateProgress: (newParts) => updateProgress(newParts.DECLAREGUID ? { ...newParts, by: declarationTab } : newParts),
    recordForm: { ...recordForm, findSaveBlocker: toServer ? () => findPatrolSaveBlocker(recordForm) : undefined },
    declarationForm: declarationTab && declarationForm && wrapDeclarationForm(declarationForm, declarationTab),
    // Offline, `saveForPatrol` adds the survey to a draft for the declaration (`offlinePatrolSurvey.ts`). This needs a
    // local copy. A survey that was opened online may have none: it stays in its own draft.
    surveyForm:
      surveyForm && (toServer || surveyForm.onPhone())
        ? { isSaved: surveyForm.isSaved, Savedata: surveyForm.saveForPatrol }
        : undefined,
    newPointProject: addsPoint ? { PROJECTGUID: projectGUID } : undefined,
  })
}
