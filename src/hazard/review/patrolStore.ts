/* Where the record of a patrol is kept: on the server, or on the phone until it goes up. */
import { declaresNew, patrolHeldBy } from '@/common/hazard/approval'
import { localRecords } from '@/common/script/db/localRecords'
import { hazardToken } from '@/common/script/hazardToken'
import { reasonOf } from '@/common/script/request'
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import { moveLocalMedia } from '@/components/m-video/localMedia'
import { timeText } from '@/core/dates'
import { CHANGED, isDeclared, patrolAnswers, UNCHANGED, UNDECLARED } from '@/core/review'
import type { PatrolRecord } from '@/core/records'
import type { Row } from '@/platform/types'
import type { Form } from '@/record/form/engine'
import { holds } from '@/record/form/search'
import {
  answered,
  overtaken,
  refused,
  unsent,
  type Find,
  type Found,
  type FormStore,
  type OpenedForm,
  type Outcome,
  type Saving,
} from '@/record/form/store'
import { renewPatrol, statusAfter } from '../offline/phoneCopy'
import { saveOnPhone } from '../offline/saveOnPhone'
import { patrolName } from './patrolForm'

export interface PatrolKeys {
  /** It is only looked at. */
  browses?: boolean
  /** The task that the patrol answers. */
  TASKGUID: string
  /** Of a record that is there already. */
  XCRECORDID: string
  /** Names the patrol while it has neither. */
  patrol: string
  /** What the record answers to whether the point has changed, while it was not said. */
  answer: string
  /** The declaration that is filed with such an answer, asked for when the record is saved. */
  declareGuid: (answer: string) => string
}

const text = (value: unknown) => String(value ?? '')
const isAnswer = (value: unknown) => patrolAnswers.some(({ key }) => key === text(value))

/**
 * As the server takes it: the answer is a number, and without a change there is no declaration. One that was filed with
 * another answer declares something else; `came`: the record as it was opened.
 */
export function patrolToSave(record: Row, declareGuid: PatrolKeys['declareGuid'], came: Row = {}): Row {
  const answer = text(record.ISYHDCHANGE)
  if (!isAnswer(answer)) return record
  const there = text(record.DECLAREGUID)
  // A new point is declared as a change, before anybody has answered.
  const before = isAnswer(came.ISYHDCHANGE) ? text(came.ISYHDCHANGE) : CHANGED
  const fits = answer === before || there !== text(came.DECLAREGUID)
  const DECLAREGUID = answer === UNCHANGED ? '' : declareGuid(answer) || (fits ? there : '')
  return { ...record, ISYHDCHANGE: Number(answer), DECLAREGUID }
}
/**
 * What goes to the server, at once or from the phone. A new point stays declared whatever its patrol says, or nobody would
 * ever hear of it; only the server knows whether it is new. `there`: the record before. Nothing: no answer.
 */
export async function patrolToSend(
  record: Row,
  declareGuid: PatrolKeys['declareGuid'],
  there: Row = {},
): Promise<Row | undefined> {
  const body = patrolToSave(record, declareGuid, there)
  const DECLAREGUID = record.DECLAREGUID || there.DECLAREGUID
  if (!DECLAREGUID || body.DECLAREGUID) return body
  const isNew = await declaresNew(hazardToken(), DECLAREGUID)
  return isNew === undefined ? undefined : isNew ? { ...body, DECLAREGUID } : body
}
const leftOf = ({ ISYHDCHANGE, DECLAREGUID }: Row) => (isDeclared(ISYHDCHANGE) && !DECLAREGUID ? UNDECLARED : undefined)

const NOT_READ = '巡排查记录没有取到。'
/** What a person says of his patrol. */
const SAID = ['XCLEVEL', 'XCUNITNAME', 'XCPEOPLE', 'XCINFO', 'STAYQUESTION', 'DEALWAY', 'NOTE', 'ISYHDCHANGE']
/** Whether a task's record is the one that was sent from here, maybe under a key of the server's own. */
export function isSent(there: Row, sent: Row): boolean {
  if (there.GUID === sent.GUID) return true
  if (there.CREATORUSERID && text(there.CREATORUSERID) !== text(session.userId())) return false
  return holds(there, Object.fromEntries(SAID.map((field) => [field, sent[field]])))
}

/**
 * What stands against saving a patrol by now: an approval that holds it, or a colleague who has answered the task.
 * `isOwn`: the record of the task is one that went out from here in vain, as it seemed.
 */
async function againstPatrol(
  { record = {}, isNew }: OpenedForm,
  isOwn: (there: Row) => boolean,
): Promise<Outcome | undefined> {
  const { TASKGUID, GUID } = record
  if (isNew && !TASKGUID) return undefined
  const reply = await (isNew ? user.GetEntityByTASKGUID(hazardToken(), TASKGUID) : user.GetDetail(hazardToken(), GUID))
  if (!reply) return unsent
  if (!reply.Success) return refused(NOT_READ + reasonOf(reply))
  const there: Row | null = reply.Result
  if (!there) return undefined
  if (isNew && !isOwn(there)) return overtaken(`${text(there.XCPEOPLE) || '同事'}已经填写了这条任务的巡查记录。`)
  const held = await patrolHeldBy(hazardToken(), there.DECLAREGUID)
  if (held === undefined) return unsent
  return held ? overtaken(held) : undefined
}

/** The same of a form, before anything that belongs to its patrol is sent. */
export const againstFiling = ({ opened, tries }: Pick<Form, 'opened' | 'tries'>) =>
  againstPatrol(opened.value, (there) => tries().some(({ data }) => isSent(there, data)))

async function markTask(record: Row): Promise<void> {
  const task = record.TASKGUID && (await localRecords.find('tbl_task_assignment', 'GUID', record.TASKGUID))
  const STATUS = statusAfter(record)
  if (task && task.STATUS !== STATUS) await localRecords.save('tbl_task_assignment', { STATUS }, task)
}

export function patrolStore(keys: PatrolKeys, online: boolean): FormStore {
  const { browses, TASKGUID, XCRECORDID, patrol, answer, declareGuid } = keys

  const fresh = (GUID: string): OpenedForm => {
    const { RealName, userName } = session.user()
    const fields = ['XCTIME', 'XCLEVEL', 'XCUNITNAME', 'XCINFO', 'STAYQUESTION', 'DEALWAY', 'NOTE']
    const empty = Object.fromEntries(fields.map((field) => [field, '']))
    const record = { ...empty, GUID, TASKGUID, ISYHDCHANGE: answer, XCPEOPLE: RealName || userName || '' }
    return { record, isNew: true }
  }
  /** Nothing: no answer. */
  async function read(key = XCRECORDID): Promise<{ record?: PatrolRecord | null; refused?: string } | undefined> {
    if (!online) {
      const record = await rowOf({ GUID: XCRECORDID, TASKGUID })
      return record === null ? undefined : { record: record as PatrolRecord }
    }
    if (!key && !TASKGUID) return {}
    const reply = await (key ? user.GetDetail(hazardToken(), key) : user.GetEntityByTASKGUID(hazardToken(), TASKGUID))
    return reply && (reply.Success ? { record: reply.Result } : { refused: NOT_READ + reasonOf(reply) })
  }

  async function send(record: Row, { opened, made, sentAs }: Saving): Promise<Outcome> {
    const body = await patrolToSend(record, declareGuid, opened.record)
    if (!body) return unsent
    const { DECLAREGUID } = body
    if (text(DECLAREGUID) !== text(record.DECLAREGUID)) await sentAs({ DECLAREGUID })
    const key = opened.isNew ? made : text(opened.record?.GUID)
    // A record that was there before has been read again already.
    const against = opened.isNew && (await againstPatrol(opened, ({ GUID }) => GUID === made))
    if (against) return against
    const reply = await user.SaveEntityXC(key, hazardToken(), key ? { ...body, GUID: key } : body)
    const outcome = answered(reply, ({ Result }) => {
      const GUID = text(Result?.resultdata) || key || text(body.GUID)
      return { keys: [GUID], record: { ...body, GUID } }
    })
    if (!outcome.ok) return outcome
    // Nobody waits for the disk.
    void renewPatrol(outcome.record!)
    return { ...outcome, left: leftOf(body) }
  }
  const find: Find<Row, Found> = async ({ data }) => {
    const there = await (TASKGUID
      ? user.GetEntityByTASKGUID(hazardToken(), TASKGUID)
      : user.GetDetail(hazardToken(), data.GUID))
    const record = there?.Result
    return there && (record && isSent(record, data) ? { key: record.GUID, record } : false)
  }

  /** The row of a record that was opened: an upload may have given it another key since, and a task has one. */
  async function rowOf({ GUID, TASKGUID }: Row): Promise<Row | null | undefined> {
    const there = GUID ? await localRecords.find('tbl_xc_record', 'GUID', GUID) : undefined
    if (there !== undefined || !TASKGUID) return there
    const moved = await localRecords.find('tbl_xc_record', 'TASKGUID', TASKGUID)
    if (moved && GUID) await moveLocalMedia(GUID, moved.GUID)
    return moved
  }

  async function keep(record: Row, { opened, tried }: Saving): Promise<Outcome> {
    const [by, at] = opened.isNew ? ['CREATORUSERID', 'CREATORTIME'] : ['UPDATEUSERID', 'UPDATETIME']
    const body: Row = {
      ...patrolToSave(record, declareGuid, opened.record),
      [by!]: session.userId(),
      [at!]: timeText(),
    }
    const row = opened.isNew ? undefined : await rowOf(opened.record!)
    if (!row && !opened.isNew) return refused()
    const GUID = text(row?.GUID ?? record.GUID)
    // An answer that the form brought along is not there yet.
    const unsaid = isAnswer(row?.ISYHDCHANGE) ? {} : { ISYHDCHANGE: '' }
    const loaded = row && { ...opened.record, ...unsaid, GUID }
    const there = await saveOnPhone('tbl_xc_record', { ...body, GUID }, loaded, tried)
    if (!there) return refused()
    await markTask(body)
    return { ok: true, keys: [], record: there, left: leftOf(body) }
  }

  async function open(id: string, key?: string): Promise<OpenedForm | undefined> {
    const found = await read(key)
    if (!found || found.refused) return found && { refused: found.refused }
    const { record } = found
    const held = online && !browses ? await patrolHeldBy(hazardToken(), record?.DECLAREGUID) : ''
    if (held === undefined) return undefined
    if (!record) return fresh(id)
    const given = text(record.ISYHDCHANGE)
    const ISYHDCHANGE = ['', '0'].includes(given) ? answer || given : given
    return { record: { ...record, ISYHDCHANGE }, given: { ISYHDCHANGE: given }, key: text(record.GUID), held }
  }

  return {
    keptAs: patrol || patrolName(TASKGUID, XCRECORDID),
    open: (id) => open(id),
    again: ({ record }) => open('', text(record?.GUID)),
    ...(online ? { save: send, find } : { save: keep, onPhone: true }),
  }
}
