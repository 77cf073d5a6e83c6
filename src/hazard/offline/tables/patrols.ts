/* Patrol records; a task has one, which tells the server that it was patrolled. */
import { DECIDED, patrolHeldBy } from '@/common/hazard/approval'
import { textOf } from '@/common/script/db/db'
import { hazardToken } from '@/common/script/hazardToken'
import { saved } from '@/common/script/request'
import { user } from '@/common/script/user'
import { endsTask, isDeclared } from '@/core/review'
import type { Row } from '@/platform/types'
import { wordsOf } from '@/record/form/words'
import { formNames, patrolForm, patrolName } from '../../review/patrolForm'
import { patrolToSend } from '../../review/patrolStore'
import { note, readRows } from '../beside'
import { statusAfter } from '../phoneCopy'
import { DELETED_THERE, mayGo, noAnswer, Trouble, waitForSave, type Sending, type UploadTable } from '../uploadTable'

/** The record of its own key, or whichever answers the task. */
async function readTheirs({ own: { GUID, TASKGUID }, known }: Sending): Promise<Row | undefined> {
  const there = await (known || !TASKGUID
    ? user.GetDetail(hazardToken(), GUID)
    : user.GetEntityByTASKGUID(hazardToken(), TASKGUID))
  if (!there?.Success) throw noAnswer()
  return there.Result ?? undefined
}

export default {
  table: 'tbl_xc_record',
  of: 'TASKGUID',
  listed: { table: 'tbl_task_assignment', by: 'GUID' },
  filesOf: ({ GUID }) => GUID,
  async title({ TASKGUID }) {
    const [task] = await readRows('select DISASTERNAME from tbl_task_assignment where GUID = ?', [TASKGUID])
    return [task?.DISASTERNAME, '巡查记录'].filter(Boolean).join(' ')
  },
  words: async () => wordsOf(patrolForm),

  async refuses(row) {
    const theirs = (await readTheirs(row)) ?? {}
    const held = await patrolHeldBy(hazardToken(), theirs.DECLAREGUID)
    if (held === undefined) throw noAnswer()
    // A task that a colleague has finished meanwhile opens no more.
    if (!held && !endsTask(theirs))
      await waitForSave(row, formNames.record, patrolName(row.own.TASKGUID, row.own.GUID), '巡排查')
    // An approval that still runs may refuse: then this patrol can go up.
    return held === DECIDED ? held + mayGo('的“巡排查”') : held || undefined
  },

  async find(row) {
    const record = await readTheirs(row)
    if (row.known && !record) throw new Trouble(DELETED_THERE)
    return { key: textOf(record?.GUID ?? ''), record }
  },

  async sends(key, merged, { tell }, theirs) {
    // What the server's record declares does not go with another answer.
    const record = await patrolToSend(merged, () => '', theirs)
    if (!record) throw noAnswer()
    const reply = await user.SaveEntityXC(key, hazardToken(), key ? { ...record, GUID: key } : record)
    if (!reply) throw noAnswer()
    if (!saved(reply)) throw new Trouble(reply.Result?.message || '巡查记录没有保存成功')
    // The phone took a new point that has not changed for one that is done.
    const task = 'update tbl_task_assignment set STATUS = ? where GUID = ?'
    await note({ sql: task, values: [statusAfter(record), record.TASKGUID] })
    if (isDeclared(record.ISYHDCHANGE) || record.DECLAREGUID)
      tell('还没有提交，请在“巡排查”中编辑这条任务，补全后提交。')
    const given = reply.Result?.resultdata
    const GUID = key || (typeof given === 'string' && given) || record.GUID
    return { keys: [GUID], row: { ...record, GUID } }
  },
} satisfies UploadTable
