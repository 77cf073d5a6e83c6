import { expect, it, vi } from 'vitest'
import type { Row } from '@/platform/types'

const server = vi.hoisted(() => ({ there: {} as Row }))
const answer = (Result: unknown) => ({ Success: true, Result })
vi.mock('@/common/script/session', () => ({ session: { userId: () => '12', hazard: () => ({ token: 't' }) } }))
vi.mock('@/common/hazard/hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: { GetEntityByUNIFIEDCODE: async () => answer({ resultdata: { SJLY: '3', SJLYID: 'k' } }) },
}))
vi.mock('@/common/hazard/hazardFormApi', async (original) => ({
  ...(await original<object>()),
  hazardFormApi: { GetDZJson: async () => answer(server.there) },
}))

const { kindOf } = await import('./kinds')
const { findMade } = await import('./records')

const sent = { GUID: 'g', UNIFIEDCODE: 'c', DISASTERUNITNAME: '青龙嘴', LONGITUDE: '103.6', LATITUDE: '31.0', TEAM: '' }
const keys = { GUID: 'given', F_DCXMID: 'k' }
it.each<[string, Row, boolean]>([
  ['as it was sent', { ...sent, F_DCXMID: 'k' }, true],
  ['with a key of its own, and a word of the office', { ...sent, ...keys, CREATORUSERID: '12', TEAM: '九组' }, true],
  ['renamed there', { ...sent, ...keys, DISASTERUNITNAME: '青龙嘴滑坡', LONGITUDE: 103.6, LATITUDE: 31 }, true],
  ['moved there', { ...sent, ...keys, LONGITUDE: '103.7' }, true],
  ['renamed and written in minutes', { ...keys, DISASTERUNITNAME: '东坡', LONGITUDE: '103°36′', LATITUDE: 31 }, true],
  ["a colleague's of the same name", { ...sent, ...keys, CREATORUSERID: '77' }, false],
  ['another one of his own', { ...keys, CREATORUSERID: '12', DISASTERUNITNAME: '东坡', LONGITUDE: '103.9' }, false],
])('knows a new survey again whose answer was lost: %s', async (_, there, isOwn) => {
  server.there = there
  expect(await findMade(kindOf('滑坡')!, sent)).toEqual(isOwn ? { key: 'k', record: there } : { key: '', taken: true })
})
