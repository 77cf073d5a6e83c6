import { expect, it, vi } from 'vitest'
import type { Row } from '@/platform/types'

const server = vi.hoisted(() => ({ record: {} as Row, isListed: true, declaredCodes: 1 as number | undefined }))
const successWith = (Result: unknown) => ({ Success: true, Result })
vi.mock('@/common/script/session', () => ({
  session: { userId: () => '12', hazardCredentials: () => ({ token: 't' }) },
}))
vi.mock('@/common/hazard/hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: {
    GetEntityByUNIFIEDCODE: async () =>
      // For an unknown code, some servers return '' in place of `null`.
      successWith({ resultdata: server.isListed ? { SJLY: '3', SJLYID: 'k' } : '' }),
  },
}))
vi.mock('@/common/script/regionCodeApi', () => ({
  regionCodeApi: {
    IsRepeatedUNIFIEDCODE: async () =>
      server.declaredCodes === undefined ? undefined : successWith(server.declaredCodes),
  },
}))
vi.mock('@/common/hazard/hazardFormApi', async (original) => ({
  ...(await original<object>()),
  hazardFormApi: {
    GetDZJson: async () => successWith(server.record),
    SaveDCXMDataFormDC: async () => successWith({ type: 1, resultdata: 'k' }),
  },
}))

const { kindByName } = await import('./kinds')
const { findOwnSurveyOnServer: findSaved, saveSurveyOnServer } = await import('./records')

const sent = { GUID: 'g', UNIFIEDCODE: 'c', DISASTERUNITNAME: '青龙嘴', LONGITUDE: '103.6', LATITUDE: '31.0', TEAM: '' }
const keys = { GUID: 'given', F_DCXMID: 'k' }
it.each<[string, Row, boolean]>([
  ['if the server has saved an unconfirmed survey, the app finds it by its key', { ...sent, F_DCXMID: 'k' }, true],
  [
    'if the server gave an unconfirmed survey another key and a colleague edited it, the app still finds it',
    { ...sent, ...keys, CREATORUSERID: '12', TEAM: '九组' },
    true,
  ],
  [
    'if a colleague has renamed an unconfirmed survey, the app finds it by its position',
    { ...sent, ...keys, DISASTERUNITNAME: '青龙嘴滑坡', LONGITUDE: 103.6, LATITUDE: 31 },
    true,
  ],
  [
    'if a colleague has changed the position of an unconfirmed survey, the app finds it by its name',
    { ...sent, ...keys, LONGITUDE: '103.7' },
    true,
  ],
  [
    'if the server stores positions in degrees and minutes, the app still finds an unconfirmed survey by its position',
    { ...keys, DISASTERUNITNAME: '东坡', LONGITUDE: '103°36′', LATITUDE: 31 },
    true,
  ],
  [
    "if a colleague's survey has the same name, the app does not mistake it for the unconfirmed survey",
    { ...sent, ...keys, CREATORUSERID: '77' },
    false,
  ],
  [
    'if the user has another survey with the same code, the app does not mistake it for the unconfirmed survey',
    { ...keys, CREATORUSERID: '12', DISASTERUNITNAME: '东坡', LONGITUDE: '103.9' },
    false,
  ],
])('%s', async (_, serverVersion, isSame) => {
  server.record = serverVersion
  expect(await findSaved(kindByName('滑坡')!, sent)).toEqual(isSame ? { key: 'k', record: serverVersion } : 'codeTaken')
})

it.each([
  [
    'is not saved with a code that a colleague has declared',
    1,
    false,
    { message: expect.stringContaining('已被其他') },
  ],
  ['can be saved again after a save that the server has stored and refused', 1, true, { ok: true, keys: ['k'] }],
  ['is saved with a free code', 0, false, { ok: true, keys: ['k'] }],
  ['is not saved if nobody knows whether its code is free', undefined, false, { ok: false, noResponse: 'unsent' }],
])('a new point %s', async (_, declaredCodes, isListed, outcome) => {
  Object.assign(server, { declaredCodes, isListed })
  expect(await saveSurveyOnServer(kindByName('滑坡')!, 'project', '', sent, '')).toMatchObject(outcome)
})
