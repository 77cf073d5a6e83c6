/* Reads and saves the record of a patrol in the phone database. The user uploads the record later. */
import { localRecords } from '@/common/script/db/localRecords'
import { session } from '@/common/script/session'
import { moveLocalMedia } from '@/components/m-video/localMedia'
import { timeText } from '@/core/dates'
import type { Patrol } from '@/core/records'
import type { Row } from '@/platform/types'
import { refusedOutcome, type FormStore, type OpenedForm } from '@/record/form/store'
import { taskStatusAfterPatrol } from '../offline/localCopies'
import { saveOnPhone } from '../offline/saveOnPhone'
import {
  existingPatrol,
  isResult,
  missingDeclarationText,
  newPatrol,
  patrolToSave,
  type PatrolOptions,
} from './patrolRecord'

const text = (value: unknown) => String(value ?? '')
const NOT_ON_PHONE = '这条巡排查记录不在手机上，请联网后再编辑'

/**
 * Finds the local row of a record by its key. If an upload has changed the key meanwhile, finds the row by its task.
 * `null`: the phone database can't be read.
 */
async function findRow({ GUID, TASKGUID }: Patrol): Promise<Patrol | null | undefined> {
  const row = GUID ? await localRecords.find('tbl_xc_record', 'GUID', GUID) : undefined
  if (row !== undefined || !TASKGUID) return row
  const rowOfTask = await localRecords.find('tbl_xc_record', 'TASKGUID', TASKGUID)
  if (rowOfTask && GUID) await moveLocalMedia(GUID, rowOfTask.GUID)
  return rowOfTask
}
async function updateTaskStatus(record: Patrol): Promise<void> {
  const task = record.TASKGUID && (await localRecords.find('tbl_task_assignment', 'GUID', record.TASKGUID))
  const STATUS = taskStatusAfterPatrol(record)
  if (task && task.STATUS !== STATUS) await localRecords.save('tbl_task_assignment', { STATUS }, task)
}

export function createPhonePatrolStore(options: PatrolOptions): Omit<FormStore, 'draftKey'> {
  const { TASKGUID, XCRECORDID, declareGuid } = options
  async function open(newKey = ''): Promise<OpenedForm | undefined> {
    const row = await findRow({ GUID: XCRECORDID, TASKGUID })
    if (row === null) return undefined
    if (row) return existingPatrol(row, options)
    return XCRECORDID ? { refused: NOT_ON_PHONE } : newPatrol(options, newKey)
  }
  return {
    onPhone: true,
    open: (newKey) => open(newKey),
    reread: () => open(),
    async save(record, { opened, unconfirmedRecords }) {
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
    },
  }
}
