/* What a patrol says of a survey without a network: on the phone it is in sight, and it goes up with the declaration. */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Row } from '@/platform/types'

const there = vi.hoisted(() => ({ survey: null as Row | null }))
const answer = (Result: unknown) => ({ Success: true, Result })

vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined, removeItem: () => undefined })
vi.mock('@/platform/db', async () => ({ database: await (await import('@/platform/db.memory')).memoryDatabase() }))
vi.mock('@/platform/files', () => ({ files: {} }))
vi.mock('@/common/script/session', () => ({
  session: { userId: () => '12', user: () => ({ RealName: '何敏' }), hazard: () => ({ token: 't' }) },
}))
vi.mock('@/common/script/user', () => ({ user: { WorkProgressCount: async () => answer({}) } }))
vi.mock('@/common/hazard/hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: { GetEntityByUNIFIEDCODE: async () => answer({ resultdata: there.survey }) },
}))
vi.mock('@/common/hazard/hazardFormApi', async (original) => ({
  ...(await original<object>()),
  hazardFormApi: {
    GetDZJson: async () => answer(there.survey && { ...there.survey }),
    async SaveDCXMDataFormDC(_: string, key: string, sent: Row) {
      there.survey = { ...there.survey, ...sent, F_DCXMID: key || 'k', SJLY: '3', SJLYID: key || 'k' }
      return answer({ type: 1, resultdata: key || 'k' })
    },
  },
}))

const { database } = await import('@/platform/db')
const { localRecords, EXTRA } = await import('@/common/script/db/localRecords')
const { creationOf, tableDefinitions } = await import('@/common/script/db/tableDefinitions')
const { plan } = await import('./dataSet')
const { saveForSight } = await import('./forSight')
const { storeRow } = await import('./storeRow')
const { createUpload } = await import('./upload')
const { countWaiting } = await import('./waiting')
const { kindOf } = await import('../kinds')

const landslip = kindOf('滑坡')!
const TABLE = landslip.localTable
const point = { GUID: 'g', UNIFIEDCODE: '510181010001', DISASTERUNITNAME: '青龙嘴', TEAM: '1组', VILLAGE: '老村' }

const onServer = { ...point, SJLY: '3', SJLYID: 'k', F_DCXMID: 'k' }

beforeEach(async () => {
  there.survey = null
  for (const { name, DTO } of Object.values(tableDefinitions)) {
    await database.run({ sql: `drop table if exists ${name}` })
    await database.run({ sql: creationOf(name, DTO, true) })
  }
  for (const table of ['local_extra', 'local_downloads']) await database.run({ sql: `drop table if exists ${table}` })
  await database.run({ sql: EXTRA })
})
async function download(survey: Row) {
  there.survey = survey
  for (const row of plan({ 滑坡: [survey] })) await storeRow(async () => false)(row)
}
const rowNow = async () => (await localRecords.find(TABLE, 'GUID', 'g'))!
async function write(fields: Row) {
  const opened = await rowNow()
  return localRecords.save(TABLE, { ...opened, ...fields }, opened)
}

test.each<[string, { known?: boolean; before?: Row; says: Row; since?: Row; hasRoom?: boolean }, number, Row]>([
  ['its word does not wait', { says: { VILLAGE: '新村' } }, 0, {}],
  ['nor does the time of a save without any', { says: { FILLTABLEDATE: '2026-03-16' } }, 0, {}],
  [
    'what was changed otherwise waits, and goes up alone',
    { before: { TEAM: '9组' }, says: { VILLAGE: '新村' } },
    1,
    { TEAM: '9组' },
  ],
  [
    'also where the patrol has written over it',
    { before: { VILLAGE: '外村' }, says: { VILLAGE: '外村二组' } },
    1,
    { VILLAGE: '外村' },
  ],
  [
    'what was written over its word since is nobody else’s',
    { says: { VILLAGE: '新村' }, since: { VILLAGE: '新村三社' } },
    1,
    { VILLAGE: '新村三社' },
  ],
  ['without room elsewhere it waits', { says: { VILLAGE: '新村' }, hasRoom: false }, 1, { VILLAGE: '新村' }],
  ['a point that the server has never had goes up whole', { known: false, says: { TEAM: '9组' } }, 1, { TEAM: '9组' }],
])(
  'said for a declaration: %s',
  async (_, { known = true, before, says, since, hasRoom = true }, waiting, sent) => {
    if (known) await download(onServer)
    else await localRecords.save(TABLE, point)
    if (before) await write(before)

    await saveForSight(
      landslip,
      'g',
      { ...(await rowNow()), ...says },
      () => write(says),
      async () => hasRoom,
    )
    expect(await rowNow(), 'in sight on the hill').toMatchObject({ ...before, ...says })
    if (since) await write(since)
    expect(await countWaiting()).toBe(waiting)

    const { now, run } = createUpload()
    await run()
    expect(now.troubles).toEqual([])
    expect(there.survey).toMatchObject({ ...point, ...sent })
    expect(await rowNow(), 'the point as it is').toMatchObject({ ...point, ...sent })
    expect(await countWaiting()).toBe(0)
  },
  60_000,
)

test('nor does it go up when the phone closes the app in the middle', async () => {
  await download(onServer)
  const closed = async () => {
    await write({ VILLAGE: '新村' })
    throw new Error('closed')
  }
  const save = saveForSight(landslip, 'g', { ...(await rowNow()), VILLAGE: '新村' }, closed, async () => true)
  await expect(save).rejects.toThrow()
  await createUpload().run()
  expect(there.survey).toMatchObject(point)
  expect(await countWaiting()).toBe(0)
}, 60_000)
