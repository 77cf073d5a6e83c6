/* Reads and saves the record of a patrol on the server. */
import { whyPatrolReadOnly } from '@/common/hazard/approval'
import { hazardToken } from '@/common/script/hazardToken'
import { refusalReason } from '@/common/script/request'
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import { PATROLS_PLACE } from '@/core/review'
import type { Patrol } from '@/core/records'
import type { Form } from '@/record/form/engine'
import { matchesSent } from '@/record/form/findSent'
import {
  outcomeOf,
  outdatedOutcome,
  refusedOutcome,
  notSentOutcome,
  type FormStore,
  type OpenedForm,
  type Outcome,
} from '@/record/form/store'
import { updateLocalPatrol } from '../offline/localCopies'
import {
  existingPatrol,
  missingDeclarationText,
  newPatrol,
  preparePatrolToSend,
  type PatrolOptions,
} from './patrolRecord'

const text = (value: unknown) => String(value ?? '')
const NOT_READ = '巡排查记录没有取到。'
/**
 * For a user who saves the record alone, perhaps because the approval has refused the declaration. The patrol of a new
 * point has a declaration, too, whatever the patrol found.
 */
const CORRECT_DECLARATION_TEXT = `如需修改申请表，请在${PATROLS_PLACE}中编辑这条任务`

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

export function createServerPatrolStore(options: PatrolOptions): Omit<FormStore, 'draftKey'> {
  const { readOnly, TASKGUID, XCRECORDID, declareGuid } = options

  /** Opens the record with this key. '': opens the record of the task. */
  async function open(recordKey: string, newKey = ''): Promise<OpenedForm | undefined> {
    if (!recordKey && !TASKGUID) return newPatrol(options, newKey)
    const reply = await (recordKey
      ? user.GetDetail(hazardToken(), recordKey)
      : user.GetEntityByTASKGUID(hazardToken(), TASKGUID))
    if (!reply) return undefined
    if (!reply.Success) return { refused: NOT_READ + refusalReason(reply) }
    const record: Patrol | null = reply.Result
    if (!record) return newPatrol(options, newKey)
    const readOnlyBecause = readOnly ? '' : await whyPatrolReadOnly(hazardToken(), record.DECLAREGUID)
    return readOnlyBecause === undefined ? undefined : existingPatrol(record, options, readOnlyBecause)
  }

  return {
    open: (newKey) => open(XCRECORDID, newKey),
    reread: ({ record }) => open(text(record?.GUID)),
    async save(record, { opened, existingKey, noteSentValues }) {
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
    },
    async find({ data }) {
      // The app also asks about drafts of other tasks. Their texts can be the same, so compare the tasks first.
      if (text(data.TASKGUID) !== TASKGUID) return 'absent'
      const reply = await (TASKGUID
        ? user.GetEntityByTASKGUID(hazardToken(), TASKGUID)
        : user.GetDetail(hazardToken(), data.GUID))
      if (!reply) return 'noResponse'
      const record = reply.Result
      return record && isSamePatrolAsSent(record, data) ? { key: record.GUID, record } : 'absent'
    },
  }
}
