/*
 * Runs the approval of declarations end to end: signed-in users send HTTP requests to a local
 * server, and the tests compare the replies with the rows in the server's store. A surveyor saves
 * and submits a declaration, county, city and province then decide in that order, and the tests
 * check what reaches the hazard point, its survey project, its photos and its ranges. The tests
 * share one server whose data is reset before each test, so rows and sessions must be fetched
 * inside a test. Store rows are live objects, so a row that was read early shows later changes.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { openSession } from '../client'
import { demoPassword } from '../seed/accounts'
import { createServer, type StandIn } from '../server'
import type { Rec } from '../store'

let server: StandIn
beforeAll(async () => (server = await createServer()))
afterAll(() => server.close())
beforeEach(() => server.reset())

/** Signs a user in. Returns functions that make calls as this user. */
async function signInAs(account: string) {
  const { userInfo } = await openSession(server.origin, account, demoPassword)
  const call = async (path: string, body: Rec = {}) => {
    const reply = await fetch(`${server.origin}/api/${path}`, {
      method: 'POST',
      headers: { authorization: (userInfo as Rec).token, 'content-type': 'application/json' },
      body: JSON.stringify(body),
    })
    return ((await reply.json()) as Rec).Result
  }
  // Asks for 99 rows so that one page holds the whole result. The filter travels as JSON text
  // inside the JSON body.
  const list = async (path: string, filter: Rec = {}): Promise<Rec[]> =>
    (await call(path, { page: 1, rows: 99, queryJson: JSON.stringify(filter) })).rows
  return {
    call,
    reviews: (filter?: Rec) => list('TBL_AUDITINFOApi/GetPageListJson', filter),
    // An empty ISCL lists the open work, and '1' lists the finished work.
    work: (CATEGORY: string, ISCL = '') => list('TBL_HAZARDBASICINFOApi/WorkProgressList', { ISCL, CATEGORY }),
    // Returns 1 if the server accepted the call and 0 if it refused it, so a recorded rejection
    // also gives 1. The decision is spread last, so a test can replace the default comment.
    decide: async (GUID: string, decision: Rec) =>
      (await call(`TBL_AUDITINFOApi/AuditComit?keyValue=${GUID}&type=2`, { OPTION: '同意', ...decision })).type,
  }
}

type Caller = Awaited<ReturnType<typeof signInAs>>
/** The first user submits the declaration. Then each of the other users approves it. */
async function approveByAll([surveyor, ...levels]: Caller[], declaration: string) {
  // Harmless if the test has already submitted the declaration: while an approval is running, a
  // second submission succeeds without adding another.
  await surveyor!.call(`TBL_DECLAREApi/CommitSH?keyValue=${declaration}`)
  // New approvals are appended, so the last row belongs to this declaration, provided that nothing
  // else is submitted in between.
  const { GUID } = server.store.rows('AUDITINFO').at(-1)!
  // The decisions must run one after another. Each approval lowers LEVEL (3 county, 2 city, 1
  // province), and a user can decide only while LEVEL is their own.
  for (const level of levels) expect(await level.decide(GUID, { ISTG: '1', ISHC: '0' })).toBe(1)
}
const allLevels = () => Promise.all(['diaocha', 'xianji', 'shiji', 'shengji'].map(signInAs))
/**
 * Attaches a photo and a range the way the approval looks them up: photos by the survey's GUID,
 * ranges by its SJLYID.
 */
const addPhotoAndRange = (survey: Rec) => {
  const { GUID, SJLYID, UNIFIEDCODE: SUBCODE } = survey
  server.store.rows('mediaBinding').push({ guid: 'photo', file: 'photo', owner: GUID })
  server.store.rows('SPATIALINFO_HISTORY').push({ GUID: 'range', SJLY: '2', SJLYID, SUBCODE, BOUNDARY: '[]' })
}
/** The data that a phone downloads for a hazard point. */
const download = ({ call }: Caller, UNIFIEDCODES: string): Promise<Rec> =>
  call('TBL_HAZARDBASICINFOApi/GetDataSet', { queryJson: JSON.stringify({ UNIFIEDCODES }) })

it('a declaration passes all levels of approval, and one level can request a check on site', async () => {
  const [surveyor, county, city, province] = await allLevels()
  const point = server.store.rows('HAZARDBASICINFO')[4]!
  const declaration = { UNIFIEDCODE: point.UNIFIEDCODE, DISASTERTYPE: point.DISASTERTYPE, DISASTERUNITNAME: '新申报' }
  const { resultdata: key } = await surveyor!.call('TBL_DECLAREApi/SaveBySH?keyValue=', {
    ...declaration,
    STATETYPE: 'D',
  })
  const commit = async () => (await surveyor!.call(`TBL_DECLAREApi/CommitSH?keyValue=${key}`)).type
  // Submit the declaration twice, as the app does after a lost response.
  expect([await commit(), await commit()]).toEqual([1, 1])

  // The patrol in the list of tasks refers to its declaration.
  const task = server.store.rows('TASK_ASSIGNMENT')[0]!
  await surveyor!.call('TBL_XC_RECORDApi/SaveEntity?keyValue=', {
    TASKGUID: task.GUID,
    ISYHDCHANGE: 3,
    DECLAREGUID: key,
  })
  const patrol = (await surveyor!.work('巡排查')).find(({ guid }) => guid === task.GUID)!
  expect(patrol).toMatchObject({ sjlyid: key, businessid: key, updatetype: 'D' })

  const find = { DISASTERUNITNAME: '新申报' }
  // The surveyor belongs to the county level too, but nobody gets their own declaration to
  // approve.
  expect(await surveyor!.reviews(find)).toHaveLength(0)
  expect(await city!.reviews(find)).toHaveLength(0)
  const [item, ...rest] = await county!.reviews(find)
  // A single row proves that the repeated submission did not start a second approval.
  expect(rest).toHaveLength(0)
  const GUID = item!.GUID
  // LEVEL is still 3, so the city is refused. The unknown checker in the next call is refused
  // before a step is recorded, which leaves the county free to decide again.
  expect(await city!.decide(GUID, { ISTG: '1' })).toBe(0)
  expect(await county!.decide(GUID, { ISTG: '1', ISHC: '1', HCR: 'nobody' })).toBe(0)
  expect(await county!.decide(GUID, { ISTG: '1', ISHC: '1', HCR: 'diaocha' })).toBe(1)
  // The approval now has status 4, waiting for the check, and decisions are accepted only in
  // status 3.
  expect(await county!.decide(GUID, { ISTG: '1' })).toBe(0)
  // The item stays in the county's list because the county has already commented on it.
  expect(await county!.reviews(find)).toMatchObject([{ STATUS: '4', SHYJ: '同意' }])
  expect(await city!.reviews(find)).toHaveLength(0)

  const check = (await surveyor!.work('核查')).find((row) => row.disasterunitname === '新申报')!
  const result = `TBL_HCAPI/AuditHcGL?keyValue=${check.guid}`
  expect((await surveyor!.call(result, { ISTG: '1', OPTION: '已核实' })).type).toBe(1)
  // The first result set HCZT to '2', so the check is no longer pending and cannot be answered
  // twice. That first result also moved the approval from level 3 to level 2.
  expect((await surveyor!.call(result, { ISTG: '0', OPTION: '再次' })).type).toBe(0)
  expect(await surveyor!.work('核查', '1')).toMatchObject([{ guid: check.guid }])

  expect(await city!.decide(GUID, { ISTG: '1', ISHC: '0' })).toBe(1)
  expect(await province!.decide(GUID, { ISTG: '1', ISHC: '0' })).toBe(1)
  // After the province LEVEL becomes 0, which ends the approval. A declaration of type D ends with
  // status 7, other types with 1.
  expect(await province!.reviews({ ...find, SPSTATUS: '已审批' })).toMatchObject([{ STATUS: '7', SHRESULT: '1' }])
  expect(point.AUDITSTATUS).toBe('7')
})

it('a new hazard point appears in the list only after all levels have approved it', async () => {
  const people = await allLevels()
  const [surveyor, county] = people
  // The code consists of the county 510181, the kind 01 (滑坡) and the serial 9001. It must not
  // belong to a listed point, or the approval would not create the records.
  const UNIFIEDCODE = '510181019001'
  const place = { PROVINCE: '510000', CITY: '510100', COUNTY: '510181', LONGITUDE: '103.6', LATITUDE: '31.1' }
  const point = { UNIFIEDCODE, DISASTERTYPE: '滑坡', DISASTERUNITNAME: '新滑坡' }
  const listed = () => server.store.find('HAZARDBASICINFO', 'UNIFIEDCODE', UNIFIEDCODE)

  const made = await surveyor!.call('TBL_XC_RECORDApi/SaveEntity_XZ', {
    XCRecordDto: { XCINFO: '新裂缝' },
    DeclareDto: { ...point, ...place },
  })
  const { DECLAREGUID } = made.resultdata
  const survey = server.store.find('LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID)!
  // COUNTY is blanked on purpose. For a new point the county comes from the approval, so the list
  // must still show 510181 below.
  Object.assign(survey, { ...place, DISASTERUNITNAME: '新滑坡', VILLAGE: '幸福村', COUNTY: '' })
  addPhotoAndRange(survey)

  // Submitted early because GetHCR finds the place of an unlisted point through its approval.
  await surveyor!.call(`TBL_DECLAREApi/CommitSH?keyValue=${DECLAREGUID}`)
  const query = { page: 1, rows: 9, queryJson: JSON.stringify({ UNIFIEDCODE, NAME: '陈' }) }
  expect((await county!.call('TBL_AUDITORSApi/GetHCR', query)).rows).toMatchObject([
    { LOGINNAME: 'diaocha', COUNTY: '都江堰市' },
  ])
  expect(listed()).toBeUndefined()
  await approveByAll(people, DECLAREGUID)
  expect(listed()).toMatchObject({ DISASTERNAME: '新滑坡', DISASTERTYPE: '滑坡', COUNTY: '510181', ISXH: 0 })
  expect(server.store.find('LANDSLIP', 'UNIFIEDCODE', UNIFIEDCODE)).toMatchObject({ VILLAGE: '幸福村', SJLY: '4' })
  expect(server.store.find('mediaBinding', 'owner', UNIFIEDCODE)).toMatchObject({ file: 'photo' })
  const { SJLYID } = listed()!
  // The phone gets the record of the survey project, with sjly 3, while the point's own record
  // above has SJLY 4. The list refers to the project through SJLYID.
  expect(await download(surveyor!, UNIFIEDCODE)).toMatchObject({
    滑坡: [{ unifiedcode: UNIFIEDCODE, village: '幸福村', sjly: '3', sjlyid: SJLYID, f_dcxmid: SJLYID }],
    灾害点范围: [{ SUBCODE: UNIFIEDCODE }],
  })

  // The order matters: approving D sets ISXH to 1 and keeps the point in the list, and approving U
  // afterwards sets it back to 0.
  for (const [STATETYPE, ISXH] of [
    ['D', 1],
    ['U', 0],
  ]) {
    const { resultdata } = await surveyor!.call('TBL_DECLAREApi/SaveBySH?keyValue=', { ...point, STATETYPE })
    await approveByAll(people, resultdata)
    expect(listed()).toMatchObject({ ISXH })
  }
})

it('an approved change updates only the changed fields in the records of the hazard point', async () => {
  const people = await allLevels()
  const { store } = server
  const { UNIFIEDCODE } = store.rows('LANDSLIP')[3]!
  const records = () =>
    ['LANDSLIP', 'DCXM_LANDSLIP', 'HAZARDBASICINFO'].map((table) => store.find(table, 'UNIFIEDCODE', UNIFIEDCODE)!)
  const declare = async () => {
    const sent = { UNIFIEDCODE, DISASTERTYPE: '滑坡', STATETYPE: 'U' }
    const { resultdata } = await people[0]!.call('TBL_DECLAREApi/SaveBySH?keyValue=', sent)
    return store.find('LANDSLIP_HISTORY', 'SJLYID', resultdata)!
  }
  // Both declarations are made before either is approved, so both start from the same data.
  // Copying whole records would let the second approval undo the first.
  const [survey, other] = [await declare(), await declare()]
  Object.assign(survey, { VILLAGE: '新村', THREATENPEOPLE: '99', DISASTERUNITNAME: '改名滑坡' })
  addPhotoAndRange(survey)
  other.TEAM = '9组'
  // During the approval a colleague corrects another field in the survey project.
  records()[1]!.SURVEYHEADER = '何敏'
  // The rows are live, so without a clone the approvals could change the expected values as well.
  const before = structuredClone(records())

  await approveByAll(people, survey.SJLYID)
  await approveByAll(people, other.SJLYID)
  const declared = { VILLAGE: '新村', THREATENPEOPLE: '99', DISASTERUNITNAME: '改名滑坡', TEAM: '9组' }
  const [own, project, listed] = records()
  // Exact equality shows that no undeclared field changed. In the project record this includes the
  // colleague's SURVEYHEADER.
  expect(own).toEqual({ ...before[0], ...declared })
  expect(project).toEqual({ ...before[1], ...declared })
  const { GUID, SJLY, SJLYID } = before[2]!
  expect(listed).toMatchObject({ GUID, SJLY, SJLYID, DISASTERNAME: '改名滑坡', THREATENPEOPLE: '99', AUDITSTATUS: '1' })
  const owners = store.rows('mediaBinding').map(({ owner }) => owner)
  // The original photo stays with the survey, and one copy goes to each of the two records. The
  // second declaration has no photo and adds none.
  expect(owners).toEqual([survey.GUID, UNIFIEDCODE, project!.F_DCXMID])
  expect(store.rows('SPATIALINFO')).toMatchObject([{ SUBCODE: UNIFIEDCODE }])
  expect((await download(people[0]!, UNIFIEDCODE))['灾害点范围']).toHaveLength(1)
})

it('if one level refuses a declaration, the next level does not get it', async () => {
  // Here diaocha acts as the county approver, which works because someone else reported this
  // declaration.
  const [county, city] = await Promise.all(['diaocha', 'shiji'].map(signInAs))
  const [{ GUID }] = (await county!.reviews({ SPSTATUS: '待审批' })) as [Rec]
  // A blank comment is refused before anything is recorded, so the item is still open for the next
  // call.
  expect(await county!.decide(GUID, { ISTG: '0', OPTION: ' ' })).toBe(0)
  expect(await county!.decide(GUID, { ISTG: '0' })).toBe(1)
  // SHYJ is only the default comment text of the helper. The refusal itself is STATUS 2.
  expect((await county!.reviews()).find((row) => row.GUID === GUID)).toMatchObject({ STATUS: '2', SHYJ: '同意' })
  expect((await city!.reviews()).some((row) => row.GUID === GUID)).toBe(false)
})

it('if a declaration was refused, the user can correct its patrol and submit both again', async () => {
  const [surveyor, county] = await Promise.all(['diaocha', 'xianji'].map(signInAs))
  const task = server.store.rows('TASK_ASSIGNMENT')[0]!
  const { UNIFIEDCODE, DISASTERTYPE, GUID: TASKGUID } = task
  const declaration = { UNIFIEDCODE, DISASTERTYPE, DISASTERUNITNAME: '新申报', STATETYPE: 'U' }
  const { resultdata: key } = await surveyor!.call('TBL_DECLAREApi/SaveBySH?keyValue=', declaration)
  const patrol = { TASKGUID, ISYHDCHANGE: 2, DECLAREGUID: key }
  const { resultdata: record } = await surveyor!.call('TBL_XC_RECORDApi/SaveEntity?keyValue=', patrol)
  const submit = async () => {
    await surveyor!.call(`TBL_XC_RECORDApi/SubmitEntity?keyValue=${record}`)
    await surveyor!.call(`TBL_DECLAREApi/CommitSH?keyValue=${key}`)
  }
  const ownTasks = async (done: string) =>
    (await surveyor!.work('巡排查', done)).filter(({ guid }) => guid === TASKGUID)

  await submit()
  expect(await ownTasks('')).toEqual([])
  // While the approval runs, neither the patrol nor the declaration can be changed.
  const changed = { ...patrol, ISYHDCHANGE: 1, DECLAREGUID: '' }
  // Both saves are refused because the latest approval is neither refused nor failed in its check.
  expect((await surveyor!.call(`TBL_XC_RECORDApi/SaveEntity?keyValue=${record}`, changed)).type).toBe(0)
  expect((await surveyor!.call(`TBL_DECLAREApi/SaveBySH?keyValue=${key}`, declaration)).type).toBe(0)
  expect(server.store.find('XC_RECORD', 'GUID', record)).toMatchObject(patrol)
  const [item] = await county!.reviews({ DISASTERUNITNAME: '新申报' })
  await county!.decide(item!.GUID, { ISTG: '0', OPTION: '材料不足' })
  // The refusal reopens the task. It is then listed twice: as open work, and as finished work with
  // status 2.
  expect(task.STATUS).toBe('待巡查')
  expect(await ownTasks('')).toHaveLength(1)
  expect(await ownTasks('1')).toMatchObject([{ status: '2' }])

  // The corrected patrol is open until the user submits it.
  await surveyor!.call(`TBL_XC_RECORDApi/SaveEntity?keyValue=${record}`, { ...patrol, XCINFO: '已补充' })
  expect(task.STATUS).toBe('待巡查')
  await submit()
  expect(await ownTasks('')).toEqual([])
  // The second submission added a new approval, and the list shows the latest one, so the status
  // is 3 although the refused approval still exists.
  expect(await ownTasks('1')).toMatchObject([{ status: '3' }])
})
