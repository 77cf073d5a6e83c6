/* The record of a patrol, as the form opens it and as it is saved. The stores on the server and on the phone share this. */
import { patrolDeclaresNewPoint } from '@/common/hazard/approval'
import { hazardToken } from '@/common/script/hazardToken'
import { session } from '@/common/script/session'
import {
  POINT_CHANGED,
  resultNeedsDeclaration,
  patrolResultOptions,
  POINT_UNCHANGED,
  DECLARATION_MISSING_TEXT,
} from '@/core/review'
import type { Patrol } from '@/core/records'
import type { OpenedForm } from '@/record/form/store'

export interface PatrolOptions {
  /** Whether the record of the patrol is opened read-only. */
  readOnly?: boolean
  /** Key of the patrol's task. */
  TASKGUID: string
  /** Key of the record. '': the store opens the record of the task, or a new record if the task has none. */
  XCRECORDID: string
  /**
   * Draft key of the patrol, if the page passes one (`draftKeyOfPatrol`). '': the store uses the key of the task or of
   * the record.
   */
  patrolDraftKey: string
  /** Result (`ISYHDCHANGE`) that a record without a result gets when it is opened. */
  defaultResult: string
  /** Returns the key of the declaration that belongs to a result, or ''. Called when the record is saved. */
  declareGuid: (result: string) => string
}

const text = (value: unknown) => String(value ?? '')
/** Whether this `ISYHDCHANGE` is a result of a patrol. '' and "0" are none. */
export const isResult = (value: unknown) => patrolResultOptions.some(({ key }) => key === text(value))

/** Returns a new record for the task. `GUID`: its key. */
export function newPatrol({ TASKGUID, defaultResult }: PatrolOptions, GUID: string): OpenedForm {
  const { RealName, userName } = session.user()
  const fields = ['XCTIME', 'XCLEVEL', 'XCUNITNAME', 'XCINFO', 'STAYQUESTION', 'DEALWAY', 'NOTE']
  const empty = Object.fromEntries(fields.map((field) => [field, '']))
  const record = { ...empty, GUID, TASKGUID, ISYHDCHANGE: defaultResult, XCPEOPLE: RealName || userName || '' }
  return { record, isNew: true }
}
/** Returns an existing record as the form opens it: a record without a result gets the default result. */
export function existingPatrol(record: Patrol, { defaultResult }: PatrolOptions, readOnlyBecause = ''): OpenedForm {
  const storedResult = text(record.ISYHDCHANGE)
  // Don't replace '' by "0": after a save with "0", the form would no longer ask for the result.
  const isMissing = ['', '0'].includes(storedResult)
  const ISYHDCHANGE = isMissing && isResult(defaultResult) ? defaultResult : storedResult
  return {
    record: { ...record, ISYHDCHANGE },
    originalValues: { ISYHDCHANGE: storedResult },
    key: text(record.GUID),
    readOnlyBecause,
  }
}

/**
 * Converts a record to the format of the server: `ISYHDCHANGE` becomes a number, and `DECLAREGUID` the key of the
 * declaration for this result, or '' if there is none. A record without a result stays unchanged. `baseVersion`: the
 * record as it was opened.
 */
export function patrolToSave(
  record: Patrol,
  declareGuid: PatrolOptions['declareGuid'],
  baseVersion: Patrol = {},
): Patrol {
  const result = text(record.ISYHDCHANGE)
  if (!isResult(result)) return record
  const declaration = text(record.DECLAREGUID)
  // If the record had no result before, its declaration belongs to the result "changed": the declaration of a new point
  // is saved with that result.
  const previousResult = isResult(baseVersion.ISYHDCHANGE) ? text(baseVersion.ISYHDCHANGE) : POINT_CHANGED
  const keepsDeclaration = result === previousResult || declaration !== text(baseVersion.DECLAREGUID)
  let DECLAREGUID = ''
  if (result !== POINT_UNCHANGED) DECLAREGUID = declareGuid(result) || (keepsDeclaration ? declaration : '')
  return { ...record, ISYHDCHANGE: Number(result), DECLAREGUID }
}
/**
 * Returns the record that an online save or an upload has to send. `previous`: the record before the edit. The patrol
 * of a new point keeps its declaration even if the patrol found no change, because only the declaration reports the
 * point. `undefined`: no response, so nobody knows whether the point is new.
 */
export async function preparePatrolToSend(
  record: Patrol,
  declareGuid: PatrolOptions['declareGuid'],
  previous: Patrol = {},
): Promise<Patrol | undefined> {
  const body = patrolToSave(record, declareGuid, previous)
  const DECLAREGUID = record.DECLAREGUID || previous.DECLAREGUID
  if (!DECLAREGUID || body.DECLAREGUID) return body
  const isNew = await patrolDeclaresNewPoint(hazardToken(), DECLAREGUID)
  if (isNew === undefined) return undefined
  return isNew ? { ...body, DECLAREGUID } : body
}
/** Returns what the user still has to do after the save of a record whose declaration is missing. */
export const missingDeclarationText = ({ ISYHDCHANGE, DECLAREGUID }: Patrol) =>
  resultNeedsDeclaration(ISYHDCHANGE) && !DECLAREGUID ? DECLARATION_MISSING_TEXT : undefined
