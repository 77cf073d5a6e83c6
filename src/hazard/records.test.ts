import { expect, it, vi } from 'vitest'
import type { Row } from '@/platform/types'

const server = vi.hoisted(() => ({ there: {} as Row }))
const answer = (Result: unknown) => ({ Success: true, Result })
vi.mock('@/common/script/session', () => ({
  session: { userId: () => '12', hazardCredentials: () => ({ token: 't' }) },
}))
vi.mock('@/common/hazard/hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: { GetEntityByUNIFIEDCODE: async () => answer({ resultdata: { SJLY: '3', SJLYID: 'k' } }) },
}))
vi.mock('@/common/hazard/hazardFormApi', async (original) => ({
  ...(await original<object>()),
  hazardFormApi: { GetDZJson: async () => answer(server.there) },
}))

const { kindOf } = await import('./kinds')
const { findSavedRecord: findMade } = await import('./records')

const sent = { GUID: 'g', UNIFIEDCODE: 'c', DISASTERUNITNAME: '青龙嘴', LONGITUDE: '103.6', LATITUDE: '31.0', TEAM: '' }
const keys = { GUID: 'given', F_DCXMID: 'k' }
it.each<[string, Row, boolean]>([
  ['a new survey that got no response is recognised by its key', { ...sent, F_DCXMID: 'k' }, true],
  [
    'a new survey that got no response is recognised if the server gave it another key and a colleague added to it',
    { ...sent, ...keys, CREATORUSERID: '12', TEAM: '九组' },
    true,
  ],
  [
    'a new survey that got no response is recognised if a colleague has renamed it',
    { ...sent, ...keys, DISASTERUNITNAME: '青龙嘴滑坡', LONGITUDE: 103.6, LATITUDE: 31 },
    true,
  ],
  [
    'a new survey that got no response is recognised if a colleague has moved it',
    { ...sent, ...keys, LONGITUDE: '103.7' },
    true,
  ],
  [
    'a new survey that got no response is recognised if it was renamed and its position is in minutes',
    { ...keys, DISASTERUNITNAME: '东坡', LONGITUDE: '103°36′', LATITUDE: 31 },
    true,
  ],
  [
    "a colleague's survey of the same name is not taken for the one that was sent",
    { ...sent, ...keys, CREATORUSERID: '77' },
    false,
  ],
  [
    'another survey of the same user is not taken for the one that was sent',
    { ...keys, CREATORUSERID: '12', DISASTERUNITNAME: '东坡', LONGITUDE: '103.9' },
    false,
  ],
])('%s', async (_, serverVersion, isSame) => {
  server.there = serverVersion
  expect(await findMade(kindOf('滑坡')!, sent)).toEqual(
    isSame ? { key: 'k', record: serverVersion } : { key: '', taken: true },
  )
})
