/* Patrol records; a task has one, which tells the server that it was patrolled. */
import { DECIDED, patrolHeldBy } from '@/common/hazard/approval'
import { textOf } from '@/common/script/db/db'
import { hazardToken } from '@/common/script/hazardToken'
import { saved } from '@/common/script/request'
import type { Option } from '@/core/options'
import { user } from '@/common/script/user'
import { patrolAnswers, patrolLevels } from '@/core/review'
import { patrolToSave } from '../../review/patrolStore'
import type { Row } from '@/platform/types'
import { ask } from '../beside'
import { DELETED_THERE, mayGo, noAnswer, Trouble, type Sending, type UploadTable } from '../uploadTable'

const NAMES: Record<string, string> = {
  XCLEVEL: '巡查级别',
  XCTIME: '巡查时间',
  XCUNITNAME: '单位',
  XCPEOPLE: '人员',
  XCINFO: '巡查情况',
  STAYQUESTION: '存在问题',
  DEALWAY: '处理措施',
  NOTE: '备注',
  ISYHDCHANGE: '隐患点情况是否发生变化',
}
const CODES: Record<string, Option[]> = { XCLEVEL: patrolLevels, ISYHDCHANGE: patrolAnswers }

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
    const [task] = await ask('select DISASTERNAME from tbl_task_assignment where GUID = ?', [TASKGUID])
    return [task?.DISASTERNAME, '巡查记录'].filter(Boolean).join(' ')
  },
  words: async () => ({
    name: (field) => NAMES[field],
    show: (field, value) => CODES[field]?.find(({ key }) => key === String(value))?.value ?? textOf(value ?? ''),
  }),

  async refuses(row) {
    const held = await patrolHeldBy(hazardToken(), (await readTheirs(row))?.DECLAREGUID)
    if (held === undefined) throw noAnswer()
    // An approval that still runs may refuse: then this patrol can go up.
    return held === DECIDED ? held + mayGo('的“巡排查”') : held || undefined
  },

  async find(row) {
    const record = await readTheirs(row)
    if (row.known && !record) throw new Trouble(DELETED_THERE)
    return { key: textOf(record?.GUID ?? ''), record }
  },

  async sends(key, merged, _, theirs) {
    // What the server's record declares does not go with another answer.
    const record = patrolToSave(merged, () => '', theirs)
    const reply = await user.SaveEntityXC(key, hazardToken(), key ? { ...record, GUID: key } : record)
    if (!reply) throw noAnswer()
    if (!saved(reply)) throw new Trouble(reply.Result?.message || '巡查记录没有保存成功')
    const given = reply.Result.resultdata
    const GUID = key || (typeof given === 'string' && given) || record.GUID
    return { keys: [GUID], row: { ...record, GUID } }
  },
} satisfies UploadTable
