/* Patrols of hazard points, and declarations: requests to approve a new point, a change or a write-off. */
import { randomUUID } from 'node:crypto'
import { timeFromNow } from '../clock'
import { hazardKinds } from '../kinds'
import { requireHazardUser, saveRefusal, saveResult } from '../reply'
import { EARLIER_SURVEYS_TABLE } from '../seed/reviews'
import type { Rec, Store } from '../store'
import type { Answer, Call, Family } from '../types'
import { isDeclarationReadOnly } from './workflow'

const UNCHANGED = '1'

const HELD = '申请表已经送审，不能修改'

/** Copies the status of a patrol to its task, because the list of tasks shows it. */
function updateTask(store: Store, record: Rec): void {
  const task = record.TASKGUID && store.find('TASK_ASSIGNMENT', 'GUID', record.TASKGUID)
  if (!task) return
  const { GUID, ISYHDCHANGE, DECLAREGUID = '' } = record
  Object.assign(task, { XCRECORDGUID: GUID, ISYHDCHANGE, DECLAREGUID })
  // A patrol that reports no change and has no declaration is finished when it is saved. Any other patrol is finished
  // when the user submits it.
  const isDone = (String(ISYHDCHANGE) === UNCHANGED && !DECLAREGUID) || record.ISSUBMIT === '1'
  task.STATUS = isDone ? '已巡查' : '待巡查'
}

function saveRecord(store: Store, key: string, sent: Rec): string {
  const old = store.find('XC_RECORD', 'GUID', key || sent.GUID)
  const GUID: string = old?.GUID ?? (sent.GUID || randomUUID())
  // If the patrol now has another declaration, mark the patrol as not submitted, so that the user submits it again.
  const resubmit = old && (old.DECLAREGUID || '') !== (sent.DECLAREGUID || '') && { ISSUBMIT: '0' }
  updateTask(store, store.put('XC_RECORD', 'GUID', { ...sent, ...resubmit, GUID }))
  return GUID
}

/**
 * Saves a declaration together with its survey record. At first the survey record is a copy of the hazard point's
 * record, or holds only the code if the point is new. The survey form of the patrol overwrites it later.
 */
function saveDeclaration(store: Store, key: string, sent: Rec): { GUID: string; survey: string } {
  const old = store.find('DECLARE', 'GUID', key || sent.GUID)
  const GUID: string = old?.GUID ?? (sent.GUID || randomUUID())
  store.put('DECLARE', 'GUID', { ...sent, AUDITSTATUS: old?.AUDITSTATUS ?? '0', GUID, SJLY: '2', SJLYID: GUID })
  const table = hazardKinds.find(({ name }) => name === sent.DISASTERTYPE)?.table
  if (!table) return { GUID, survey: '' }
  const existing = store.find(`${table}_HISTORY`, 'SJLYID', GUID)
  if (existing) return { GUID, survey: existing.GUID }
  const survey = randomUUID()
  const point = store.find(table, 'UNIFIEDCODE', sent.UNIFIEDCODE) ?? { UNIFIEDCODE: sent.UNIFIEDCODE }
  store.rows(`${table}_HISTORY`).push({ ...point, GUID: survey, SJLY: '2', SJLYID: GUID })
  if (point.GUID) store.rows(EARLIER_SURVEYS_TABLE).push({ ...point, GUID: survey })
  return { GUID, survey }
}

/** Adds a finished task with one example of each record that belongs to its patrol. */
function seed(store: Store): void {
  const project = store.rows('PROJECT').findLast(({ type }) => type === 'E')!
  const point = store.rows('LANDSLIP')[0]
  const { UNIFIEDCODE, DISASTERUNITNAME, LONGITUDE, LATITUDE, LOCATION } = point
  const { GUID: DECLAREGUID } = saveDeclaration(store, '', {
    ...point,
    GUID: 'declare0-0000-4000-8000-000000000001',
    DISASTERTYPE: '滑坡',
    DISASTERNAME: DISASTERUNITNAME,
    OCCURTIME: '2024-07-12',
    YSJD: '103°37′12″',
    YSWD: '30°59′46″',
    WXHS: '6',
    SCALE: '66300',
    WXDX: 'C,L',
    WXDXXQ: '坡脚农户6户，县道120米',
    STATETYPE: 'U',
    JBXX: '后缘裂缝较上次巡查加宽',
    XGCL: '现场照片、裂缝测量记录',
    SBDWYJ: '建议提高监测等级',
    LXR: '陈志强',
    LXRDH: '13908040021',
    SBDATE: '2024-07-13',
    EDITOR: '何敏',
    HXSM: '',
    FHHXTJ: '',
    BQSJ: '',
    BQHS: '',
    BQRS: '',
    FWXZ: '',
  })
  const task = 'taskdone-0000-4000-8000-000000000001'
  store.rows('TASK_ASSIGNMENT').push({
    GUID: task,
    UNIFIEDCODE,
    DISASTERTYPE: '滑坡',
    DISASTERNAME: DISASTERUNITNAME,
    LONGITUDE,
    LATITUDE,
    LOCATION,
    PROVINCE: point.PROVINCE,
    CITY: point.CITY,
    COUNTY: point.COUNTY,
    TASKTIME: '2024-07-10 09:00:00',
    STATUS: '待巡查',
    TASKTYPE: '巡排查',
    PROJECTGUID: project.id,
    PROJECTNAME: project.name,
  })
  saveRecord(store, '', {
    GUID: 'patrol00-0000-4000-8000-000000000001',
    TASKGUID: task,
    DECLAREGUID,
    ISYHDCHANGE: 2,
    ISSUBMIT: '1',
    XCLEVEL: 'C',
    XCTIME: '2024-07-12 10:20:00',
    XCUNITNAME: '都江堰市地质环境监测站',
    XCPEOPLE: '何敏',
    XCINFO: '后缘裂缝加宽约3厘米，坡脚无新鲜掉块',
    STAYQUESTION: '裂缝未封填，雨水可直接下渗',
    DEALWAY: '已通知农户封填裂缝',
    NOTE: '下次雨后复查',
  })
}

const patrols: Family = (server) => {
  const { store } = server
  server.seed(seed)

  const post = (path: string, answer: (call: Call, key: string) => Answer) =>
    server.on('POST', `/api/${path}`, (call) => {
      requireHazardUser(call)
      return answer(call, call.query('keyValue'))
    })

  post('TBL_XC_RECORDApi/SaveEntity', ({ body }, key) => {
    const old = store.find('XC_RECORD', 'GUID', key || body.GUID)
    return isDeclarationReadOnly(store, old?.DECLAREGUID) ? saveRefusal(HELD) : saveResult(saveRecord(store, key, body))
  })
  post('TBL_XC_RECORDApi/SubmitEntity', (_, key) => {
    const record = store.find('XC_RECORD', 'GUID', key)
    if (!record) return saveRefusal('巡查记录不存在')
    record.ISSUBMIT = '1'
    updateTask(store, record)
    return saveResult(key)
  })

  // No task exists for the patrol of a new hazard point, so the first call for a patrol creates the task.
  post('TBL_XC_RECORDApi/SaveEntity_XZ', ({ body: { XCRecordDto = {}, DeclareDto = {}, PROJECTGUID } }) => {
    if (isDeclarationReadOnly(store, DeclareDto.GUID)) return saveRefusal(HELD)
    const { GUID: DECLAREGUID } = saveDeclaration(store, '', { ...DeclareDto, PROJECTGUID })
    const { UNIFIEDCODE, DISASTERTYPE, DISASTERNAME, LONGITUDE, LATITUDE, LOCATION } = DeclareDto
    const existing = store.find('XC_RECORD', 'GUID', XCRecordDto.GUID)
    const TASKGUID = existing?.TASKGUID || randomUUID()
    store.put('TASK_ASSIGNMENT', 'GUID', {
      GUID: TASKGUID,
      UNIFIEDCODE,
      DISASTERTYPE,
      DISASTERNAME,
      LONGITUDE,
      LATITUDE,
      LOCATION,
      PROJECTGUID,
      TASKTIME: timeFromNow(),
      STATUS: '待巡查',
      TASKTYPE: '巡排查',
    })
    const XC_RECORDGUID = saveRecord(store, '', { ...XCRecordDto, TASKGUID, DECLAREGUID, PROJECTGUID })
    return saveResult({ XC_RECORDGUID, DECLAREGUID })
  })

  post('TBL_DECLAREApi/SaveBySH', ({ body }, key) => {
    if (isDeclarationReadOnly(store, key || body.GUID)) return saveRefusal(HELD)
    const { GUID, survey } = saveDeclaration(store, key, body)
    const reply = saveResult(GUID) as { json: { Result: Rec } }
    reply.json.Result.otherinfo = survey
    return reply
  })
}

export default patrols
