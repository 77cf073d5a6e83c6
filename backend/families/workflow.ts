/*
 * The approval of declarations by county, city and province, the checks on site, and the open work of each user. Users
 * decide about declarations in their own area, at the level of that area, but not about their own declarations.
 */
import { randomUUID } from 'node:crypto'
import { timeFromNow } from '../clock'
import { hazardKinds } from '../kinds'
import { filterRows, sortRows } from '../listing'
import { hazardPage, hazardResult, requireHazardUser, saveRefusal, saveResult } from '../reply'
import { EARLIER_SURVEYS_TABLE, seedReviews } from '../seed/reviews'
import type { Rec, Store } from '../store'
import type { Account, Call, Family } from '../types'
import { changedFields, keyColumnOf, updatePointInList, surveyTablesAndKeys } from './hazard'
import { findDivision } from './regions'

const [PASSED, REFUSED, RUNNING, CHECKING, CHECK_FAILED, WRITTEN_OFF] = ['1', '2', '3', '4', '6', '7']
const [CHECKER, PROVINCE, COUNTY] = [0, 1, 3]
const isRefused = (item: Rec | undefined) => !!item && [REFUSED, CHECK_FAILED].includes(item.STATUS)
/**
 * The latest approval of a declaration. A declaration has several approvals if it was submitted again after a refusal.
 */
const lastOf = (store: Store, declaration: unknown) =>
  store.rows('AUDITINFO').findLast((item) => item.BUSINESSID === declaration)
/** Whether a declaration is read-only, because its approval is running or was successful. */
export function isDeclarationReadOnly(store: Store, declaration: unknown): boolean {
  const item = declaration && lastOf(store, declaration)
  return !!item && !isRefused(item)
}
/** Names of the province, city and county of a place. */
const namesOf = (place: Rec): Rec =>
  Object.fromEntries(
    ['PROVINCE', 'CITY', 'COUNTY'].map((level) => [`${level}NAME`, findDivision(place[level])?.name ?? '']),
  )
const pending = (check: Rec) => ['待核查', '1'].includes(String(check.HCZT))

const queryOf = (c: Call): Rec => {
  const query = c.body?.queryJson || c.query('queryJson') || {}
  return typeof query === 'string' ? JSON.parse(query) : query
}
const lower = (row: Rec) =>
  Object.fromEntries(Object.entries(row).map(([key, value]) => [key === 'HCZT' ? key : key.toLowerCase(), value]))
const areaOf = (who: Account) => who.hazard!.code.replace(/(00)+$/, '')

const workflow: Family = (server) => {
  const { store } = server
  server.seed(seedReviews)

  // ---- users who decide
  const staff = (point: Rec) =>
    server.accounts.filter((a) => a.hazard && a.role === 'dzdc' && String(point.COUNTY).startsWith(areaOf(a)))
  const levelOf = (who: Account): number | undefined => ({ 6: COUNTY, 4: 2, 2: PROVINCE })[areaOf(who).length]
  const approvers = (item: Rec, level: number) =>
    staff(item).filter((a) => levelOf(a) === level && a.account !== item.REPORTER)
  /**
   * Returns the level that has to decide next: `level`, or the next higher level that has an approver. Returns 0 if
   * there is no such level.
   */
  function levelFrom(item: Rec, level: number): number {
    while (level >= PROVINCE && !approvers(item, level).length) level--
    return level
  }
  const mayDecide = (who: Account, item: Rec) =>
    item.STATUS === RUNNING && approvers(item, item.LEVEL).some(({ account }) => account === who.account)

  // ---- steps of an approval
  const stepsOf = (item: Rec) => store.rows('AUDITFLOW').filter((step) => step.AUDITGUID === item.GUID)
  const opinionOf = (who: Account, item: Rec): string | null =>
    stepsOf(item).findLast((step) => step.ACCOUNT === who.account && step.SHJB !== CHECKER)?.SHYJ ?? null
  const note = (item: Rec, who: Account, SHJB: number, passes: boolean, SHYJ: string) =>
    store.rows('AUDITFLOW').push({
      GUID: randomUUID(),
      AUDITGUID: item.GUID,
      SHJB,
      SHYJ,
      SHRESULT: passes ? '1' : '2',
      AUDITTIME: timeFromNow(),
      NAME: who.name,
      ACCOUNT: who.account,
    })

  /**
   * Copies an approved declaration to the two records of its hazard point: its own record and the record of its survey
   * project. For a new point both records are created. For an existing point only the declared changes are copied.
   */
  function register(item: Rec) {
    const { UNIFIEDCODE, SJLYID } = item
    const kind = hazardKinds.find(({ name }) => name === item.DISASTERTYPE)
    const survey = kind && store.find(`${kind.table}_HISTORY`, 'SJLYID', SJLYID)
    if (!survey || !UNIFIEDCODE) return
    const listed = store.find('HAZARDBASICINFO', 'UNIFIEDCODE', UNIFIEDCODE)
    const before = store.find(EARLIER_SURVEYS_TABLE, 'GUID', survey.GUID)
    // Stop if the code was given to another point during the approval, or if the changed point was deleted.
    if (!listed !== !before) return
    // Delete the copy of the earlier survey. Then the check above stops a second call, which would overwrite later
    // changes of the point.
    store.drop(EARLIER_SURVEYS_TABLE, 'GUID', survey.GUID)

    const declared = before ? changedFields(survey, before) : { ...survey, COUNTY: item.COUNTY }
    const files = store.rows('mediaBinding').filter(({ owner }) => owner === survey.GUID)
    for (const [table, source] of surveyTablesAndKeys(kind, UNIFIEDCODE)) {
      if (listed && !store.find(table, 'UNIFIEDCODE', UNIFIEDCODE)) continue
      const keys = { UNIFIEDCODE, ...(!listed && { ...source, GUID: randomUUID() }) }
      const record = store.put(table, 'UNIFIEDCODE', { ...declared, ...keys })
      if (!listed || listed.SJLY === record.SJLY)
        updatePointInList(store, record, kind.name, !listed, { name: item.REPORTERNAME })
      for (const file of files)
        store.rows('mediaBinding').push({ ...file, guid: randomUUID(), owner: record[keyColumnOf(table)] })
    }
    const ranges = store.rows('SPATIALINFO_HISTORY').filter((range) => range.SJLYID === SJLYID)
    for (const range of ranges)
      store.rows('SPATIALINFO').push({ ...range, SPATIALID: randomUUID(), SUBCODE: UNIFIEDCODE })
  }

  function settle(item: Rec, status: string) {
    const agreed = [PASSED, WRITTEN_OFF].includes(status)
    Object.assign(item, { STATUS: status, AUDITSTATUS: status })
    if (agreed) item.SHRESULT = '1'
    if (status === PASSED) register(item)
    const declared = store.find('DECLARE', 'GUID', item.BUSINESSID)
    const point = store.find('HAZARDBASICINFO', 'UNIFIEDCODE', item.UNIFIEDCODE)
    if (declared) declared.AUDITSTATUS = status
    if (point) Object.assign(point, { AUDITSTATUS: status, ...(agreed && { ISXH: status === WRITTEN_OFF ? 1 : 0 }) })
    if (isRefused(item)) reopen(item.BUSINESSID)
  }
  /** Reopens the patrol of a refused declaration, so that the user can correct the patrol and submit it again. */
  function reopen(declaration: string) {
    for (const task of store.rows('TASK_ASSIGNMENT')) if (task.DECLAREGUID === declaration) task.STATUS = '待巡查'
    for (const record of store.rows('XC_RECORD')) if (record.DECLAREGUID === declaration) record.ISSUBMIT = '0'
  }
  function moveOn(item: Rec) {
    item.LEVEL = levelFrom(item, item.LEVEL - 1)
    const end = item.UPDATETYPE === 'D' ? WRITTEN_OFF : PASSED
    settle(item, item.LEVEL ? RUNNING : end)
  }

  server.on('POST', '/api/TBL_DECLAREApi/CommitSH', (c) => {
    const who = requireHazardUser(c)
    const declared = store.find('DECLARE', 'GUID', c.query('keyValue'))
    if (!declared) return saveRefusal('数据不存在')
    const open = lastOf(store, declared.GUID)
    // If the approval is already running, don't start a second one. The app submits a declaration again if the response
    // was lost.
    if (open && [RUNNING, CHECKING].includes(open.STATUS)) return saveResult(declared.GUID)
    const point = store.find('HAZARDBASICINFO', 'UNIFIEDCODE', declared.UNIFIEDCODE)
    const item: Rec = {
      ...Object.fromEntries(
        ['UNIFIEDCODE', 'DISASTERTYPE', 'LOCATION', 'LONGITUDE', 'LATITUDE', 'PROVINCE', 'CITY', 'COUNTY', 'TOWN'].map(
          (field) => [field, declared[field] || point?.[field] || ''],
        ),
      ),
      GUID: randomUUID(),
      BUSINESSID: declared.GUID,
      DISASTERUNITNAME: declared.DISASTERUNITNAME,
      SJLY: '2',
      SJLYID: declared.GUID,
      UPDATETYPE: declared.STATETYPE || (point ? 'U' : 'A'),
      SHRESULT: '',
      SBSJ: timeFromNow(),
      REPORTER: who.account,
      REPORTERNAME: who.name,
    }
    item.LEVEL = levelFrom(item, COUNTY)
    store.rows('AUDITINFO').push(item)
    settle(item, RUNNING)
    return saveResult(declared.GUID)
  })

  server.on('POST', '/api/TBL_AUDITINFOApi/AuditComit', (c) => {
    const who = requireHazardUser(c)
    const { ISTG, ISHC, HCR, OPTION } = c.body as Rec
    const item = store.find('AUDITINFO', 'GUID', c.query('keyValue'))
    if (!item || !mayDecide(who, item)) return saveRefusal('该数据不在您的审批范围内，或已经审批')
    if (!String(OPTION ?? '').trim()) return saveRefusal('审批意见不能为空')
    const checker = ISTG === '1' && ISHC === '1' ? staff(item).find(({ account }) => account === HCR) : undefined
    if (ISHC === '1' && !checker) return saveRefusal('核查人不存在')
    note(item, who, item.LEVEL, ISTG === '1', OPTION)
    if (ISTG !== '1') settle(item, REFUSED)
    else if (!checker) moveOn(item)
    else {
      store.rows('HC').push({
        ...item,
        GUID: randomUUID(),
        AUDITGUID: item.GUID,
        HCZT: '待核查',
        HCR: checker.account,
        HCRREALNAME: checker.name,
      })
      settle(item, CHECKING)
    }
    return saveResult(item.GUID)
  })

  server.on('POST', '/api/TBL_HCApi/AuditHcGL', (c) => {
    const who = requireHazardUser(c)
    const { ISTG, OPTION } = c.body as Rec
    const check = store.find('HC', 'GUID', c.query('keyValue'))
    if (!check || check.HCR !== who.account) return saveRefusal('核查任务不存在')
    if (!pending(check)) return saveRefusal('当前数据已核查')
    const passes = ISTG === '1'
    Object.assign(check, { HCZT: passes ? '2' : '3', HCYJ: OPTION, HCDATE: timeFromNow() })
    const item = store.find('AUDITINFO', 'GUID', check.AUDITGUID ?? '-')
    if (item) {
      note(item, who, CHECKER, passes, OPTION)
      if (passes) moveOn(item)
      else settle(item, CHECK_FAILED)
    }
    return saveResult(check.GUID)
  })

  // ---- lists of declarations to approve, of checks, and of users who can do a check
  const page = (c: Call, rows: Rec[], query = queryOf(c)) => {
    const found = sortRows(filterRows(rows, query), c.query('sidx'), c.query('sord') || 'desc')
    return hazardResult(hazardPage(found, c.query('page'), c.query('rows')))
  }
  /**
   * Returns the declarations on which this user has to decide or has decided, with the user's comment. If `decided` is
   * `true`, leaves out the open declarations. If it is `false`, leaves out the decided ones.
   */
  const reviewsOf = (who: Account, decided?: boolean): Rec[] =>
    store
      .rows('AUDITINFO')
      .map((item): Rec => ({ ...item, SHYJ: opinionOf(who, item) }))
      .filter((item) => (item.SHYJ === null ? !decided && mayDecide(who, item) : decided !== false))

  server.on('POST', '/api/TBL_AUDITINFOApi/GetPageListJson', (c) => {
    const who = requireHazardUser(c)
    const { SPSTATUS, UNIFIEDCODE = '', ...query } = queryOf(c)
    const decided = { 待审批: false, 已审批: true }[SPSTATUS as string]
    return page(
      c,
      reviewsOf(who, decided).filter((row) => String(row.UNIFIEDCODE).includes(UNIFIEDCODE)),
      query,
    )
  })
  server.on('ANY', '/api/TBL_HCApi/GetPageListJson', (c) => {
    requireHazardUser(c)
    const { HCZT, ...query } = queryOf(c)
    const rows = store.rows('HC').filter((check) => !HCZT || pending(check) === (HCZT === '待核查'))
    return page(c, rows, query)
  })
  server.on('POST', '/api/TBL_AUDITORSApi/GetHCR', (c) => {
    requireHazardUser(c)
    const { UNIFIEDCODE, NAME = '' } = queryOf(c)
    // A new point is not in the list yet, so read its place from the approval of its declaration.
    const place =
      store.find('HAZARDBASICINFO', 'UNIFIEDCODE', UNIFIEDCODE) ??
      store.rows('AUDITINFO').findLast((item) => item.UNIFIEDCODE === UNIFIEDCODE) ??
      {}
    const { PROVINCENAME, CITYNAME, COUNTYNAME } = namesOf(place)
    const rows = staff(place)
      .filter(({ name }) => name.includes(NAME))
      .map((a) => ({
        GUID: a.userId,
        NAME: a.name,
        LOGINNAME: a.account,
        PROVINCE: PROVINCENAME,
        CITY: areaOf(a).length > 2 ? CITYNAME : '',
        COUNTY: areaOf(a).length > 4 ? COUNTYNAME : '',
      }))
    return page(c, rows, {})
  })

  // ---- status of an approval
  server.on('GET', '/api/TBL_AUDITINFOApi/getBuzinesGuid', (c) => {
    requireHazardUser(c)
    const approvals = store
      .rows('AUDITINFO')
      .filter((item) => item.SJLYID === c.query('SJLYID') && item.SJLY === c.query('SJLY'))
    return approvals.length ? saveResult(approvals.at(-1)!.BUSINESSID) : saveRefusal('暂无审批流程')
  })
  server.on('GET', '/api/TBL_AUDITORSApi/GetAuditoByLC', (c) => {
    requireHazardUser(c)
    const key = c.query('auditGuid')
    const check = store.find('HC', 'GUID', key)
    const item =
      store.find('AUDITINFO', 'GUID', check?.AUDITGUID ?? key) ??
      // The app requests the approval that belongs to a patrol by the key of the patrol's task.
      lastOf(store, store.find('TASK_ASSIGNMENT', 'GUID', key)?.DECLAREGUID)
    if (!item) return saveResult([])
    const checkers = store.rows('HC').filter(({ AUDITGUID }) => AUDITGUID === item.GUID)
    const levels = [COUNTY, 2, PROVINCE].map((SHJB) => ({
      SHJB,
      NAME: stepsOf(item).find((step) => step.SHJB === SHJB)?.NAME ?? approvers(item, SHJB)[0]?.name,
    }))
    return saveResult([
      ...checkers.slice(-1).map(({ HCRREALNAME }) => ({ SHJB: CHECKER, NAME: HCRREALNAME })),
      ...levels.filter(({ NAME }) => NAME),
    ])
  })
  server.on('POST', '/api/TBL_AUDITINFOApi/GetFlowList', (c) => {
    requireHazardUser(c)
    const { BUSINESSID, MODIFYTYPE } = JSON.parse(c.query('queryJson') || '{}') as Rec
    const item = lastOf(store, BUSINESSID)
    const steps = item && (!MODIFYTYPE || item.UPDATETYPE === MODIFYTYPE) ? stepsOf(item) : []
    return hazardResult(hazardPage(steps, c.query('page'), c.query('rows')))
  })
  server.on('GET', '/api/TBL_HAZARDBASICINFOApi/GetSBR', (c) => {
    requireHazardUser(c)
    const item = lastOf(store, c.query('BUSINESSID'))
    return hazardResult({ resultcode: item ? 1 : 0, resultdata: item ? [{ createuser: item.REPORTERNAME }] : [] })
  })

  // ---- open and finished work of a user: patrols, checks and approvals in one list
  function workOf(who: Account, done: boolean): Rec[] {
    const tasks = store
      .rows('TASK_ASSIGNMENT')
      .filter((task) => !task.TASKUSERID || task.TASKUSERID === who.userId)
      .map((task) => ({ task, item: lastOf(store, task.DECLAREGUID) }))
      // After a refusal the task is in both lists: as finished work with the reason of the refusal, and as open work.
      .filter(({ task, item }) => (task.STATUS === '已巡查') === done || (done && isRefused(item)))
    const checks = store.rows('HC').filter((check) => check.HCR === who.account && pending(check) !== done)
    return [
      ...tasks.map(({ task, item }) => ({
        ...lower(task),
        category: '巡排查',
        disasterunitname: task.DISASTERNAME,
        sbsj: task.TASKTIME,
        // These fields describe the declaration that belongs to the patrol, if there is one.
        sjly: '2',
        sjlyid: task.DECLAREGUID || task.GUID,
        businessid: task.DECLAREGUID,
        updatetype: String(task.ISYHDCHANGE) === '3' ? 'D' : 'U',
        ...(done &&
          item && { status: item.STATUS, shresult: item.SHRESULT, updatetype: item.UPDATETYPE, sbsj: item.SBSJ }),
      })),
      ...checks.map((check) => ({ ...lower(check), category: '核查' })),
      ...reviewsOf(who, done).map((item) => ({ ...lower(item), category: '审批' })),
    ]
  }
  server.on('POST', '/api/TBL_HAZARDBASICINFOApi/WorkProgressList', (c) => {
    const { ISCL, ...query } = queryOf(c)
    return page(c, workOf(requireHazardUser(c), ISCL === '1'), query)
  })
  server.on('POST', '/api/TBL_HAZARDBASICINFOApi/WorkProgressCount', (c) => {
    const open = workOf(requireHazardUser(c), false)
    const count = (category: string) => open.filter((row) => row.category === category).length
    return hazardResult({ 巡排查: count('巡排查'), 核查: count('核查'), 审批: count('审批') })
  })
}

export default workflow
