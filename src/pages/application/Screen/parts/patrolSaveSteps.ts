/*
 * The steps of a save of a patrol, in their order. `useSaveAndLeave.ts` calls them:
 * 1. `prepareSave` decides what the save includes (`PreparedSave`). The page then checks that its forms are complete.
 * 2. `savePreparedForms` saves the forms.
 * 3. `deleteDrafts` ends the save if `savesAllOnServer`, otherwise `deferDrafts`.
 *
 * Where a save stores the parts of the patrol:
 *
 * | `toServer` | `savesAllOnServer` | record | declaration   | survey                             |
 * | ---------- | ------------------ | ------ | ------------- | ---------------------------------- |
 * | true       | true               | server | server        | server                             |
 * | true       | false              | server | server        | draft for the declaration's survey |
 * | false      | false              | phone  | its own draft | draft for the declaration's survey |
 *
 * On the phone, the record is in the local table `tbl_xc_record`, for a later upload, and the status of its task in
 * `tbl_task_assignment`. Declarations and their surveys can only be saved online, so their drafts are deferred saves.
 */
import { nextTick } from 'vue'
import { LOCAL_READ_FAILED_MESSAGE } from '@/common/script/db/db'
import { localRecords } from '@/common/script/db/localRecords'
import { POINT_CHANGED } from '@/core/review'
import { localRowsFromServerData } from '@/hazard/offline/downloadedRows'
import { createDownloadedRowWriter } from '@/hazard/offline/writeDownloadedRow'
import { formNamesForResult, patrolForm, RECORD_TAB, SURVEY_TAB, tabsForResult } from '@/hazard/review/patrolForm'
import { findPatrolSaveBlocker } from '@/hazard/review/serverPatrolStore'
import type { Outcome } from '@/record/form/store'
import { deleteStoredDraft, hasDraft } from '@/record/form/storedDrafts'
import type { RecordForm } from '@/record/form/useRecordForm'
import { savePatrol } from './savePatrol'
import { planSave, type SaveFacts, type SavePlan } from './savePlan'
import type { OpenPatrol } from './useOpenPatrol'
import type { PatrolTabs, RequiredForm } from './usePatrolTabs'

/** Names of the forms that a patrol needs besides its record if the point has changed. */
const FORMS_OF_A_CHANGE = formNamesForResult(POINT_CHANGED).filter((name) => name !== patrolForm.name)

/** Whether the declaration or the survey of the patrol has input or photos that are not saved. */
function hasUnsavedInputBesidesRecord({ formIn, forms }: PatrolTabs): boolean {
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

/** Collects the facts from which `planSave` decides what the save includes. */
async function collectFacts(patrol: OpenPatrol, tabs: PatrolTabs, wantsSubmit: boolean): Promise<SaveFacts> {
  const { addsPoint, draftKey, isNewPoint, worksOnline } = patrol
  const recordForm = tabs.formIn(RECORD_TAB)
  const surveyRefusal = tabs.findSurveyForm()?.refusal.value
  return {
    result: String(recordForm?.record.ISYHDCHANGE ?? ''),
    wantsSubmit,
    isNewPoint: isNewPoint.value,
    // If the form of the record still edits the local copy, save the patrol on the phone. After the upload, the user
    // saves the declaration and the survey.
    toServer: addsPoint || (worksOnline.value && !recordForm?.onPhone()),
    // If the read has failed, the phone may have a survey. The user then has to retry before the save.
    hasSurvey: !surveyRefusal || surveyRefusal === LOCAL_READ_FAILED_MESSAGE,
    // Don't look at `storedParts` here: it can contain a declaration that was saved without its record, and whose input
    // the user has discarded since.
    hasMoreThanRecord:
      !!recordForm?.record.DECLAREGUID ||
      hasUnsavedInputBesidesRecord(tabs) ||
      (await hasDraft(FORMS_OF_A_CHANGE, draftKey)),
  }
}

/**
 * Returns the forms besides the record that the save includes. If the save goes to the server, first switches these
 * forms to the server: they may still show local copies.
 */
async function openPlannedForms(tabs: PatrolTabs, { declarationTab, savesSurvey }: SavePlan, toServer: boolean) {
  const declarationForm = declarationTab && tabs.formIn(declarationTab)
  if (savesSurvey && toServer) await moveSurveyToServer(tabs)
  const surveyForm = savesSurvey ? tabs.findSurveyForm() : undefined
  // Read the declaration again: if the server did not respond when the app went online, the form still shows the local
  // copy.
  await declarationForm?.refreshCopy()
  return { declarationForm, surveyForm }
}

/** What a save includes. These values are read before the save, because it changes what the forms would answer. */
export interface PreparedSave extends SavePlan, Pick<SaveFacts, 'toServer' | 'result'> {
  recordForm: RecordForm | undefined
  declarationForm: RecordForm | undefined
  surveyForm: ReturnType<PatrolTabs['findSurveyForm']>
  /** The forms that must be complete. */
  requiredForms: RequiredForm[]
  /**
   * Whether the save leaves no part of the patrol on the phone. An online save leaves the survey there if its form
   * still shows the local copy, for example because the server did not respond.
   */
  savesAllOnServer: boolean
  /** Whether the save stores the record on the phone. Offline, this is `false` if the record was saved before. */
  savesRecordOnPhone: boolean
  /** Whether the user has to complete the patrol after its upload. */
  needsFinishAfterUpload: boolean
}
/** Decides what the save includes, and switches its forms to the server if they still show local copies. */
export async function prepareSave(patrol: OpenPatrol, tabs: PatrolTabs, wantsSubmit: boolean): Promise<PreparedSave> {
  const recordForm = tabs.formIn(RECORD_TAB)
  const facts = await collectFacts(patrol, tabs, wantsSubmit)
  const { toServer, result } = facts
  const plan = planSave(facts)
  const { declarationForm, surveyForm } = await openPlannedForms(tabs, plan, toServer)

  const requiredForms: RequiredForm[] = [{ tab: RECORD_TAB, form: recordForm }]
  if (plan.declarationTab) requiredForms.push({ tab: plan.declarationTab, form: declarationForm })
  // The survey of a known point may have been incomplete before this patrol.
  if (plan.savesSurvey && patrol.kind.value)
    requiredForms.push({ tab: SURVEY_TAB, form: surveyForm, skipsChecks: !patrol.isNewPoint.value })
  const hasDeclarationOnServer = !!patrol.progressTracker.storedParts.DECLAREGUID
  return {
    ...plan,
    toServer,
    result,
    recordForm,
    declarationForm,
    surveyForm,
    requiredForms,
    savesAllOnServer: toServer && !surveyForm?.onPhone(),
    savesRecordOnPhone: !toServer && !recordForm?.isSaved(),
    // After an offline save, the input of the survey counts as saved, although only a draft has it.
    needsFinishAfterUpload:
      plan.declares && !toServer && (!hasDeclarationOnServer || hasUnsavedInputBesidesRecord(tabs)),
  }
}

/** Stores the task of the patrol on the phone, if it is not there yet: the phone lists a patrol under its task. */
async function storeTask({ query, kindName, pointName }: OpenPatrol): Promise<void> {
  const { GUID, UNIFIEDCODE = '' } = query
  if (!GUID || (await localRecords.find('tbl_task_assignment', 'GUID', GUID)) !== undefined) return
  const point = { UNIFIEDCODE, DISASTERTYPE: kindName.value, DISASTERNAME: pointName() }
  const rows = localRowsFromServerData({ 任务下达: [{ GUID, ...point, STATUS: '待巡查' }] })
  await Promise.all(rows.map(createDownloadedRowWriter(async () => false)))
}

/** Saves the forms that `prepareSave` has chosen, and submits the patrol if the user wants that. */
export async function savePreparedForms(patrol: OpenPatrol, save: PreparedSave): Promise<Outcome> {
  const { addsPoint, projectGUID, progressTracker } = patrol
  const { storedParts, updateProgress, noteSentRecord, wrapDeclarationForm } = progressTracker
  const { submitsNow, toServer, declarationTab, declarationForm, surveyForm } = save
  const recordForm = save.recordForm!
  if (!toServer) await storeTask(patrol)
  // If the user has filled in a declaration but left the question about a change open, the result is "changed". The
  // record of a new point needs no result, because it already refers to its declaration. `Screening.vue` notices the
  // new result and changes the tabs while the save is running. If the save fails, the result stays.
  const lacksResult = !addsPoint && !tabsForResult(save.result).length && !recordForm.record.DECLAREGUID
  if (declarationForm && lacksResult) recordForm.record.ISYHDCHANGE = POINT_CHANGED
  const sentRecord = addsPoint ? { ...recordForm.record } : undefined
  if (sentRecord) noteSentRecord(sentRecord)
  // Offline, `saveForPatrol` adds the survey to a draft for the declaration (`useSurveyForm.ts`). This needs a
  // local copy. A survey that was opened online may have none: it stays in its own draft.
  const canSaveSurvey = toServer || surveyForm?.onPhone()
  return savePatrol({
    submitsNow,
    storedParts,
    updateProgress: (newParts) => updateProgress(newParts, declarationTab),
    recordForm: { ...recordForm, findSaveBlocker: toServer ? () => findPatrolSaveBlocker(recordForm) : undefined },
    declarationForm: declarationTab && declarationForm && wrapDeclarationForm(declarationForm, declarationTab),
    surveyForm:
      surveyForm && canSaveSurvey ? { isSaved: surveyForm.isSaved, Savedata: surveyForm.saveForPatrol } : undefined,
    newPointProject: addsPoint ? { PROJECTGUID: projectGUID } : undefined,
    sentRecord,
  })
}

/** After a save on the server, deletes all drafts of the patrol, also those that its result does not need. */
export async function deleteDrafts({ progressTracker, findOwnDrafts }: OpenPatrol, { forms }: PatrolTabs) {
  await progressTracker.remove()
  for (const form of forms()) if (!form.isSaved()) await form.discardInput({ withDeferredSave: true })
  // Some of these forms are no longer open, such as the survey of a kind that the user has corrected.
  await Promise.all((await findOwnDrafts()).map(deleteStoredDraft))
}

/**
 * After a save that left a part of the patrol on the phone, makes the input that can only be saved online a deferred
 * save. Returns `false` if the phone has no room for input that the patrol still needs.
 */
export async function deferDrafts({ forms }: PatrolTabs, { needsFinishAfterUpload }: PreparedSave): Promise<boolean> {
  for (const form of forms()) {
    // These forms were saved on the phone. A declaration that began with a local copy can't be saved there.
    if (form.onPhone() && !form.isFromLocalCopy()) continue
    await form.deferSave()
    if (needsFinishAfterUpload && form.isStorageFull()) return false
  }
  return true
}
