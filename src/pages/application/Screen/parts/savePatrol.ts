/*
 * Saves all parts of a patrol in the order in which they depend on each other: the declaration, the record that refers
 * to it, the survey of the point. The progress is stored after each part, so that a retry continues with the next part.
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
import { outcomeOf, notSentOutcome, type Found, type Outcome, type SaveMethod } from '@/record/form/store'
import { declarationToSave, positionFromDegrees } from './declarationStore'

/** Progress of a patrol that is not completely saved yet: the keys of the parts that the server has stored. */
export interface PatrolProgress {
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
  Savedata(way?: (own: SaveMethod) => SaveMethod): Promise<Outcome>
}

export interface PatrolForms {
  record: SavableForm & {
    /** Asks the server for a reason not to save the patrol, such as a running approval. `undefined`: there is none. */
    findSaveBlocker?(): Promise<Outcome | undefined>
  }
  /** Declaration of a change or a write-off. `undefined`: the patrol declares nothing. */
  declaration?: SavableForm
  survey?: SavableForm
  /** Only for a new point: its project. The server then creates the record and the declaration in one call. */
  application?: { PROJECTGUID: string }
  /** Whether the patrol is submitted, and its declaration sent to the approval, after everything is saved. */
  submits: boolean
  storedParts: PatrolProgress
  /** Writes the keys of a stored part into `storedParts`. */
  noteStored(now: Partial<PatrolProgress>): void
}

/** Finds the task that the server created for a new point. `false`: there is none. `undefined`: no response. */
async function taskOf(declared: Row, { PROJECTGUID }: Row): Promise<Row | false | undefined> {
  const { UNIFIEDCODE, DISASTERUNITNAME: DISASTERNAME } = declared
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
async function isColleagues({ XCRECORDGUID }: Row, record: Row = {}): Promise<boolean | undefined> {
  const reply = await user.GetDetail(hazardToken(), XCRECORDGUID)
  const serverRecord: Row = reply?.Result ?? {}
  const people = String(serverRecord.XCPEOPLE ?? '')
  const { RealName, userName } = session.user()
  return reply && !!people && people !== record.XCPEOPLE && !people.includes(RealName || userName || '')
}
/**
 * Returns a save method that creates the declaration and the record of a new point in one call. If an earlier save has
 * already created them, each form updates its own part.
 */
const createBoth =
  ({ record, application, storedParts, noteStored }: PatrolForms) =>
  (own: SaveMethod): SaveMethod => ({
    async find(sent) {
      const { data } = sent
      const ownRecord = await own.find!(sent)
      if (ownRecord !== false) return ownRecord
      // The server may have replaced the keys that were sent: search for the task of the new point.
      const task = await taskOf(data, application!)
      const found = task && (await own.find!({ ...sent, data: { ...data, GUID: task.DECLAREGUID } }))
      if (!task || !found) return task && found
      // Compare the positions, too: until a point is approved, the server may give its code to another new point.
      if (
        comparablePositionOf((found as Found).record) !==
        comparablePositionOf({ ...data, ...positionFromDegrees(data, true) })
      )
        return false
      const isTheirs = await isColleagues(task, storedParts.record)
      if (isTheirs === undefined) return undefined
      if (isTheirs) return false
      noteStored({ XC_RECORDGUID: task.XCRECORDGUID })
      return found
    },
    async save(declared, saving) {
      if (saving.existingKey) return own.save(declared, saving)
      const placed = positionFromDegrees(declared, true)
      await saving.noteSentValues(placed)
      let DECLAREGUID = ''
      const outcome = await record.Savedata((alone) => ({
        ...alone,
        async save(XCRecordDto, { existingKey }) {
          // An earlier save of the record reached the server after `find` had searched for it. Stop here; the next save
          // will update the record.
          if (existingKey) return notSentOutcome
          const body = {
            XCRecordDto: XCRecordDto as PatrolRecord,
            ...application!,
            DeclareDto: declarationToSave({ ...declared, ...placed }),
          }
          const reply = await screenApi.SaveEntity_XZ(hazardToken(), body)
          return outcomeOf(
            reply,
            ({ Result }) => {
              const { XC_RECORDGUID } = Result.resultdata
              DECLAREGUID = Result.resultdata.DECLAREGUID
              noteStored({ XC_RECORDGUID, DECLAREGUID })
              return { keys: [XC_RECORDGUID], record: { GUID: XC_RECORDGUID, DECLAREGUID } }
            },
            isAccepted(reply),
          )
        },
      }))
      return outcome.ok ? { ok: true, keys: [DECLAREGUID], record: { GUID: DECLAREGUID, ...placed } } : outcome
    },
  })

/** Saves the parts that are not saved yet, then submits the patrol. Stops at the first part that fails. */
export async function savePatrol(patrol: PatrolForms): Promise<Outcome> {
  const { record, declaration, survey, application, submits, storedParts, noteStored } = patrol
  const parts = [declaration, record, survey]
  const isUnsaved = (part: SavableForm | undefined): part is SavableForm => !!part && !part.isSaved()
  // Ask the server whether the patrol may be saved, before any part is sent. The save of the record also asks this, but
  // another part may be saved before the record.
  const first = parts.find(isUnsaved)
  const reasonAgainst = first && first !== record && (await record.findSaveBlocker?.())
  if (reasonAgainst) return reasonAgainst
  /** Saves the record of a new point under the key that the server gave it, always with the key of its declaration. */
  const withServerKeys = (own: SaveMethod): SaveMethod => ({
    ...own,
    async find({ data, at }) {
      const found = await own.find!({ data: { ...data, GUID: storedParts.XC_RECORDGUID || data.GUID }, at })
      const { key, record } = (found || {}) as Found
      return found && { key, record: { ...record, DECLAREGUID: data.DECLAREGUID } }
    },
    save: (toSave, saving) => own.save({ ...toSave, DECLAREGUID: storedParts.DECLAREGUID }, saving),
  })
  for (const part of parts) {
    if (!isUnsaved(part)) continue
    const isFirstSave = part === declaration && !storedParts.DECLAREGUID
    const way = isFirstSave ? createBoth(patrol) : part === record ? withServerKeys : undefined
    const outcome = await part.Savedata(application && way)
    if (!outcome.ok) return outcome
    if (part === record && outcome.keys[0]) noteStored({ XC_RECORDGUID: outcome.keys[0] })
  }

  // Submit last: once an approval has the patrol, nothing of it can be changed.
  const submitted = submits ? await submitPatrol(storedParts.XC_RECORDGUID, storedParts.DECLAREGUID) : undefined
  return submitted && !submitted.ok ? submitted : { ok: true, keys: [], todo: submitted?.todo }
}
