/* Uploads patrols. Each task has one patrol, which can complete the task. */
import { APPROVED_MESSAGE, whyPatrolReadOnly } from '@/common/hazard/approval'
import { toColumnText } from '@/common/script/db/db'
import { hazardToken } from '@/common/script/hazardToken'
import { isSaved } from '@/common/script/request'
import { user } from '@/common/script/user'
import { patrolCompletesTask, PATROLS_PLACE, resultNeedsDeclaration } from '@/core/review'
import type { Patrol } from '@/core/records'
import { fieldRulesOf } from '@/record/form/fieldRules'
import { hasDraft } from '@/record/form/storedDrafts'
import {
  CHANGE_TAB,
  draftKeyOfPatrol,
  patrolForm,
  patrolTabTable,
  RECORD_TAB,
  SURVEY_TAB,
  WRITE_OFF_TAB,
} from '../../review/patrolForm'
import { preparePatrolToSend } from '../../review/patrolRecord'
import { runStatementsOrThrow, readRowsOrThrow } from '../rowMetadata'
import { taskStatusAfterPatrol } from '../localCopies'
import {
  DELETED_ON_SERVER_MESSAGE,
  deletionHint,
  noResponseError,
  UploadError,
  throwIfUnsavedInput,
  type PendingRow,
  type UploadTable,
} from '../uploadTable'

/** Names of the forms whose input a submission sends to the approval. */
const DECLARATION_FORMS = ([CHANGE_TAB, WRITE_OFF_TAB, SURVEY_TAB] as const).map((tab) => patrolTabTable[tab].formName)

/**
 * Returns the server version of a patrol. If the patrol was never on the server, returns the patrol that the server has
 * for the same task.
 */
async function readServerPatrol({ local: { GUID, TASKGUID }, wasOnServer }: PendingRow): Promise<Patrol | undefined> {
  const reply = await (wasOnServer || !TASKGUID
    ? user.GetDetail(hazardToken(), GUID)
    : user.GetEntityByTASKGUID(hazardToken(), TASKGUID))
  if (!reply?.Success) throw noResponseError()
  return reply.Result ?? undefined
}

export default {
  table: 'tbl_xc_record',
  groupColumn: 'TASKGUID',
  listTable: { table: 'tbl_task_assignment', by: 'GUID' },
  recordKeyForFiles: ({ GUID }) => GUID,
  async title({ TASKGUID }) {
    const [task] = await readRowsOrThrow('select DISASTERNAME from tbl_task_assignment where GUID = ?', [TASKGUID])
    return [task?.DISASTERNAME, '巡查记录'].filter(Boolean).join(' ')
  },
  fieldRules: async () => fieldRulesOf(patrolForm),

  async checkBeforeUpload(row) {
    const serverVersion = (await readServerPatrol(row)) ?? {}
    const readOnlyReason = await whyPatrolReadOnly(hazardToken(), serverVersion.DECLAREGUID)
    if (readOnlyReason === undefined) throw noResponseError()
    const { TASKGUID, GUID } = row.local
    if (!readOnlyReason) {
      // If a colleague has finished the task, the author of a draft can't open the task any more. So the draft must not
      // stop the upload.
      if (!patrolCompletesTask(serverVersion))
        await throwIfUnsavedInput(row, patrolTabTable[RECORD_TAB].formName, draftKeyOfPatrol(TASKGUID, GUID), '巡排查')
      return undefined
    }
    // The user may have continued offline after a submission without a response. The approval doesn't have this input.
    const hasDraftOf = (userId?: string) => hasDraft(DECLARATION_FORMS, draftKeyOfPatrol(TASKGUID), userId)
    // `undefined`: the current user, who may have continued the patrol of a colleague.
    if ((await hasDraftOf(undefined)) || (await hasDraftOf(row.author?.id)))
      row.addNotice('已经送审，手机上还有申请表或调查表的内容没有提交。')
    // Suggest deleting the local patrol only after the approval has accepted the server's patrol. If a running approval
    // refuses that patrol, the local patrol can still be uploaded.
    return readOnlyReason === APPROVED_MESSAGE ? readOnlyReason + deletionHint('的“巡排查”') : readOnlyReason
  },

  async findOnServer(row) {
    const record = await readServerPatrol(row)
    if (row.wasOnServer && !record) throw new UploadError(DELETED_ON_SERVER_MESSAGE)
    return record ? { key: toColumnText(record.GUID ?? ''), serverVersion: record } : 'absent'
  },

  async saveOnServer(merged, _, existing) {
    const key = existing?.key ?? ''
    // The declaration belongs to the result of the patrol. `preparePatrolToSend` removes the declaration if the result
    // is different now.
    const record = await preparePatrolToSend(merged, () => '', existing?.serverVersion)
    if (!record) throw noResponseError()
    const reply = await user.SaveEntityXC(key, hazardToken(), key ? { ...record, GUID: key } : record)
    if (!reply) throw noResponseError()
    if (!isSaved(reply)) throw new UploadError(reply.Result?.message || '巡查记录没有保存成功')
    // The task of a new point stays open until its declaration is submitted. Offline the phone could not know that the
    // point is new, and may have listed the task as done.
    const updateTask = 'update tbl_task_assignment set STATUS = ? where GUID = ?'
    await runStatementsOrThrow({ sql: updateTask, values: [taskStatusAfterPatrol(record), record.TASKGUID] })
    const returnedKey = reply.Result?.resultdata
    const GUID = key || (typeof returnedKey === 'string' && returnedKey) || record.GUID
    return { keys: [GUID], row: { ...record, GUID } }
  },

  // The author may have filled in the declaration or the survey offline. A colleague would not find this input.
  remainingWork: ({ ISYHDCHANGE, DECLAREGUID }, author) =>
    resultNeedsDeclaration(ISYHDCHANGE) || DECLAREGUID
      ? `还没有提交，请${author?.name ?? ''}在${PATROLS_PLACE}中编辑这条任务，补全后提交。`
      : undefined,
} satisfies UploadTable
