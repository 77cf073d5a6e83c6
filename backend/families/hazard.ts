/*
 * The record store of the hazard side. Addresses have the form /api/<table>Api/<operation>; one set of operations
 * serves every table, and the few tables that do more say so in `own`. Another family may answer an address itself.
 */
import { randomUUID } from 'node:crypto'
import { timeText } from '../clock'
import { kinds } from '../kinds'
import { filtered, json, ordered } from '../listing'
import { hazardPage, hazardResult, requireHazard, saveRefusal, saveResult } from '../reply'
import { basicInfo, projectTypes, seedHazards } from '../seed/hazards'
import type { Rec, Store } from '../store'
import type { Account, Answer, Call, Family } from '../types'

interface Ask {
  call: Call
  who: Account
  table: string
  store: Store
}
type Operation = (ask: Ask) => Answer

/** The filter of a call, from the address or the body. */
const filterOf = (c: Call) => json(c.body?.queryJson || c.query('queryJson'))

const survey = new Set(kinds.map((k) => k.table))
const kindOf = (table: string) => kinds.find((k) => k.table === table.replace(/^DCXM_|_HISTORY$/g, ''))
/** Column that names a record of the table. */
export function keyOf(table: string): string {
  if (table.startsWith('DCXM_') && kindOf(table)) return 'F_DCXMID'
  if (survey.has(table) || table.startsWith('HAZARDBASICINFO')) return 'UNIFIEDCODE'
  return table === 'SPATIALINFO' ? 'SPATIALID' : 'GUID'
}
/** Lists of the points are one table, whichever way they are asked for. */
const stored = (table: string) => (/^(DCXM_)?HAZARDBASICINFO(_YJ)?$/.test(table) ? 'HAZARDBASICINFO' : table)

const find = ({ store, table }: Ask, key: string): Rec | undefined =>
  key
    ? (store.find(table, keyOf(table), key) ?? store.find(table, 'GUID', key) ?? store.find(table, 'UNIFIEDCODE', key))
    : undefined

/** Keeps the listed row of a point in step with its survey record. */
export function list(store: Store, record: Rec, kindName: string, fresh: boolean, who: Pick<Account, 'name'>) {
  const old = store.find('HAZARDBASICINFO', 'UNIFIEDCODE', record.UNIFIEDCODE)
  store.put('HAZARDBASICINFO', 'UNIFIEDCODE', {
    ...(!old && {
      GUID: record.GUID,
      CREATETIME: timeText(),
      CREATEUSER: record.CREATEUSER || who.name,
      AUDITSTATUS: '',
      ISXH: 0,
    }),
    ...basicInfo(record, kindName),
    ...(record.SJLY && { SJLY: record.SJLY, SJLYID: record.SJLYID }),
    MODIFYTYPE: record.MODIFYTYPE || (fresh ? 'A' : 'U'),
    MODIFYTIME: timeText(),
  })
}

/** A point has two survey records, its own and that of its survey project: their tables, and what each is found by. */
export function recordsOf({ table }: (typeof kinds)[number], UNIFIEDCODE: string): [table: string, source: Rec][] {
  const project = randomUUID()
  return [
    [table, { SJLY: '4', SJLYID: UNIFIEDCODE }],
    [`DCXM_${table}`, { SJLY: '3', SJLYID: project, F_DCXMID: project }],
  ]
}
/** What a survey says otherwise than before. The point keeps its keys. */
export const changed = (survey: Rec, before: Rec): Rec =>
  Object.fromEntries(
    Object.entries(survey).filter(
      ([field, value]) =>
        !/^(GUID|UNIFIEDCODE|SJLY|SJLYID|F_DCXMID)$/.test(field) && String(value ?? '') !== String(before[field] ?? ''),
    ),
  )

/** The other record of the point learns what was saved in one; a new point gets it. */
function tellOther({ store, table }: Ask, kind: (typeof kinds)[number], saved: Rec, before?: Rec) {
  const { UNIFIEDCODE } = saved
  const [other, source] = recordsOf(kind, UNIFIEDCODE).find(([name]) => name !== table)!
  const there = store.find(other, 'UNIFIEDCODE', (before ?? saved).UNIFIEDCODE)
  if (there) Object.assign(there, changed(saved, before ?? there), other === kind.table && source, { UNIFIEDCODE })
  else store.rows(other).push({ ...saved, ...source, GUID: randomUUID() })
}

/** Changes the record with the key, or adds it. Sending a new record twice leaves one, found by its GUID. */
function save(ask: Ask, sent: Rec, key: string): Answer {
  const { store, table, who } = ask
  const name = keyOf(table)
  const old = find(ask, key) ?? (sent.GUID ? store.find(table, 'GUID', sent.GUID) : undefined)
  const kind = kindOf(table)
  const code = sent.UNIFIEDCODE
  if (kind && code && !table.endsWith('_HISTORY')) {
    const taken = store.find('HAZARDBASICINFO', 'UNIFIEDCODE', code)
    if (taken && taken.UNIFIEDCODE !== old?.UNIFIEDCODE) return saveRefusal('统一编号重复！')
    if (old && old.UNIFIEDCODE !== code) store.drop('HAZARDBASICINFO', 'UNIFIEDCODE', old.UNIFIEDCODE)
  }
  const record: Rec = { ...sent }
  if (name !== 'UNIFIEDCODE') record[name] = old?.[name] ?? (key || randomUUID())
  else if (!code) return saveRefusal('统一编号不能为空！')
  record.GUID = old?.GUID ?? (sent.GUID || randomUUID())
  if (table.startsWith('DCXM_') && kind) Object.assign(record, { SJLY: '3', SJLYID: record.F_DCXMID })
  const before = old && { ...old }
  if (old) Object.assign(old, record, { UPDATETIME: timeText() })
  else
    store.rows(table).push(
      Object.assign(record, {
        CREATORTIME: record.CREATORTIME || timeText(),
        // A colleague may send what somebody else collected.
        CREATORUSERID: record.CREATORUSERID || who.userId,
      }),
    )
  const saved = old ?? record
  if (kind && saved.UNIFIEDCODE && !table.endsWith('_HISTORY')) {
    list(store, saved, kind.name, !old, who)
    tellOther(ask, kind, saved, before)
  }
  return saveResult(record[name])
}

const rowsOf = ({ store, table }: Ask) => store.rows(table)
function pageOf(call: Call, rows: Rec[]): Answer {
  const found = ordered(filtered(rows, filterOf(call)), call.query('sidx'), call.query('sord') || 'desc')
  return hazardResult(hazardPage(found, call.query('page'), call.query('rows')))
}

const getPage: Operation = (ask) => pageOf(ask.call, rowsOf(ask))
const getOne: Operation = (ask) =>
  hazardResult(find(ask, ask.call.query('keyValue') || ask.call.query('UNIFIEDCODE') || ask.call.query('id')) ?? null)
const saveOne: Operation = (ask) => {
  if (!ask.call.body || typeof ask.call.body !== 'object') return saveRefusal('数据格式不正确')
  return save(ask, ask.call.body, ask.call.query('keyValue'))
}
const remove: Operation = ({ store, table, call }) => {
  const gone = store.drop(table, keyOf(table), call.query('keyValue'))
  return gone ? saveResult(call.query('keyValue')) : saveRefusal('数据不存在')
}

/** Operations that every table has, in lower case. */
const common: Record<string, Operation> = {
  getpagelistjson: getPage,
  getpagelistjsonnew: getPage,
  getpagelistjsonofcreator: getPage,
  getzhdpagelistjson: getPage,
  getlist: (ask) => hazardResult(filtered(rowsOf(ask), filterOf(ask.call))),
  getlistjson: (ask) => hazardResult(filtered(rowsOf(ask), filterOf(ask.call))),
  getformjson: getOne,
  getentity: getOne,
  getentitybyunifiedcode: getOne,
  getunifiedcodeentity: getOne,
  saveentity: saveOne,
  saveform: saveOne,
  savebysh: saveOne,
  savewithsh: saveOne,
  deleteentity: remove,
  removeform: remove,
}

/** Stored ranges of a point on one layer. */
const ranges: Operation = (ask) => {
  const [layer, source] = [ask.call.query('layerid'), ask.call.query('sjlyid')]
  return saveResult(
    rowsOf(ask).filter((r) => String(r.LAYERID) === layer && [r.SJLYID, r.SUBCODE].some((id) => String(id) === source)),
  )
}

const lower = (row: Rec) =>
  Object.fromEntries(Object.entries(row).map(([key, value]) => [key === 'HCZT' ? key : key.toLowerCase(), value]))

/** What a phone needs of some points for work without a network, by the names of the sets. */
function dataSet(store: Store, codes: string[], more: Record<string, Rec[]> = {}): Answer {
  const within = (rows: Rec[]) => rows.filter((r) => codes.includes(String(r.UNIFIEDCODE)))
  const sets: Record<string, Rec[]> = { ...more, 基本信息: within(store.rows('HAZARDBASICINFO')) }
  for (const { name, table } of kinds) {
    const rows = within(store.rows(`DCXM_${table}`))
    if (rows.length) sets[name] = rows.map(lower)
  }
  const keys = Object.values(sets).flatMap((rows) => rows.flatMap((r) => [r.SJLYID ?? r.sjlyid, r.UNIFIEDCODE]))
  // One that was agreed to lies in both.
  const drawn = new Map([...store.rows('SPATIALINFO'), ...store.rows('SPATIALINFO_HISTORY')].map((r) => [r.GUID, r]))
  sets['灾害点范围'] = [...drawn.values()].filter((r) => keys.includes(r.SJLYID) || codes.includes(String(r.SUBCODE)))
  return hazardResult(sets)
}

/** Also to points that are declared and not approved yet: two of one evening would get the same. */
const codesGiven = (store: Store) =>
  ['HAZARDBASICINFO', 'DECLARE'].flatMap((table) => store.rows(table).map((row) => String(row.UNIFIEDCODE)))

const own: Record<string, Record<string, Operation>> = {
  HAZARDBASICINFO: {
    getentitybyunifiedcode: (ask) => saveResult(find(ask, ask.call.query('UNIFIEDCODE')) ?? null),
    deleteentity({ store, call }) {
      const code = call.query('keyValue')
      if (!store.drop('HAZARDBASICINFO', 'UNIFIEDCODE', code)) return saveRefusal('数据不存在')
      for (const { table } of kinds)
        for (const family of [table, `DCXM_${table}`, `${table}_HISTORY`]) store.drop(family, 'UNIFIEDCODE', code)
      return saveResult(code)
    },
    getmaxcodenew({ store, call }) {
      const county = call.query('xzqh')
      const serials = codesGiven(store)
        .filter((code) => county && code.startsWith(county))
        .map((code) => Number(code.slice(8)) || 0)
      return hazardResult(String(Math.max(0, ...serials) + 1).padStart(4, '0'))
    },
    isrepeatedunifiedcode: ({ store, call }) =>
      hazardResult(codesGiven(store).filter((code) => code === call.query('unifiedCODE')).length),
    getdataset: ({ store, call }) => dataSet(store, String(filterOf(call).UNIFIEDCODES ?? '').split(',')),
  },
  TASK_ASSIGNMENT: {
    gettaskdataset({ store, call }) {
      const task = store.find('TASK_ASSIGNMENT', 'GUID', filterOf(call).GUID)
      if (!task) return hazardResult({})
      const records = store.rows('XC_RECORD').filter((r) => r.TASKGUID === task.GUID)
      return dataSet(store, [task.UNIFIEDCODE], { 任务下达: [task], 巡查记录表: records })
    },
  },
  HC: {
    gethcdataset({ store, call }) {
      const check = store.find('HC', 'GUID', filterOf(call).GUID)
      return check && !check.HCYJ ? dataSet(store, [check.UNIFIEDCODE], { 核查: [check] }) : hazardResult({})
    },
  },
  YJZH_DANGECASEINFO: {
    // Some reports bring their key under another name.
    saveform(ask) {
      const { body } = ask.call
      return saveOne({ ...ask, call: { ...ask.call, body: { ...body, GUID: body.GUID || body.UNIFIEDCODE } } })
    },
  },
  QUICKREPORT: {
    getdetailinfobydc({ store, call }) {
      const kind = kinds.find((k) => k.name === call.query('type'))
      const [table, id] = [`${kind?.table}_HISTORY`, call.query('sjlyid')]
      return saveResult(store.find(table, 'SJLYID', id) ?? store.find(table, 'GUID', id) ?? null)
    },
  },
  XC_RECORD: {
    getentitybytaskguid: ({ store, call }) =>
      hazardResult(store.find('XC_RECORD', 'TASKGUID', call.query('TASKGUID')) ?? null),
  },
  SPATIALINFO: {
    getdatalayer: ranges,
    // Ranges that wait for approval are kept with the record that they came from.
    saveformsh: (ask) => saveOne({ ...ask, table: 'SPATIALINFO_HISTORY' }),
  },
  SPATIALINFO_HISTORY: { getdatalayer: ranges },
}

const hazard: Family = (server) => {
  server.seed(seedHazards)

  server.on('ANY', '/api/:table/:operation', (call) => {
    const named = /^TBL_(\w+?)(Api)?$/i.exec(call.param.table)
    if (!named) return { status: 404, json: { Success: false, Result: null } }
    const table = stored(named[1].toUpperCase())
    const operation = call.param.operation.toLowerCase()
    const run = own[table]?.[operation] ?? common[operation]
    const who = requireHazard(call)
    return run
      ? run({ call, who, table, store: server.store })
      : { status: 404, json: { Success: false, Result: null } }
  })

  server.on('GET', '/api/JYGC_PROJECTBASEINFOApi/GetProjectTree', (call) => {
    requireHazard(call)
    const { PROJECTTYPE = 'A', PROJECTNAME = '' } = filterOf(call)
    const points = server.store.rows(PROJECTTYPE === 'E' ? 'TASK_ASSIGNMENT' : 'HAZARDBASICINFO')
    const count = (id: string) => points.filter((r) => (r.PROJECTGUID ?? r.F_PROJECTID) === id).length
    const projects = server.store.rows('PROJECT').filter((p) => p.type === PROJECTTYPE && p.name.includes(PROJECTNAME))
    const nodes = projects.map(({ id, name }, n) => ({
      id,
      value: id,
      text: name,
      count: count(id),
      parentId: PROJECTTYPE,
      AttributeValue: n % 2 ? '2' : '1',
    }))
    const total = nodes.reduce((sum, node) => sum + node.count, 0)
    const text = projectTypes[PROJECTTYPE as keyof typeof projectTypes] ?? ''
    const root = { id: PROJECTTYPE, value: PROJECTTYPE, text, count: total, parentId: '' }
    return saveResult({ TreeNodes: [root, ...nodes] })
  })

  // What the hazard side offers to its own people; nobody else has work there.
  const menu = '灾情上报 两卡一表 值班表 值班日志 通讯录 群测群防巡查 签到 地灾数据采集 审批 核查 巡排查 技术会商 下载'
  for (const path of ['GetBusinessMenuFromSSO/GeoDZ', 'GetMenuByBusinessCodeAndUserID/DisasterApp'])
    server.on('GET', `/api/BusinessMenuApi/${path}`, (call) => {
      const { role } = requireHazard(call)
      const names = role === 'dzdc' ? menu.split(' ') : []
      return hazardResult(names.map((F_FullName) => ({ F_FullName })))
    })
}

export default hazard
