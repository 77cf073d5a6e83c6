/*
 * Runs the local storage code against a real SQL database in memory, and checks the results mostly
 * by reading the tables directly. The platform's database is replaced by a thin wrapper that
 * passes each statement to `testDatabase.current`. `beforeEach` puts a new database there and then
 * sets up the tables, so no test sees rows of another. The tests cover table set-up, the callback
 * interface of `db`, saving surveys with their entry in the list of hazard points, downloaded
 * records, and the conversion of coordinates.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { Database, Row } from '@/platform/types'
import type { PagedRows } from './db'

vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined, removeItem: () => undefined })
/**
 * `vi.hoisted` creates this object before the mock factories run, since Vitest moves `vi.mock`
 * above ordinary declarations.
 */
const testDatabase = vi.hoisted(() => ({ current: undefined as unknown }))
vi.mock('@/platform/db', () => ({
  database: {
    // Looks up `current` at each call. A direct reference would tie the imported modules to one
    // database, and `beforeEach` could not replace it.
    run: (s: never) => (testDatabase.current as Database).run(s),
    batch: (s: never) => (testDatabase.current as Database).batch(s),
  },
  connection: {},
}))
// The user id 12 appears again as `CREATORUSERID` of a saved record.
vi.mock('@/common/script/session', () => ({ session: { userId: () => '12', user: () => ({ RealName: '何敏' }) } }))
// `endpoint` must return a function, because API definitions call it while their modules load. The
// functions it makes here send nothing.
vi.mock('@/common/script/request', () => ({ endpoint: () => () => undefined, responseBody200: undefined }))
vi.mock('@/platform/messages', () => ({ messages: {} }))
vi.mock('@/platform/files', () => ({ files: {} }))

/**
 * These imports are dynamic because static ones would run before `vi.stubGlobal`, and the modules
 * would then load without the `localStorage` stub.
 */
const { openMemoryDatabase } = await import('@/platform/db.memory')
const { db } = await import('./db')
const { localCommon } = await import('./localCommon')
const { localRecords } = await import('./localRecords')
const { createTableStatement, definitionOf, tableDefinitions } = await import('./tableDefinitions')

/** Resolves with the arguments that `call` passes to its callback. */
const resultOf = <T extends unknown[]>(call: (done: (...a: T) => void) => void) =>
  new Promise<T>((resolve) => call((...a) => resolve(a)))
/**
 * Throws if a statement fails, so that a mistake in the preparation of a test is not taken for an
 * empty result.
 */
const all = async (sql: string, values: unknown[] = []): Promise<Row[]> => {
  const ran = await (testDatabase.current as Database).run({ sql, values })
  if (!ran.ok) throw new Error(ran.error)
  return ran.rows
}

// The new database has to be in place first, because `initDataTable` writes to whichever one is
// current.
beforeEach(async () => {
  testDatabase.current = await openMemoryDatabase()
  await localCommon.initDataTable()
})

describe('set-up of the local tables', () => {
  it('if the set-up of the phone database runs twice, each table has all its columns once', async () => {
    await localCommon.initDataTable()
    for (const { name, DTO } of Object.values(tableDefinitions).filter((t) => t.name !== 'user')) {
      const columns = (await all('select name from pragma_table_info(?)', [name])).map((c) => c.name)
      // The exact list shows both a missing column and one that the second set-up added again.
      expect(columns).toEqual(['id', ...Object.keys(DTO)])
    }
    // The lookup ignores upper and lower case: callers write `landSlip`, while the definition is
    // stored under `landslip`.
    expect(definitionOf('tbl_landSlip_history')).toBe(tableDefinitions.tbl_landslip_history)
  })

  it('the set-up adds missing columns to the tables of an older installation, and keeps their rows', async () => {
    const { name, DTO } = tableDefinitions.tbl_landslip_history
    // Works on a copy, because `DTO` is shared with the other tests and with the code under test.
    const before = { ...DTO }
    delete before.PHONE
    await all(`drop table ${name}`)
    await all(createTableStatement(name, before, true))
    await all(`insert into ${name} (GUID, TEAM) values ('g', '三组')`)
    // An older version of the app stored this field in `local_extra`.
    await all(`insert into local_extra values ('${name}', 'g', '{"PHONE":"028"}')`)
    await localCommon.initDataTable()
    // `TEAM` comes from the old row and `PHONE` from the JSON text in `local_extra`, and both
    // appear in one record.
    const loaded = await localRecords.find(name, 'GUID', 'g')
    expect(loaded).toMatchObject({ TEAM: '三组', PHONE: '028' })
    // Clearing the field is the critical case: if the old value stayed in `local_extra` and filled
    // empty columns, 028 would come back on the next read.
    expect(await localRecords.save(name, { ...loaded, PHONE: '' }, loaded)).toMatchObject({ ok: true })
    expect(await localRecords.find(name, 'GUID', 'g')).toMatchObject({ TEAM: '三组', PHONE: '' })
    expect(await localRecords.save(name, { UNIFIEDCODE: 'c', PHONE: '1' })).toMatchObject({ ok: true })
  })
})

describe('db', () => {
  it('if rows are sorted by a column, each page lists them from the highest value to the lowest', async () => {
    await resultOf((done) => db.initTable('t', { n: '', name: '' }, done, true))
    // Stores 65 rows, n from 100 to 164. Odd numbers get a null name, even ones a name with an
    // apostrophe, which would break a statement that put values between quotes unescaped.
    for (let n = 100; n < 165; n++)
      expect(await resultOf((done) => db.add('t', { n, name: n % 2 ? null : "it's" }, done, true))).toEqual([true, 1])

    const [, third] = await resultOf<[boolean, PagedRows]>((done) =>
      db.queryPaging('t', 'and n >= ?', [101], { pageIndex: 3, pageSize: 20 }, 'n', done),
    )
    // `count` covers all rows that match the condition, 101 to 164, and not just the 20 on the
    // page.
    expect(third.count).toBe(64)
    // In descending order page 1 holds 164 to 145 and page 2 holds 144 to 125, so page 3 starts at
    // 124. The numbers come back as text.
    expect((third.data as Row[]).map((r) => r.n)).toEqual(Array.from({ length: 20 }, (_, i) => `${124 - i}`))
    // The second row is n = 123, an odd number, and its null name is read back as the text 'null'.
    expect((third.data as Row[])[1]).toMatchObject({ name: 'null' })
    // Without paging options a page has 10 rows.
    const [, first] = await resultOf<[boolean, PagedRows]>((done) => db.queryPaging('t', '', [], undefined, '', done))
    expect(first.data).toHaveLength(10)
  })

  it('if a statement fails or a column name is forbidden, the callback receives `false`', async () => {
    expect(await resultOf((done) => db.queryPaging('none', '', [], {}, '', done))).toMatchObject([false, { count: 0 }])
    expect(await resultOf((done) => db.add('tbl_hc', { 'GUID) values (1); --': 1 }, done))).toEqual([
      false,
      expect.any(String),
    ])
    // With only the key there is no column left to set, so the update reports failure.
    expect(await resultOf((done) => db.update('tbl_hc', { GUID: 'only the key' }, 'GUID', done))).toEqual([false])
    // No row with this key was added, so `true` means that the statement ran, not that a row
    // changed.
    expect(await resultOf((done) => db.update('tbl_hc', { GUID: 'x', HCR: 1 }, 'GUID', done))).toEqual([true])
    expect(await resultOf((done) => db.del('tbl_hc', 'GUID', 'x', done))).toEqual([true])
  })
})

describe('localRecords', () => {
  const table = 'tbl_landSlip_history'
  // `F_X` has no column in the table, and its array has to survive the round trip.
  const record = {
    GUID: 'g1',
    UNIFIEDCODE: '510181010001',
    DISASTERUNITNAME: '大河坝滑坡',
    COUNTY: '510181',
    F_X: ['a'],
  }

  it('a saved record is read back with all its fields, including those without a column', async () => {
    expect(await localRecords.save(table, record)).toEqual({ ok: true, guid: 'g1' })
    const found = await localRecords.find(table, 'UNIFIEDCODE', record.UNIFIEDCODE)
    expect(found).toMatchObject({
      ...record,
      COUNTYCODE: '510181',
      ISUPLOAD: '1',
      DATASTATUS: '1',
      MODIFYTYPE: 'A',
      CREATORUSERID: '12',
    })
    // The survey's `DISASTERUNITNAME` becomes `DISASTERNAME` in the list, and both rows share one
    // GUID. `DISASTERTYPE` is not part of the record that was passed in.
    expect(await all('select DISASTERTYPE, DISASTERNAME, COUNTY, GUID from tbl_hazardbasicinfo_history')).toEqual([
      { DISASTERTYPE: '滑坡', DISASTERNAME: '大河坝滑坡', COUNTY: '510181', GUID: 'g1' },
    ])
  })

  it('if the code of a hazard point changes, it also changes in the list of hazard points and in the drawn ranges', async () => {
    await localRecords.save(table, { ...record, LITHOLOGY: '砂岩' })
    // Gives the row the state that `creat` gives a downloaded record, 2 and 4. Saving a change
    // must turn it into 3 and 5. The text 'null' in `TEAM` must be read as ''.
    await all("update tbl_landslip_history set ISUPLOAD = 2, DATASTATUS = 4, TEAM = 'null'")
    await all("update tbl_hazardbasicinfo_history set PROJECTNAME = 'kept', MODIFYTYPE = 'U'")
    await all("insert into tbl_spatialinfo_history (SUBCODE, SJLYID) values ('510181010001', 'p'), ('other', '')")
    const loaded = await localRecords.find(table, 'GUID', 'g1')
    expect(loaded).toMatchObject({ TEAM: '' })
    const changed = { UNIFIEDCODE: '510181010002', DISASTERUNITNAME: '新名', F_Y: 1 }
    // The third argument is the record as it was loaded. It makes the save update the existing
    // row, and its old code tells which list entry and ranges have to follow.
    expect(await localRecords.save(table, { ...loaded, ...changed }, loaded)).toEqual({ ok: true, guid: 'g1' })
    expect(await localRecords.find(table, 'GUID', 'g1')).toMatchObject({
      ...changed,
      F_X: ['a'],
      LITHOLOGY: '砂岩',
      ISUPLOAD: '3',
      DATASTATUS: '5',
    })
    expect(
      await all('select UNIFIEDCODE, DISASTERNAME, PROJECTNAME, MODIFYTYPE from tbl_hazardbasicinfo_history'),
    ).toEqual([{ UNIFIEDCODE: '510181010002', DISASTERNAME: '新名', PROJECTNAME: 'kept', MODIFYTYPE: 'U' }])
    expect(await all('select SUBCODE, SJLYID from tbl_spatialinfo_history')).toEqual([
      { SUBCODE: '510181010002', SJLYID: 'p' },
      { SUBCODE: 'other', SJLYID: '' },
    ])
  })

  it('if a save fails for the list of hazard points, the survey is not stored either', async () => {
    // The record that is to be updated does not exist, so the save must report failure and not
    // insert a new row.
    expect(await localRecords.save(table, record, { GUID: 'gone' })).toMatchObject({ ok: false })
    // Makes the write to the list fail. The empty survey table at the end shows that both writes
    // take effect together or not at all.
    await all('drop table tbl_hazardbasicinfo_history')
    expect(await localRecords.save(table, record)).toMatchObject({ ok: false })
    expect(await all('select * from tbl_landslip_history')).toEqual([])
  })

  it('if a hazard point is already in the list, saving its first survey adds no second row to the list', async () => {
    // This entry has a code but no GUID, so the save can only match it by `UNIFIEDCODE`. It then
    // takes over the GUID of the survey and keeps its `PROJECTNAME`.
    await all("insert into tbl_hazardbasicinfo_history (UNIFIEDCODE, PROJECTNAME) values ('510181010001', 'p')")
    await localRecords.save(table, record)
    expect(await all('select PROJECTNAME, GUID from tbl_hazardbasicinfo_history')).toEqual([
      { PROJECTNAME: 'p', GUID: 'g1' },
    ])
  })
})

describe('uploaded and downloaded records', () => {
  it('if the user changes a drawn range, its hazard point is marked as changed, too', async () => {
    // The set-up does not create this table; otherwise the statement would fail and `all` would
    // throw.
    await all('create table tbl_hazardbasicinfo (GUID, UNIFIEDCODE, ISUPLOAD)')
    await all("insert into tbl_hazardbasicinfo values ('p', '510181010001', '2')")
    await localCommon.saveSpatial({ SPATIALID: 's', SUBCODE: '510181010001', BOUNDARY: '[]' })
    await all('update tbl_spatialinfo set ISUPLOAD = 2, DATASTATUS = 4')
    const [stored] = await all('select * from tbl_spatialinfo')
    // The new data has no `SPATIALID`; it is kept from `stored`. The hazard point is found because
    // its `UNIFIEDCODE` equals `SUBCODE`.
    await localCommon.saveSpatial({ SUBCODE: '510181010001', BOUNDARY: '[1]' }, stored)
    expect(await all('select SPATIALID, BOUNDARY, ISUPLOAD, DATASTATUS from tbl_spatialinfo')).toEqual([
      { SPATIALID: 's', BOUNDARY: '[1]', ISUPLOAD: '3', DATASTATUS: '5' },
    ])
    expect(await all('select ISUPLOAD from tbl_hazardbasicinfo')).toEqual([{ ISUPLOAD: '3' }])
  })

  it('if the table of a downloaded record does not exist, the app creates the table and stores the record', async () => {
    // `objcl` removes the spaces inside the text as well, and turns both 0 and 'null' into ''.
    await localCommon.creat('tbl_xiaohao', localCommon.objcl({ GUID: 'a', NOTE: ' 已 核 ', N: 0, M: 'null' }))
    // The second record has a field that the table lacks so far, and must still be stored. Its own
    // missing fields stay null.
    await localCommon.creat('tbl_xiaohao', { GUID: 'b', LATER: 1 })
    expect(await all('select GUID, NOTE, N, M, ISUPLOAD, DATASTATUS from tbl_xiaohao')).toEqual([
      { GUID: 'a', NOTE: '已核', N: '', M: '', ISUPLOAD: '2', DATASTATUS: '4' },
      { GUID: 'b', NOTE: null, N: null, M: null, ISUPLOAD: '2', DATASTATUS: '4' },
    ])
  })
})

describe('coordinates', () => {
  // The calls run while the table is built, before `beforeEach`, so they must work without a
  // database. 110°36′36″ is 110 + 36/60 + 36/3600 = 110.61, and the compact form 1103636 holds the
  // same degrees, minutes and seconds. 29.99999999 tests the carry: its seconds round up to 60,
  // which must give 30°0′0″ and not 29°59′60″. In the map code, latitude 31.69 lies in the eighth
  // band of 4 degrees, H, and longitude 110.61 in column 49 of 6 degrees.
  it.each([
    [localCommon.getMapCode(31.69, 110.61), 'H49E002011'],
    [localCommon.DegreeConvertBack2('110°36′36″'), 110.61],
    [localCommon.DegreeConvertBack('1103636'), 110.61],
    [localCommon.DegreeConvertBack('110°36\'36"'), 110.61],
    [localCommon.formatDegree(110.61), '110°36′36″'],
    [localCommon.formatDegree(110.61, 'DMS.S'), 1103636],
    [localCommon.formatDegree('110°36′36″', 'D.DD'), 110.61],
    [localCommon.formatDegree(29.99999999), '30°0′0″'],
    [localCommon.getABC(27), ''],
  ])('converting a coordinate returns "%s"', (got, expected) => expect(got).toBe(expected))
})
