import { expect, test, vi } from 'vitest'
import { http } from '@/platform/http'
import { hazardGetCall } from './hazardCall'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: { baseUrl: '' }, settingsReady: async () => true }))

test.each([
  ['is busy, the record counts as unknown', { code: 500, success: false, data: null, msg: '系统繁忙' }, undefined],
  ['has no such record, it counts as missing', { Success: true, Result: null }, { Success: true, Result: null }],
])('if the server %s', async (_, data, result) => {
  vi.spyOn(http, 'request').mockImplementation(
    async (config) => ({ statusCode: 200, data, header: {}, errMsg: 'request:ok', config }) as never,
  )
  expect(await hazardGetCall('/api/any/GetFormJson')('token')).toEqual(result)
})
