/*
 * Tests that the app understands all formats in which the servers send the same content, and that it never treats a
 * refusal or a missing response as a success.
 */
import { expect, test, vi } from 'vitest'
import { readWrappedPage, readPage } from '@/common/script/request'
import { saveSurveyOnServer } from '@/hazard/records'
import { hazardKinds } from '@/hazard/kinds'
import { outcomeOf } from '@/record/form/store'
import { awaitListPage } from '@/training/parts/listCalls'
import { checkInApi } from '@/common/hazard/checkInApi'
import { dutyApi } from '@/common/hazard/dutyApi'
import { downloadApi } from '@/common/hazard/downloadApi'
import { qcqfApi } from '@/common/hazard/qcqfApi'

const server = vi.hoisted(() => ({ answer: undefined as unknown }))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: { baseUrl: '' }, settingsReady: async () => true }))
vi.mock('@/common/script/session', () => ({
  session: {
    mode: 'online',
    isOpen: () => true,
    userId: () => '12',
    user: () => ({}),
    hazardCredentials: () => ({ token: 't' }),
  },
}))
vi.mock('@/platform/http', async (original) => ({
  ...(await original<object>()),
  http: {
    request: async () =>
      server.answer && { statusCode: 200, data: structuredClone(server.answer), errMsg: 'request:ok' },
  },
}))

const refusal = { Success: false, Result: null, Message: '没有权限' }
const none = { rows: [], total: 0 }

test.each([
  [{ Success: true, Result: null }, none],
  [{ Success: true, Result: { rows: null } }, none],
  [refusal, { refused: '没有权限' }],
])('a response without rows is read as an empty list, and a refusal as a refusal: %j', async (answer, read) => {
  server.answer = answer
  expect(readPage(await dutyApi.getduty(1, 10, 't', ''))).toEqual(read)
  expect(readWrappedPage(await checkInApi.getlist(1, 10, 't', {} as never))).toEqual(read)
})
test('if a server sends `null` in place of a list, the app reads an empty list', async () => {
  const reply = { code: 200, success: true, data: null, msg: '' }
  expect(await awaitListPage(Promise.resolve(reply as never))).toEqual(none)
  expect(await awaitListPage(Promise.resolve({ ...reply, success: false, msg: '没有权限' } as never))).toEqual({
    refused: '没有权限',
  })
  server.answer = { Success: true, Result: null }
  expect((await qcqfApi.getdzzhsc(1, 10, 't', '', '')).data).toEqual({ rows: [], records: 0 })
  server.answer = refusal
  expect((await qcqfApi.getdzzhsc(1, 10, 't', '', '')).data).toEqual(refusal)
})

test('if a download contains `null` in place of a list, the app reads an empty list', async () => {
  server.answer = { Success: true, Result: { 任务下达: null, 核查: [{ SBSJ: '2024-03-05T08:09:10' }] } }
  const sets = { 任务下达: [], 核查: [{ SBSJ: '2024-03-05 08:09:10' }] }
  expect(await downloadApi.getHCDataSet('t', 'key')).toEqual({ Success: true, Result: sets })
  server.answer = refusal
  expect(await downloadApi.getHCDataSet('t', 'key')).toEqual(refusal)
})

test('a save succeeds even if the response contains no result', async () => {
  const save = (key = 'key') => saveSurveyOnServer(hazardKinds[0]!, 'base', key, { UNIFIEDCODE: 'c' }, 'c')
  server.answer = { Success: true, Result: null }
  expect(await save()).toEqual({ ok: true, keys: ['key'] })
  expect(await save('')).toEqual({ ok: true, keys: [''] })
  server.answer = refusal
  expect(await save()).toEqual({ ok: false, message: '没有权限' })
  server.answer = undefined
  expect(await save()).toEqual({ ok: false, message: '', noResponse: 'sent' })
  expect(
    outcomeOf({ Success: true, Result: null }, ({ Result }) => ({ keys: [(Result as never)['a']] })),
  ).toMatchObject({
    ok: true,
  })
})
