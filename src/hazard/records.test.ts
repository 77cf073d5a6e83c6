import { expect, it, vi } from 'vitest'
import type { Row } from '@/platform/types'

const server = vi.hoisted(() => ({ record: {} as Row }))
const successWith = (Result: unknown) => ({ Success: true, Result })
vi.mock('@/common/script/session', () => ({
  session: { userId: () => '12', hazardCredentials: () => ({ token: 't' }) },
}))
vi.mock('@/common/hazard/hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: { GetEntityByUNIFIEDCODE: async () => successWith({ resultdata: { SJLY: '3', SJLYID: 'k' } }) },
}))
vi.mock('@/common/hazard/hazardFormApi', async (original) => ({
  ...(await original<object>()),
  hazardFormApi: { GetDZJson: async () => successWith(server.record) },
}))

const { kindOf } = await import('./kinds')
const { findSavedRecord: findSaved } = await import('./records')

const sent = { GUID: 'g', UNIFIEDCODE: 'c', DISASTERUNITNAME: '青龙嘴', LONGITUDE: '103.6', LATITUDE: '31.0', TEAM: '' }
const keys = { GUID: 'given', F_DCXMID: 'k' }
it.each<[string, Row, boolean]>([
  ['an unconfirmed new survey is found on the server by its key', { ...sent, F_DCXMID: 'k' }, true],
  [
    'an unconfirmed new survey is found on the server if it got another key there and a colleague edited it',
    { ...sent, ...keys, CREATORUSERID: '12', TEAM: '九组' },
    true,
  ],
  [
    'an unconfirmed new survey is found on the server by its position if a colleague has renamed it',
    { ...sent, ...keys, DISASTERUNITNAME: '青龙嘴滑坡', LONGITUDE: 103.6, LATITUDE: 31 },
    true,
  ],
  [
    'an unconfirmed new survey is found on the server by its name if a colleague has changed its position',
    { ...sent, ...keys, LONGITUDE: '103.7' },
    true,
  ],
  [
    'an unconfirmed new survey is found by its position even if the server stores degrees and minutes',
    { ...keys, DISASTERUNITNAME: '东坡', LONGITUDE: '103°36′', LATITUDE: 31 },
    true,
  ],
  [
    "a colleague's survey with the same name is not recognised as the sent survey",
    { ...sent, ...keys, CREATORUSERID: '77' },
    false,
  ],
  [
    'another survey of the same user is not recognised as the sent survey',
    { ...keys, CREATORUSERID: '12', DISASTERUNITNAME: '东坡', LONGITUDE: '103.9' },
    false,
  ],
])('%s', async (_, serverVersion, isSame) => {
  server.record = serverVersion
  expect(await findSaved(kindOf('滑坡')!, sent)).toEqual(
    isSame ? { key: 'k', record: serverVersion } : { key: '', taken: true },
  )
})
