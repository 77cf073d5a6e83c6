/*
 * Saves all parts of a patrol in the order in which they depend on each other: the declaration, the record that refers
 * to it, the survey of the point. The progress is stored after each part, so that a retry begins with the part that
 * failed. If this part got no response, its form first asks the server whether the part has arrived. If it has, the
 * form changes it instead of creating it again (`record/form/saving.ts`).
 */
import { submitPatrol } from '@/common/hazard/submitPatrol'
import { isAccepted } from '@/common/script/request'
import { screenApi } from '@/common/hazard/screenApi'
import { hazardToken } from '@/common/script/hazardToken'
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import type { PatrolRecord } from '@/core/records'
import { comparablePositionOf } from '@/hazard/records'
import type { Row } from '@/platform/types'
import { findKeyInPages } from '@/record/form/findSent'
import { outcomeOf, notSentOutcome, type FoundRecord, type Outcome, type SaveMethod } from '@/record/form/store'
import { declarationToSave, positionFromDegrees } from './declarationStore'

/** Progress of a patrol that is not completely saved yet: the keys of the parts that the server has stored. */
export interface StoredParts {
  XC_RECORDGUID: string
  DECLAREGUID: string
  /** Key of the survey record that the server created for the declaration. */
  ZhdGuid: string
  /** Only for a new point: the patrol's record as it was last sent. */
  record?: Row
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
  /** Whether the patrol is submitted, and its declaration sent to the approval, after everything is saved. */
  submitsNow: boolean
  storedParts: StoredParts
  /** Writes the keys of a stored part into `storedParts`. */
  updateProgress(newParts: Partial<StoredParts>): void
}

/** Finds the task that the server created for a new point. `false`: there is none. `undefined`: no response. */
async function findTaskOfNewPoint(declaration: Row, { PROJECTGUID }: Row): Promise<Row | false | undefined> {
  const { UNIFIEDCODE, DISASTERUNITNAME: DISASTERNAME } = declaration
  let task: Row = {}
  const found = await findKeyInPages<Row>(
    (page, size) => screenApi.getTaskList(page, size, hazardToken(), { PROJECTGUID, DISASTERNAME }),
    (row) => row.UNIFIEDCODE === UNIFIEDCODE && row.DISASTERNAME === DISASTERNAME && !!(task = row),
  )
  return typeof found === 'string' ? task : found
}
/**
 * Returns whether a colleague has saved the patrol of this task. Code, name and position can't answer this, because two
 * users at one landslide may save the same ones. `undefined`: no response.
 */
async function isRecordOfColleague({ XCRECORDGUID }: Row, sentRecord: Row = {}): Promise<boolean | undefined> {
  const reply = await user.GetDetail(hazardToken(), XCRECORDGUID)
  const serverRecord: Row = reply?.Result ?? {}
  const people = String(serverRecord.XCPEOPLE ?? '')
  const { RealName, userName } = session.user()
  return reply && !!people && people !== sentRecord.XCPEOPLE && !people.includes(RealName || userName || '')
}
/**
 * For the declaration form of a new point: creates the declaration and the record in one call. If an earlier save has
 * already created them, each form updates its own part.
 */
const createDeclarationAndRecord =
  ({ recordForm, newPointProject, storedParts, updateProgress }: PatrolToSave) =>
  (declarationStore: SaveMethod): SaveMethod => ({
    async find(sent) {
      const { data } = sent
      const arrivedDeclaration = await declarationStore.find!(sent)
      if (arrivedDeclaration !== false) return arrivedDeclaration
      // The server may have replaced the keys that were sent: search for the task of the new point.
      const task = await findTaskOfNewPoint(data, newPointProject!)
      const found = task && (await declarationStore.find!({ ...sent, data: { ...data, GUID: task.DECLAREGUID } }))
      if (!task || !found) return task && found
      // Compare the positions, too: until a point is approved, the server may give its code to another new point.
      if (
        comparablePositionOf((found as FoundRecord).record) !==
        comparablePositionOf({ ...data, ...positionFromDegrees(data, true) })
      )
        return false
      const isFromColleague = await isRecordOfColleague(task, storedParts.record)
      if (isFromColleague === undefined) return undefined
      if (isFromColleague) return false
      updateProgress({ XC_RECORDGUID: task.XCRECORDGUID })
      return found
    },
    async save(declaration, context) {
      if (context.existingKey) return declarationStore.save(declaration, context)
      const position = positionFromDegrees(declaration, true)
      await context.noteSentValues(position)
      let DECLAREGUID = ''
      const outcome = await recordForm.Savedata((recordStore) => ({
        ...recordStore,
        async save(patrolRecord, { existingKey }) {
          // An earlier save of the record reached the server after `find` had searched for it. Stop here; the next save
          // will update the record.
          if (existingKey) return notSentOutcome
          const body = {
            XCRecordDto: patrolRecord as PatrolRecord,
            ...newPointProject!,
            DeclareDto: declarationToSave({ ...declaration, ...position }),
          }
          const reply = await screenApi.SaveEntity_XZ(hazardToken(), body)
          return outcomeOf(
            reply,
            ({ Result }) => {
              const { XC_RECORDGUID } = Result.resultdata
              DECLAREGUID = Result.resultdata.DECLAREGUID
              updateProgress({ XC_RECORDGUID, DECLAREGUID })
              return { keys: [XC_RECORDGUID], record: { GUID: XC_RECORDGUID, DECLAREGUID } }
            },
            isAccepted(reply),
          )
        },
      }))
      return outcome.ok ? { ok: true, keys: [DECLAREGUID], record: { GUID: DECLAREGUID, ...position } } : outcome
    },
  })

/** For the record form of a new point: saves the record under the server's key, with the key of its declaration. */
const updateCreatedRecord =
  ({ storedParts }: PatrolToSave) =>
  (recordStore: SaveMethod): SaveMethod => ({
    ...recordStore,
    async find({ data, at }) {
      const found = await recordStore.find!({ data: { ...data, GUID: storedParts.XC_RECORDGUID || data.GUID }, at })
      const { key, record } = (found || {}) as FoundRecord
      return found && { key, record: { ...record, DECLAREGUID: data.DECLAREGUID } }
    },
    save: (toSave, context) => recordStore.save({ ...toSave, DECLAREGUID: storedParts.DECLAREGUID }, context),
  })

/** Saves the parts that are not saved yet, then submits the patrol. Stops at the first part that fails. */
export async function savePatrol(patrol: PatrolToSave): Promise<Outcome> {
  const { recordForm, declarationForm, surveyForm, newPointProject, submitsNow, storedParts, updateProgress } = patrol
  const forms = [declarationForm, recordForm, surveyForm]
  const isUnsaved = (form: SavableForm | undefined): form is SavableForm => !!form && !form.isSaved()
  // Ask the server whether the patrol may be saved, before any part is sent. The save of the record also asks this, but
  // another part may be saved before the record.
  const firstUnsaved = forms.find(isUnsaved)
  const blocker = firstUnsaved && firstUnsaved !== recordForm && (await recordForm.findSaveBlocker?.())
  if (blocker) return blocker
  function wrapperForNewPoint(form: SavableForm) {
    if (form === declarationForm && !storedParts.DECLAREGUID) return createDeclarationAndRecord(patrol)
    return form === recordForm ? updateCreatedRecord(patrol) : undefined
  }
  for (const form of forms) {
    if (!isUnsaved(form)) continue
    const outcome = await form.Savedata(newPointProject && wrapperForNewPoint(form))
    if (!outcome.ok) return outcome
    if (form === recordForm && outcome.keys[0]) updateProgress({ XC_RECORDGUID: outcome.keys[0] })
  }

  // Submit last: once an approval has the patrol, nothing of it can be changed.
  const submitted = submitsNow ? await submitPatrol(storedParts.XC_RECORDGUID, storedParts.DECLAREGUID) : undefined
  return submitted && !submitted.ok ? submitted : { ok: true, keys: [], todo: submitted?.todo }
}
