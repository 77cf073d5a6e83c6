import { beforeEach, expect, it, vi } from 'vitest'
import type { Row } from '@/platform/types'

vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined, removeItem: () => undefined })
vi.mock('@/platform/db', async () => ({ database: await (await import('@/platform/db.memory')).openMemoryDatabase() }))
vi.mock('@/platform/files', () => ({ files: {} }))
vi.mock('@/common/script/session', () => ({ session: { userId: () => '12', user: () => ({ RealName: '何敏' }) } }))

const { database } = await import('@/platform/db')
const { createTableStatement, tableDefinitions } = await import('@/common/script/db/tableDefinitions')
const { CREATE_LOCAL_EXTRA_SQL, localRecords } = await import('@/common/script/db/localRecords')
const {
  createDownloadQueue,
  createDownloadItem: newDownload,
  getDownloadPercent: percentOf,
} = await import('./downloads')
const { unchangedCondition } = await import('./downloadMarks')
const { createDownloadedRowWriter } = await import('./writeDownloadedRow')
const { copyRangesToPhone, copySurveyToPhone } = await import('./copyToPhone')
const { kindByName } = await import('../kinds')

const rows = async (sql: string): Promise<Row[]> => {
  const ran = await database.run({ sql })
  if (!ran.ok) throw new Error(ran.error)
  return ran.rows
}
const item = (id: string) => newDownload({ id, title: id, DISASTRETYPE: '滑坡' })
const settled = () => new Promise((done) => setTimeout(done, 20))

/**
 * Returns a download manager whose server has the given sets. `questions` collects the questions to the user, and the
 * test answers them.
 */
function manager(sets: Record<string, Record<string, Row[]> | undefined>) {
  const questions: { name: string; loses: boolean; answer(may: boolean): Promise<unknown> }[] = []
  const fetched: string[] = []
  const codeTaken: string[] = []
  const downloads = createDownloadQueue(
    async ({ id }) => {
      fetched.push(id)
      return sets[id] && { Success: true, Result: sets[id] }
    },
    createDownloadedRowWriter(
      ({ name }, loses) =>
        new Promise((resolve) => questions.push({ name, loses, answer: (may) => (resolve(may), settled()) })),
    ),
    ({ id }) => codeTaken.push(id),
  )
  return { ...downloads, questions, fetched, codeTaken }
}

beforeEach(async () => {
  for (const { name, DTO } of Object.values(tableDefinitions)) {
    await database.run({ sql: `drop table if exists ${name}` })
    await database.run({ sql: createTableStatement(name, DTO, true) })
  }
  for (const table of ['local_extra', 'local_downloads']) await database.run({ sql: `drop table if exists ${table}` })
  await database.run({ sql: CREATE_LOCAL_EXTRA_SQL })
})

const slide = { guid: 'g1', unifiedcode: 'c1', disasterunitname: '后山', county: '510181', F_DCXMID: 'p1', OWN: [1] }

it('each downloaded set is stored in its table, including fields that have no column', async () => {
  const { add, list } = manager({
    c1: { 滑坡: [slide], 基本信息: [{ GUID: 'b1', COUNTY: '510181' }], 别的: [{ a: 1 }] },
  })
  add([item('c1')])
  await settled()
  expect(list[0]).toMatchObject({ state: 'complete', size: 2, stored: 2 })
  expect(await rows('select GUID, COUNTYCODE, ISUPLOAD, DATASTATUS from tbl_landslip_history')).toEqual([
    { GUID: 'g1', COUNTYCODE: '510181', ISUPLOAD: '1', DATASTATUS: '1' },
  ])
  expect(await localRecords.find('tbl_landslip_history', 'GUID', 'g1')).toMatchObject({ F_DCXMID: 'p1', OWN: [1] })
  expect(await rows('select COUNTY from tbl_hazardbasicinfo_history')).toEqual([{ COUNTY: '510181' }])
})

it('the queue fetches the last added entry first, and continues if an entry fails', async () => {
  const { add, start, list, fetched } = manager({ a: {}, c: {} })
  add(['a', 'b', 'c'].map(item))
  await settled()
  expect(fetched).toEqual(['c', 'b', 'a'])
  expect(list.map(({ state }) => state)).toEqual(['complete', 'failed', 'complete'])
  add([item('a')])
  start([...list])
  await settled()
  expect(fetched.slice(3)).toEqual(['a', 'b'])
  expect(list.map(({ id }) => id)).toEqual(['a', 'c', 'b'])
})

it('a download overwrites a changed row on the phone only if the user agrees', async () => {
  const own = { GUID: 'g1', UNIFIEDCODE: 'c1', DISASTERUNITNAME: '自己填的' }
  await localRecords.save('tbl_landslip_history', own)
  const sets = {
    t: {
      滑坡: [slide, { ...slide, guid: 'g2', unifiedcode: 'c2' }],
      灾害点范围: [{ SPATIALID: 's1', BOUNDARY: '[]' }],
    },
    only: { 滑坡: [slide as Row] },
  }
  const { add, list, questions } = manager(sets)
  add([item('t')])
  await settled()
  expect(questions).toMatchObject([{ name: '后山', loses: true }])
  expect([list[0].stored, percentOf(list[0])]).toEqual([2, 67])
  await questions[0].answer(false)
  expect(list[0]).toMatchObject({ state: 'complete', size: 2 })
  expect(await localRecords.find('tbl_landslip_history', 'UNIFIEDCODE', 'c1')).toMatchObject(own)

  // The user has refused all rows of the entry, so the entry disappears from the list of downloads.
  add([item('only')])
  await settled()
  await questions[1].answer(false)
  expect(list.map(({ id }) => id)).toEqual(['t'])

  add([item('only')])
  await settled()
  await questions[2].answer(true)
  expect(await rows("select GUID, DISASTERUNITNAME from tbl_landslip_history where UNIFIEDCODE = 'c1'")).toEqual([
    { GUID: 'g1', DISASTERUNITNAME: '后山' },
  ])
  // If the same rows are downloaded again, the user is not asked, even if the rows have a new time stamp from the
  // server.
  sets.only.滑坡[0] = { ...slide, updatetime: '2026-03-16 08:00:00' }
  add([item('only')])
  await settled()
  expect([questions.length, list[0].state]).toEqual([3, 'complete'])
})

it.each([
  ['is new', false],
  ['was downloaded', true],
])(
  'another point does not replace a changed point on the phone that has the same code. The point on the phone %s',
  async (_, wasDownloaded) => {
    const table = 'tbl_landslip_history'
    const range = { SPATIALID: 's1', SUBCODE: 'c1', BOUNDARY: '[]' }
    const sets = {
      own: {
        基本信息: [{ GUID: 'own', UNIFIEDCODE: 'c1', DISASTERTYPE: '滑坡' }],
        滑坡: [{ GUID: 'own', UNIFIEDCODE: 'c1' }],
      },
      other: { 基本信息: [{ GUID: 'b1', UNIFIEDCODE: 'c1' }], 滑坡: [slide], 灾害点范围: [range] },
    }
    const { add, list, questions, codeTaken } = manager(sets)
    if (wasDownloaded) add([item('own')])
    await settled()
    const loaded = await localRecords.find(table, 'GUID', 'own')
    await localRecords.save(table, { GUID: 'own', UNIFIEDCODE: 'c1', DISASTERUNITNAME: '后山' }, loaded)
    add([item('other')])
    await settled()
    // The user is told once, not for each row.
    expect([questions, codeTaken]).toEqual([[], ['other']])
    for (const stored of [table, 'tbl_hazardbasicinfo_history'])
      expect(await rows(`select GUID from ${stored}`)).toEqual([{ GUID: 'own' }])
    // A point that was downloaded also gets the ranges that colleagues have drawn for it.
    expect(await rows('select SUBCODE from tbl_spatialinfo_history')).toHaveLength(wasDownloaded ? 1 : 0)
    expect(list.map(({ id }) => id)).toEqual(wasDownloaded ? ['other', 'own'] : [])

    // A form or map that shows the other point can't continue offline with the new point.
    const survey = { ...slide, UNIFIEDCODE: 'c1' }
    expect(await copySurveyToPhone(kindByName('滑坡')!, survey, {}, {})).toBe(wasDownloaded)
    expect(await copyRangesToPhone([range])).toBe(wasDownloaded)
  },
)

it('a point that was copied to the phone when the network was lost is no other point', async () => {
  const table = 'tbl_landslip_history'
  const source = { sjly: '3', sjlyid: 'p1' }
  expect(await copySurveyToPhone(kindByName('滑坡')!, { GUID: 'g1', UNIFIEDCODE: 'c1' }, source, source)).toBe(true)
  const loaded = await localRecords.find(table, 'GUID', 'g1')
  await localRecords.save(table, { ...loaded, DISASTERUNITNAME: '自己填的' }, loaded)
  const listed = { GUID: 'b1', UNIFIEDCODE: 'c1', DISASTERNAME: '后山', SJLYID: 'p1' }
  const { add, questions, codeTaken } = manager({ t: { 基本信息: [listed] } })
  add([item('t')])
  await settled()
  expect([questions.length, codeTaken]).toEqual([1, []])
})

it('if a downloaded time differs from the stored time only in its format, the user is not asked about it', async () => {
  const task = { GUID: 't1', TASKTIME: '2024-03-05T08:09:10', XCDATE: '2024-03-05T00:00:00' }
  const now = { ...task, TASKTIME: '2024-03-05 08:09:10', XCDATE: '2024-03-05' }
  const { add, questions } = manager({ before: { 任务下达: [task] }, now: { 任务下达: [now] } })
  for (const id of ['before', 'now']) {
    add([item(id)])
    await settled()
  }
  expect(questions).toEqual([])
})

it('if a record has no name, the question about overwriting it shows the title of the download', async () => {
  await localRecords.save('tbl_xc_record', { GUID: 'x1', XCPEOPLE: '何敏' })
  const { add, questions } = manager({ 青龙嘴: { 巡查记录表: [{ GUID: 'x1', XCPEOPLE: '陈志强' }] } })
  add([item('青龙嘴')])
  await settled()
  expect(questions).toMatchObject([{ name: '青龙嘴', loses: true }])
})

it('if the local table has no column for a downloaded field, the field is still stored and compared', async () => {
  const table = 'tbl_landslip_history'
  const own = { GUID: 'own', UNIFIEDCODE: 'c1', DISASTERUNITNAME: '自己填的', FD: '1' }
  await localRecords.save(table, own)
  const listed = { guid: 'own', unifiedcode: 'c1', disastername: '后山' }
  const sets: Record<string, Record<string, Row[]>> = {
    c1: { 基本信息: [listed] },
    c2: { 滑坡: [{ ...slide, guid: 'own', FD: '0' }] },
  }
  const { add, questions } = manager(sets)
  add([item('c1')])
  await settled()
  // The user agrees to overwrite the row of the point in the list table. The survey of the point has the same GUID, but
  // must stay as it is.
  await questions[0].answer(true)
  expect(await localRecords.find(table, 'UNIFIEDCODE', 'c1')).toMatchObject(own)
  expect(await rows("select guid from local_extra where tbl = 'author'")).toEqual([{ guid: 'own' }])

  add([item('c2')])
  await settled()
  await questions[1].answer(true)
  sets.c2.滑坡[0].FD = '1'
  add([item('c2')])
  await settled()
  await questions[2].answer(true)
  expect(await localRecords.find(table, 'UNIFIEDCODE', 'c1')).toMatchObject({ FD: '1' })
})

it('downloaded rows count as changed only after the user has changed them', async () => {
  const sets: Record<string, Record<string, Row[]>> = {
    c1: { 滑坡: [{ ...slide }, { ...slide, guid: 'g2', unifiedcode: 'c2' }] },
  }
  const { add, questions } = manager(sets)
  add([item('c1')])
  await settled()
  const loaded = await localRecords.find('tbl_landslip_history', 'GUID', 'g2')
  await localRecords.save('tbl_landslip_history', { ...loaded, LOCATION: '新的' }, loaded)
  const table = 'tbl_landslip_history'
  expect(await rows(`select GUID from ${table} t where ${unchangedCondition(table)}`)).toEqual([{ GUID: 'g1' }])

  // The server has a newer version of both rows. Only one of them has local changes to lose.
  sets.c1.滑坡.forEach((row) => (row.location = '别处'))
  add([item('c1')])
  await settled()
  expect(questions.map(({ loses }) => loses)).toEqual([false, true])
})

it('the user is asked about a range only if its shapes differ or if it has a pending change', async () => {
  const table = 'tbl_spatialinfo_history'
  // After an upload, the range on the phone has a second key and an author, which the server does not have.
  const uploaded = { GUID: 'r1', SPATIALID: 'own', UPDATEUSER: '12', SUBCODE: 'c1', BOUNDARY: '[1]' }
  await localRecords.save(table, uploaded)
  const setStatus = (state: string) => database.run({ sql: `update ${table} set ISUPLOAD = '${state}'` })
  const range: Row = { GUID: 'r1', SUBCODE: 'c1', BOUNDARY: '[1]' }
  const { add, questions } = manager({ t: { 灾害点范围: [range] } })
  async function download() {
    add([item('t')])
    await settled()
    return questions.splice(0).map(({ loses }) => loses)
  }
  expect(await download()).toEqual([true])
  await setStatus('2')
  expect(await download()).toEqual([])
  expect(await rows(`select SPATIALID from ${table}`)).toEqual([{ SPATIALID: 'r1' }])
  range.BOUNDARY = '[2]'
  expect(await download()).toEqual([false])
  await setStatus('3')
  expect(await download()).toEqual([true])
})

it('a new task is listed first, and a task that is downloaded again keeps its place in the list', async () => {
  const month = (GUID: string) => ({ 任务下达: [{ GUID, DISASTERNAME: '后山' }] })
  const { add } = manager({ 一月: month('1'), 二月: month('2'), 三月: month('3') })
  for (const id of ['一月', '二月', '三月', '一月']) {
    add([item(id)])
    await settled()
  }
  const table = 'tbl_task_assignment'
  const listed = await rows(`select GUID from ${table} t where ${unchangedCondition(table)}`)
  expect(listed.map(({ GUID }) => GUID)).toEqual(['3', '2', '1'])
})

it('if the phone is full, the whole queue stops, including downloads in progress and open questions', async () => {
  const sets: Record<string, Row[]> = {
    asks: ['there1', 'there2'].map((guid) => ({ guid })),
    full: ['big1', 'big2'].map((guid) => ({ guid })),
    late: [{ guid: 'late1' }],
    waits: [{ guid: 'waits1' }],
  }
  let hasRoom = false
  let arrives = () => {}
  let answers = (_: boolean) => {}
  const [asked, written] = [[] as string[], [] as string[]]
  const write = (guid: string) => (written.push(guid), hasRoom ? 'stored' : 'failed')
  const { list, add, start, ask } = createDownloadQueue(
    async ({ id }) => {
      if (id === 'late' && !hasRoom) await new Promise<void>((done) => (arrives = done))
      return { Success: true, Result: { 滑坡: sets[id] } }
    },
    async ({ row: { GUID } }) => {
      if (!/there/.test(GUID)) return write(GUID)
      const question = () => new Promise<boolean>((done) => (asked.push(GUID), (answers = done)))
      return { answer: ask(question).then((may) => (may ? write(GUID) : 'refused')) }
    },
    () => {},
  )
  const states = () => Object.fromEntries(list.map(({ id, state }) => [id, state]))
  add([item('asks')])
  await settled()
  add(['waits', 'late', 'full'].map(item))
  await settled()
  const stopped = { asks: 'stopped', full: 'failed', late: 'stopped', waits: 'stopped' }
  expect(states()).toEqual(stopped)
  answers(true)
  arrives()
  await settled()
  expect(states()).toEqual(stopped)
  expect([asked, written]).toEqual([['there1'], ['big1']])

  hasRoom = true
  start([...list])
  await settled()
  answers(true)
  await settled()
  answers(false)
  await settled()
  expect(states()).toEqual({ asks: 'complete', full: 'complete', late: 'complete', waits: 'complete' })
  expect(written.slice(1).sort()).toEqual(['big1', 'big2', 'late1', 'there1', 'waits1'])
})
