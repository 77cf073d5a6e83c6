import { expect, test, vi } from 'vitest'
import { landslipForm } from '../forms/landslip'
import { saveSurveyOnServer } from '../records'
import { createServerSurveyStore } from './serverSurveyStore'
import { sourceAndTargetForPage } from './surveyRecords'

vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined, removeItem: () => undefined })
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
vi.mock('@/platform/files', () => ({ files: {} }))
vi.mock('@/platform/db', async () => ({ database: await (await import('@/platform/db.memory')).openMemoryDatabase() }))
vi.mock('../records', async (original) => ({ ...(await original<object>()), saveSurveyOnServer: vi.fn() }))
const { database } = await import('@/platform/db')
const { createTableStatement, tableDefinitions } = await import('@/common/script/db/tableDefinitions')
const { CREATE_LOCAL_EXTRA_SQL } = await import('@/common/script/db/localRecords')

test('if a survey that was just added gets another code, the ranges of a new point with its earlier code stay', async () => {
  await database.run({ sql: CREATE_LOCAL_EXTRA_SQL })
  for (const name of ['tbl_landslip_history', 'tbl_hazardbasicinfo_history', 'tbl_spatialinfo_history'] as const)
    await database.run({ sql: createTableStatement(name, tableDefinitions[name].DTO, true) })
  const insert = (table: string, columns: string, ...values: string[]) =>
    database.run({ sql: `insert into ${table} (${columns}) values (${values.map(() => '?')})`, values })
  await insert('tbl_landslip_history', 'GUID, UNIFIEDCODE, ISUPLOAD', 'own', 'c1', '1')
  await insert('tbl_hazardbasicinfo_history', 'GUID, UNIFIEDCODE, DISASTERTYPE', 'own', 'c1', '滑坡')
  await insert('tbl_spatialinfo_history', 'GUID, SUBCODE, SJLYID, ISUPLOAD', 'r', 'c1', 'c1', '1')
  vi.mocked(saveSurveyOnServer).mockResolvedValue({ ok: true, keys: ['k'] })
  const store = createServerSurveyStore(landslipForm, sourceAndTargetForPage({ PROJECTID: 'p' }, true))
  await store.open('g')
  const saving = { noteSentValues: async () => undefined } as never
  await store.save({ UNIFIEDCODE: 'c1' }, saving)
  await store.save({ UNIFIEDCODE: 'c2' }, saving)
  await new Promise((done) => setTimeout(done, 100))
  const ranges = await database.run({ sql: 'select SUBCODE from tbl_spatialinfo_history' })
  expect(ranges).toMatchObject({ rows: [{ SUBCODE: 'c1' }] })
})
