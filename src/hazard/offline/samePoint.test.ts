import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { Row } from '@/platform/types'

/** The points on the simulated server, by their code. */
const server = vi.hoisted(() => ({ points: {} as Record<string, Record<string, unknown>> }))
/** The code of a point that a colleague has declared, and that no list shows before its approval. */
const DECLARED = 'c3'
vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined, removeItem: () => undefined })
vi.mock('@/platform/db', async () => ({ database: await (await import('@/platform/db.memory')).openMemoryDatabase() }))
vi.mock('@/platform/files', () => ({ files: {} }))
vi.mock('@/common/script/session', () => ({
  session: { userId: () => '12', user: () => ({}), hazardCredentials: () => ({ token: 't' }) },
}))
vi.mock('@/common/hazard/hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: {
    GetEntityByUNIFIEDCODE: async (_: string, code: string) => ({
      Success: true,
      Result: { resultdata: server.points[code] && { SJLY: '3', SJLYID: code } },
    }),
  },
}))
vi.mock('@/common/script/regionCodeApi', () => ({
  regionCodeApi: {
    IsRepeatedUNIFIEDCODE: async (_: string, code: string) => ({
      Success: true,
      Result: Number(code === DECLARED || !!server.points[code]),
    }),
  },
}))
const { hazardFormApi } = await import('@/common/hazard/hazardFormApi')
const { database } = await import('@/platform/db')
const { createTableStatement, tableDefinitions } = await import('@/common/script/db/tableDefinitions')
const { CREATE_LOCAL_EXTRA_SQL, localRecords } = await import('@/common/script/db/localRecords')
const { BASE_VERSION_TYPE, saveMetadataStatement, UNCONFIRMED_SAVES_TYPE } = await import('./rowMetadata')
const { markDownloadedStatement } = await import('./downloadMarks')
const { compareWithNewPoint, findNewPointOnServer, isDeclaredPointOnPhone } = await import('./samePoint')
const { kindByName } = await import('../kinds')

const TABLE = 'tbl_landslip_history'
const place = { LONGITUDE: '103.6', LATITUDE: '31' }
const moved = { LONGITUDE: '103.7', LATITUDE: '31' }
/** The new point on the phone. */
const own = { GUID: 'own', UNIFIEDCODE: 'c2', DISASTERUNITNAME: '后山', ...place }
/** A point on the server. The server has given it another key. */
const onServer = (record: Row) => ({ ...own, GUID: 'there', F_DCXMID: 'key', CREATORUSERID: '12', ...record })

beforeEach(async () => {
  for (const name of [TABLE, 'tbl_hazardbasicinfo_history'] as const) {
    await database.run({ sql: `drop table if exists ${name}` })
    await database.run({ sql: createTableStatement(name, tableDefinitions[name].DTO, true) })
  }
  for (const table of ['local_extra', 'local_downloads']) await database.run({ sql: `drop table if exists ${table}` })
  await database.run({ sql: CREATE_LOCAL_EXTRA_SQL })
  vi.spyOn(hazardFormApi, 'GetDZJson').mockImplementation(
    async (_, __, code) => ({ Success: true, Result: server.points[code] }) as never,
  )
})

const byUpload = (sent: Row) => saveMetadataStatement(BASE_VERSION_TYPE, 'own', sent)
const byForm = (sent: Row) => saveMetadataStatement(UNCONFIRMED_SAVES_TYPE, 'own', [sent])
const edited = { ...own, DISASTERUNITNAME: '前山', ...moved }

describe('before its upload, a new point is found on the server only if it was sent before', () => {
  it.each([
    ['no other point has its code', undefined, own, {}, 'absent'],
    ['a colleague has used its code', undefined, own, { c2: onServer({ CREATORUSERID: '77' }) }, 'codeTaken'],
    ['a colleague has declared a point with its code', undefined, { ...own, UNIFIEDCODE: DECLARED }, {}, 'codeTaken'],
    ['another point of the user has its code and name', undefined, own, { c2: onServer(moved) }, 'codeTaken'],
    ['it was sent, and edited later', byUpload(own), edited, { c2: onServer({}) }, 'key'],
    ['it was sent by a form, and edited later', byForm(own), edited, { c2: onServer({}) }, 'key'],
    [
      'it was sent with another code, which a colleague has used since',
      byUpload({ ...own, UNIFIEDCODE: 'c1' }),
      edited,
      { c1: onServer({ UNIFIEDCODE: 'c1' }), c2: onServer({ CREATORUSERID: '77' }) },
      'key',
    ],
    [
      'it was sent and did not arrive, and a colleague has used its code',
      byUpload(own),
      own,
      { c2: onServer({ CREATORUSERID: '77' }) },
      'codeTaken',
    ],
  ])('%s', async (_, sent, local, points, result) => {
    server.points = points
    if (sent) await database.batch([sent])
    const found = await findNewPointOnServer(kindByName('滑坡')!, local)
    expect(typeof found === 'string' ? found : found.key).toBe(result)
  })
})

it.each([
  ['has the same key', undefined, { GUID: 'own' }, 'same'],
  ['was never sent from this phone', undefined, { GUID: 'there' }, 'other'],
  ['was sent from this phone', byUpload(own), { GUID: 'there' }, 'same'],
  ['belongs to a colleague', byUpload(own), { GUID: 'there', DISASTERNAME: '前山', ...moved }, 'other'],
  ['was downloaded', markDownloadedStatement(TABLE, 'own'), { GUID: 'there' }, 'none'],
  ['has another code', undefined, { GUID: 'own', UNIFIEDCODE: 'c1' }, 'none'],
  ['has no key', undefined, {}, 'unknown'],
])('a point of the server is compared with the new point on the phone: it %s', async (_, note, point, result) => {
  await localRecords.save(TABLE, own)
  await compareWithNewPoint({ ...own }) // creates the table with the marks of downloads
  if (note) await database.batch([note])
  expect(await compareWithNewPoint({ UNIFIEDCODE: 'c2', DISASTERNAME: '后山', ...place, ...point })).toBe(result)
})

it.each([
  ['has its code and name', {}, true],
  ['has its name, but another point got its code', { UNIFIEDCODE: '510181010002' }, true],
  ['has its name, but is from a colleague', { UNIFIEDCODE: '510181010002' }, false, '13'],
  ['has its code, but another name', { DISASTERUNITNAME: '前山' }, false],
  ['has its name, but is in another county', { UNIFIEDCODE: '510182010001' }, false],
  ['has its code, but the declaration has no name yet', { DISASTERUNITNAME: '' }, false],
])('a point on the phone is compared with an unsaved declaration: it %s', async (_, declaration, isSame, by = '12') => {
  const point = { ...own, UNIFIEDCODE: '510181010001' }
  await localRecords.save(TABLE, point)
  await database.run({ sql: 'update tbl_hazardbasicinfo_history set CREATORUSERID = ?', values: [by] })
  expect(await isDeclaredPointOnPhone({ ...point, ...declaration }, '2026-01-01 00:00:00')).toBe(isSame)
})
