/* Reads and saves the record of a patrol, on the server or in the phone database. */
import { patrolDeclaresNewPoint, whyPatrolReadOnly } from '@/common/hazard/approval'
import { localRecords } from '@/common/script/db/localRecords'
import { hazardToken } from '@/common/script/hazardToken'
import { refusalReason } from '@/common/script/request'
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import { moveLocalMedia } from '@/components/m-video/localMedia'
import { timeText } from '@/core/dates'
import {
  POINT_CHANGED,
  resultNeedsDeclaration,
  patrolResultOptions,
  POINT_UNCHANGED,
  DECLARATION_MISSING_TEXT,
  PATROLS_PLACE,
} from '@/core/review'
import type { Patrol } from '@/core/records'
import type { Row } from '@/platform/types'
import type { Form } from '@/record/form/engine'
import { matchesSent } from '@/record/form/findSent'
import {
  outcomeOf,
  outdatedOutcome,
  refusedOutcome,
  notSentOutcome,
  type FindSent,
  type FormStore,
  type OpenedForm,
  type Outcome,
  type SaveContext,
} from '@/record/form/store'
import { updateLocalPatrol, taskStatusAfterPatrol } from '../offline/localCopies'
import { saveOnPhone } from '../offline/saveOnPhone'
import { draftKeyOfPatrol } from './patrolForm'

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
const isResult = (value: unknown) => patrolResultOptions.some(({ key }) => key === text(value))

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
  const DECLAREGUID = result === POINT_UNCHANGED ? '' : declareGuid(result) || (keepsDeclaration ? declaration : '')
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
  return isNew === undefined ? undefined : isNew ? { ...body, DECLAREGUID } : body
}
const missingDeclarationText = ({ ISYHDCHANGE, DECLAREGUID }: Patrol) =>
  resultNeedsDeclaration(ISYHDCHANGE) && !DECLAREGUID ? DECLARATION_MISSING_TEXT : undefined
/**
 * For a user who saves the record alone, perhaps because the approval has refused the declaration. The patrol of a new
 * point has a declaration, too, whatever the patrol found.
 */
const CORRECT_DECLARATION_TEXT = `如需修改申请表，请在${PATROLS_PLACE}中编辑这条任务`

const NOT_READ = '巡排查记录没有取到。'
const NOT_ON_PHONE = '这条巡排查记录不在手机上，请联网后再编辑'
/** Fields that are compared to find out whether two patrol records are the same. */
const INPUT_FIELDS = [
  'XCLEVEL',
  'XCUNITNAME',
  'XCPEOPLE',
  'XCINFO',
  'STAYQUESTION',
  'DEALWAY',
  'NOTE',
  'ISYHDCHANGE',
] as const
/**
 * Whether the server's patrol record of a task is the record that this phone sent. The server may have given the record
 * another key.
 */
export function isSamePatrolAsSent(serverVersion: Patrol, sent: Patrol): boolean {
  if (serverVersion.GUID === sent.GUID) return true
  if (serverVersion.CREATORUSERID && text(serverVersion.CREATORUSERID) !== text(session.userId())) return false
  return matchesSent(serverVersion, Object.fromEntries(INPUT_FIELDS.map((field) => [field, sent[field]])))
}

/**
 * Returns why a patrol can't be saved now: its declaration is under approval or approved, a colleague has already saved
 * a record for the task, or the server did not return the patrol. `isOwn`: whether the server's record comes from an
 * unconfirmed save of this phone. `undefined`: the patrol can be saved.
 */
async function findBlocker(
  { record = {}, isNew }: OpenedForm,
  isOwn: (serverVersion: Patrol) => boolean,
): Promise<Outcome | undefined> {
  const { TASKGUID, GUID } = record
  if (isNew && !TASKGUID) return undefined
  const reply = await (isNew ? user.GetEntityByTASKGUID(hazardToken(), TASKGUID) : user.GetDetail(hazardToken(), GUID))
  if (!reply) return notSentOutcome
  if (!reply.Success) return refusedOutcome(NOT_READ + refusalReason(reply))
  const serverVersion: Patrol | null = reply.Result
  if (!serverVersion) return undefined
  if (isNew && !isOwn(serverVersion))
    return outdatedOutcome(`${text(serverVersion.XCPEOPLE) || '同事'}已经填写了这条任务的巡查记录。`)
  const readOnlyReason = await whyPatrolReadOnly(hazardToken(), serverVersion.DECLAREGUID)
  if (readOnlyReason === undefined) return notSentOutcome
  return readOnlyReason ? outdatedOutcome(readOnlyReason) : undefined
}

/**
 * Returns why the patrol of an open form can't be saved now. Call this function before any form of the patrol is sent.
 */
export const findPatrolSaveBlocker = ({ opened, attempts: tries }: Pick<Form, 'attempts' | 'opened'>) =>
  findBlocker(opened.value, (serverVersion) => tries().some(({ data }) => isSamePatrolAsSent(serverVersion, data)))

async function updateTaskStatus(record: Patrol): Promise<void> {
  const task = record.TASKGUID && (await localRecords.find('tbl_task_assignment', 'GUID', record.TASKGUID))
  const STATUS = taskStatusAfterPatrol(record)
  if (task && task.STATUS !== STATUS) await localRecords.save('tbl_task_assignment', { STATUS }, task)
}

export function createPatrolStore(keys: PatrolOptions, online: boolean): FormStore {
  const { readOnly, TASKGUID, XCRECORDID, patrolDraftKey, defaultResult, declareGuid } = keys

  const newRecord = (GUID: string): OpenedForm => {
    const { RealName, userName } = session.user()
    const fields = ['XCTIME', 'XCLEVEL', 'XCUNITNAME', 'XCINFO', 'STAYQUESTION', 'DEALWAY', 'NOTE']
    const empty = Object.fromEntries(fields.map((field) => [field, '']))
    const record = { ...empty, GUID, TASKGUID, ISYHDCHANGE: defaultResult, XCPEOPLE: RealName || userName || '' }
    return { record, isNew: true }
  }
  /** Reads the record. `undefined`: no response, or the phone database can't be read. */
  async function read(key = XCRECORDID): Promise<{ record?: Patrol | null; refused?: string } | undefined> {
    if (!online) {
      const record = await findRow({ GUID: XCRECORDID, TASKGUID })
      return record === null ? undefined : { record: record as Patrol }
    }
    if (!key && !TASKGUID) return {}
    const reply = await (key ? user.GetDetail(hazardToken(), key) : user.GetEntityByTASKGUID(hazardToken(), TASKGUID))
    return reply && (reply.Success ? { record: reply.Result } : { refused: NOT_READ + refusalReason(reply) })
  }

  async function saveOnline(record: Patrol, { opened, existingKey, noteSentValues }: SaveContext): Promise<Outcome> {
    const body = await preparePatrolToSend(record, declareGuid, opened.record)
    if (!body) return notSentOutcome
    const { DECLAREGUID } = body
    if (text(DECLAREGUID) !== text(record.DECLAREGUID)) await noteSentValues({ DECLAREGUID })
    const key = opened.isNew ? existingKey : text(opened.record?.GUID)
    // Call `findBlocker` only for a new record. An existing record was read again just before this save, which has
    // shown whether it is read-only.
    const blocker = opened.isNew && (await findBlocker(opened, ({ GUID }) => GUID === existingKey))
    if (blocker) return blocker
    const reply = await user.SaveEntityXC(key, hazardToken(), key ? { ...body, GUID: key } : body)
    const outcome = outcomeOf(reply, ({ Result }) => {
      const GUID = text(Result?.resultdata) || key || text(body.GUID)
      return { keys: [GUID], record: { ...body, GUID } }
    })
    if (!outcome.ok) return outcome
    // Update the local copy in the background, so that the user doesn't wait for it.
    void updateLocalPatrol(outcome.record!)
    return { ...outcome, todo: DECLAREGUID ? CORRECT_DECLARATION_TEXT : missingDeclarationText(body) }
  }
  const find: FindSent<Patrol> = async ({ data }) => {
    // The app also asks about drafts of other tasks. Their texts can be the same, so compare the tasks first.
    if (text(data.TASKGUID) !== TASKGUID) return 'absent'
    const reply = await (TASKGUID
      ? user.GetEntityByTASKGUID(hazardToken(), TASKGUID)
      : user.GetDetail(hazardToken(), data.GUID))
    if (!reply) return 'noResponse'
    const record = reply.Result
    return record && isSamePatrolAsSent(record, data) ? { key: record.GUID, record } : 'absent'
  }

  /**
   * Finds the local row of an opened record by its key. If an upload has changed the key meanwhile, finds the row by
   * its task.
   */
  async function findRow({ GUID, TASKGUID }: Patrol): Promise<Patrol | null | undefined> {
    const row = GUID ? await localRecords.find('tbl_xc_record', 'GUID', GUID) : undefined
    if (row !== undefined || !TASKGUID) return row
    const rowOfTask = await localRecords.find('tbl_xc_record', 'TASKGUID', TASKGUID)
    if (rowOfTask && GUID) await moveLocalMedia(GUID, rowOfTask.GUID)
    return rowOfTask
  }

  async function saveOffline(record: Patrol, { opened, unconfirmedRecords }: SaveContext): Promise<Outcome> {
    const [userField, timeField] = opened.isNew ? ['CREATORUSERID', 'CREATORTIME'] : ['UPDATEUSERID', 'UPDATETIME']
    const body: Row = {
      ...patrolToSave(record, declareGuid, opened.record),
      [userField!]: session.userId(),
      [timeField!]: timeText(),
    }
    const row = opened.isNew ? undefined : await findRow(opened.record!)
    if (!row && !opened.isNew) return refusedOutcome()
    const GUID = text(row?.GUID ?? record.GUID)
    // The opened record may hold a default result that the row doesn't have. Clear it in the base version, so that the
    // result counts as changed and is saved.
    const withoutDefault = isResult(row?.ISYHDCHANGE) ? {} : { ISYHDCHANGE: '' }
    const loaded = row && { ...opened.record, ...withoutDefault, GUID }
    const stored = await saveOnPhone('tbl_xc_record', { ...body, GUID }, loaded, unconfirmedRecords)
    if (!stored) return refusedOutcome()
    await updateTaskStatus(body)
    return { ok: true, keys: [], record: stored, todo: missingDeclarationText(body) }
  }

  async function open(id: string, key?: string): Promise<OpenedForm | undefined> {
    const found = await read(key)
    if (!found || found.refused) return found && { refused: found.refused }
    const { record } = found
    const readOnlyBecause = online && !readOnly ? await whyPatrolReadOnly(hazardToken(), record?.DECLAREGUID) : ''
    if (readOnlyBecause === undefined) return undefined
    if (!record && !online && XCRECORDID) return { refused: NOT_ON_PHONE }
    if (!record) return newRecord(id)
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

  const draftKey = patrolDraftKey || draftKeyOfPatrol(TASKGUID, XCRECORDID)
  return {
    draftKey,
    sharedKeys: () => [draftKey],
    open: (id) => open(id),
    reread: ({ record }) => open('', text(record?.GUID)),
    ...(online ? { save: saveOnline, find } : { save: saveOffline, onPhone: true }),
  }
}
