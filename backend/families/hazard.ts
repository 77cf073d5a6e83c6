/*
 * The record store of the hazard side. URLs have the form /api/<table>Api/<operation>. `commonOperations` holds the
 * operations of all tables, and `specialOperations` those of single tables. If another file in this folder registers a
 * handler for one of these URLs, that handler is used.
 */
import { randomUUID } from 'node:crypto'
import { timeFromNow } from '../clock'
import { hazardKinds } from '../kinds'
import { filterRows, parseFilter, sortRows } from '../listing'
import { hazardPage, hazardResult, requireHazardUser, saveRefusal, saveResult } from '../reply'
import { createPointListRow, surveyProjectTypes, seedHazards } from '../seed/hazards'
import type { Rec, Store } from '../store'
import type { Account, Answer, Call, Family } from '../types'

interface Ask {
  call: Call
  who: Account
  table: string
  store: Store
}
type Operation = (ask: Ask) => Answer

/** Reads the filter of a call, which is in the URL or in the body. */
const filterOf = (c: Call) => parseFilter(c.body?.queryJson || c.query('queryJson'))

const survey = new Set(hazardKinds.map((k) => k.table))
const kindOf = (table: string) => hazardKinds.find((k) => k.table === table.replace(/^DCXM_|_HISTORY$/g, ''))
/** Returns the name of the column that identifies a record of the table. */
export function keyColumnOf(table: string): string {
  if (table.startsWith('DCXM_') && kindOf(table)) return 'F_DCXMID'
  if (survey.has(table) || table.startsWith('HAZARDBASICINFO')) return 'UNIFIEDCODE'
  return table === 'SPATIALINFO' ? 'SPATIALID' : 'GUID'
}
/** Name of the table in the store. Several table names in URLs mean the same list of hazard points. */
const storeTableOf = (table: string) => (/^(DCXM_)?HAZARDBASICINFO(_YJ)?$/.test(table) ? 'HAZARDBASICINFO' : table)

const find = ({ store, table }: Ask, key: string): Rec | undefined =>
  key
    ? (store.find(table, keyColumnOf(table), key) ??
      store.find(table, 'GUID', key) ??
      store.find(table, 'UNIFIEDCODE', key))
    : undefined

/** Updates the hazard point's row in the list after its survey record was saved. Adds the row if the point is new. */
export function updatePointInList(
  store: Store,
  record: Rec,
  kindName: string,
  fresh: boolean,
  who: Pick<Account, 'name'>,
) {
  const old = store.find('HAZARDBASICINFO', 'UNIFIEDCODE', record.UNIFIEDCODE)
  store.put('HAZARDBASICINFO', 'UNIFIEDCODE', {
    ...(!old && {
      GUID: record.GUID,
      CREATETIME: timeFromNow(),
      CREATEUSER: record.CREATEUSER || who.name,
      AUDITSTATUS: '',
      ISXH: 0,
    }),
    ...createPointListRow(record, kindName),
    ...(record.SJLY && { SJLY: record.SJLY, SJLYID: record.SJLYID }),
    MODIFYTYPE: record.MODIFYTYPE || (fresh ? 'A' : 'U'),
    MODIFYTIME: timeFromNow(),
  })
}

/**
 * A hazard point has two survey records: its own record, and the record of its survey project. Returns the table of
 * each record, and the keys that a new record gets.
 */
export function surveyTablesAndKeys(
  { table }: (typeof hazardKinds)[number],
  UNIFIEDCODE: string,
): [table: string, source: Rec][] {
  const project = randomUUID()
  return [
    [table, { SJLY: '4', SJLYID: UNIFIEDCODE }],
    [`DCXM_${table}`, { SJLY: '3', SJLYID: project, F_DCXMID: project }],
  ]
}
/** Returns the fields of a survey that differ from its earlier version, without the fields that identify the record. */
export const changedFields = (survey: Rec, before: Rec): Rec =>
  Object.fromEntries(
    Object.entries(survey).filter(
      ([field, value]) =>
        !/^(GUID|UNIFIEDCODE|SJLY|SJLYID|F_DCXMID)$/.test(field) && String(value ?? '') !== String(before[field] ?? ''),
    ),
  )

/**
 * Copies the changes of a saved survey record to the other survey record of the same hazard point. If the other record
 * does not exist yet, creates it.
 */
function updateOther({ store, table }: Ask, kind: (typeof hazardKinds)[number], saved: Rec, before?: Rec) {
  const { UNIFIEDCODE } = saved
  const [other, source] = surveyTablesAndKeys(kind, UNIFIEDCODE).find(([name]) => name !== table)!
  const existing = store.find(other, 'UNIFIEDCODE', (before ?? saved).UNIFIEDCODE)
  if (existing)
    Object.assign(existing, changedFields(saved, before ?? existing), other === kind.table && source, { UNIFIEDCODE })
  else store.rows(other).push({ ...saved, ...source, GUID: randomUUID() })
}

/**
 * Updates the record with this key, or adds a new record. If the client sends a new record with a GUID twice, the
 * record is stored only once, because the second call finds it by this GUID.
 */
function save(ask: Ask, sent: Rec, key: string): Answer {
  const { store, table, who } = ask
  const name = keyColumnOf(table)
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
  if (old) Object.assign(old, record, { UPDATETIME: timeFromNow() })
  else
    store.rows(table).push(
      Object.assign(record, {
        CREATORTIME: record.CREATORTIME || timeFromNow(),
        // Keep the author that was sent: another user may have collected the record.
        CREATORUSERID: record.CREATORUSERID || who.userId,
      }),
    )
  const saved = old ?? record
  if (kind && saved.UNIFIEDCODE && !table.endsWith('_HISTORY')) {
    updatePointInList(store, saved, kind.name, !old, who)
    updateOther(ask, kind, saved, before)
  }
  return saveResult(record[name])
}

const rowsOf = ({ store, table }: Ask) => store.rows(table)
function pageOf(call: Call, rows: Rec[]): Answer {
  const found = sortRows(filterRows(rows, filterOf(call)), call.query('sidx'), call.query('sord') || 'desc')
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
  const deletedCount = store.drop(table, keyColumnOf(table), call.query('keyValue'))
  return deletedCount ? saveResult(call.query('keyValue')) : saveRefusal('数据不存在')
}

/** Operations of every table, by name in lower case. */
const commonOperations: Record<string, Operation> = {
  getpagelistjson: getPage,
  getpagelistjsonnew: getPage,
  getpagelistjsonofcreator: getPage,
  getzhdpagelistjson: getPage,
  getlist: (ask) => hazardResult(filterRows(rowsOf(ask), filterOf(ask.call))),
  getlistjson: (ask) => hazardResult(filterRows(rowsOf(ask), filterOf(ask.call))),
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

/** Returns the ranges on one layer that belong to the requested hazard point, declaration or task. */
const ranges: Operation = (ask) => {
  const [layer, source] = [ask.call.query('layerid'), ask.call.query('sjlyid')]
  return saveResult(
    rowsOf(ask).filter((r) => String(r.LAYERID) === layer && [r.SJLYID, r.SUBCODE].some((id) => String(id) === source)),
  )
}

const lower = (row: Rec) =>
  Object.fromEntries(Object.entries(row).map(([key, value]) => [key === 'HCZT' ? key : key.toLowerCase(), value]))

/**
 * Returns all data that a phone needs for offline work on these hazard points. The response has one list of records for
 * each data set, such as "灾害点范围" for the ranges.
 */
function dataSet(store: Store, codes: string[], more: Record<string, Rec[]> = {}): Answer {
  const within = (rows: Rec[]) => rows.filter((r) => codes.includes(String(r.UNIFIEDCODE)))
  const sets: Record<string, Rec[]> = { ...more, 基本信息: within(store.rows('HAZARDBASICINFO')) }
  for (const { name, table } of hazardKinds) {
    const rows = within(store.rows(`DCXM_${table}`))
    if (rows.length) sets[name] = rows.map(lower)
  }
  const keys = Object.values(sets).flatMap((rows) => rows.flatMap((r) => [r.SJLYID ?? r.sjlyid, r.UNIFIEDCODE]))
  // An approved range is in both tables. Collect the ranges by their key, so that none is sent twice.
  const drawn = new Map([...store.rows('SPATIALINFO'), ...store.rows('SPATIALINFO_HISTORY')].map((r) => [r.GUID, r]))
  sets['灾害点范围'] = [...drawn.values()].filter((r) => keys.includes(r.SJLYID) || codes.includes(String(r.SUBCODE)))
  return hazardResult(sets)
}

/**
 * Returns all codes that a new hazard point must not get. These include the codes of declared points that are not
 * approved yet.
 */
const codesGiven = (store: Store) =>
  ['HAZARDBASICINFO', 'DECLARE'].flatMap((table) => store.rows(table).map((row) => String(row.UNIFIEDCODE)))

const specialOperations: Record<string, Record<string, Operation>> = {
  HAZARDBASICINFO: {
    getentitybyunifiedcode: (ask) => saveResult(find(ask, ask.call.query('UNIFIEDCODE')) ?? null),
    deleteentity({ store, call }) {
      const code = call.query('keyValue')
      if (!store.drop('HAZARDBASICINFO', 'UNIFIEDCODE', code)) return saveRefusal('数据不存在')
      for (const { table } of hazardKinds)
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
    // Some pages send the key of a report as `UNIFIEDCODE` instead of `GUID`.
    saveform(ask) {
      const { body } = ask.call
      return saveOne({ ...ask, call: { ...ask.call, body: { ...body, GUID: body.GUID || body.UNIFIEDCODE } } })
    },
  },
  QUICKREPORT: {
    getdetailinfobydc({ store, call }) {
      const kind = hazardKinds.find((k) => k.name === call.query('type'))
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
    // Ranges that wait for approval are stored in the history table.
    saveformsh: (ask) => saveOne({ ...ask, table: 'SPATIALINFO_HISTORY' }),
  },
  SPATIALINFO_HISTORY: { getdatalayer: ranges },
}

const hazard: Family = (server) => {
  server.seed(seedHazards)

  server.on('ANY', '/api/:table/:operation', (call) => {
    const named = /^TBL_(\w+?)(Api)?$/i.exec(call.param.table)
    if (!named) return { status: 404, json: { Success: false, Result: null } }
    const table = storeTableOf(named[1].toUpperCase())
    const operation = call.param.operation.toLowerCase()
    const run = specialOperations[table]?.[operation] ?? commonOperations[operation]
    const who = requireHazardUser(call)
    return run
      ? run({ call, who, table, store: server.store })
      : { status: 404, json: { Success: false, Result: null } }
  })

  server.on('GET', '/api/JYGC_PROJECTBASEINFOApi/GetProjectTree', (call) => {
    requireHazardUser(call)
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
    const text = surveyProjectTypes[PROJECTTYPE as keyof typeof surveyProjectTypes] ?? ''
    const root = { id: PROJECTTYPE, value: PROJECTTYPE, text, count: total, parentId: '' }
    return saveResult({ TreeNodes: [root, ...nodes] })
  })

  // Menu of the hazard side. Trainees and examiners get no menu.
  const menu = '灾情上报 两卡一表 值班表 值班日志 通讯录 群测群防巡查 签到 地灾数据采集 审批 核查 巡排查 技术会商 下载'
  for (const path of ['GetBusinessMenuFromSSO/GeoDZ', 'GetMenuByBusinessCodeAndUserID/DisasterApp'])
    server.on('GET', `/api/BusinessMenuApi/${path}`, (call) => {
      const { role } = requireHazardUser(call)
      const names = role === 'dzdc' ? menu.split(' ') : []
      return hazardResult(names.map((F_FullName) => ({ F_FullName })))
    })
}

export default hazard
