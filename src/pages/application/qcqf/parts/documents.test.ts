import { beforeEach, expect, test, vi } from 'vitest'
import { qcqfApi } from '@/common/hazard/qcqfApi'
import type { Row } from '@/platform/types'
import { createForm } from '@/record/form/engine'
import { RECORD_GONE_MESSAGE } from '@/record/form/saving'
import { documentsForm, createDocumentsStore } from './documents'

vi.mock('@/common/script/session', () => ({ session: { hazardCredentials: () => ({ token: 't' }) } }))
vi.mock('@/common/hazard/qcqfApi', () => ({ qcqfApi: {} }))

/** Stand-in for the server: the plan and work card of one point, once they are saved. */
const onServer: { plan?: Row; work?: Row } = {}
/** Whether a save reaches the server, and whether its response is lost. */
const connection = { arrives: true, lost: false }
const save = vi.fn(async (_: string, plan: Row, work: Row) => {
  if (connection.arrives) Object.assign(onServer, { plan: { ...plan, GUID: 'p' }, work: { ...work, GUID: 'w' } })
  return connection.lost
    ? undefined
    : { Success: true, Result: { type: 1, message: '', resultdata: { a: 'p', b: 'w' } } }
})
/** Code of another point, which has documents of a colleague. */
const OTHER_CODE = '5102'
const readDocument = (name: 'plan' | 'work') => async (_: string, code: string) => ({
  Success: true,
  Result: code === OTHER_CODE ? { GUID: 'theirs' } : (onServer[name] ?? null),
})
const point = { UNIFIEDCODE: '5101', DISASTERNAME: '青龙嘴滑坡', PROVINCE: '510000' }
Object.assign(qcqfApi, {
  getJBEntity: async () => ({ Success: true, Result: point }),
  getFZYAEntity: readDocument('plan'),
  getGZKEntity: readDocument('work'),
  QCQFSaveForm: save,
})
beforeEach(() => {
  delete onServer.plan
  delete onServer.work
  Object.assign(connection, { arrives: true, lost: false })
  save.mockClear()
})

async function opened(code: string, typed: Row = {}) {
  const form = createForm(documentsForm, createDocumentsStore(code))
  await form.load('')
  Object.assign(form.record, typed)
  return form
}
const ofPoint = { 'basic.UNIFIEDCODE': '5101', 'plan.UNIFIEDCODE': '5101', 'work.PROVINCE': '510000' }

test('if a save got no response, the retry keeps what a colleague has added to the plan meanwhile', async () => {
  const form = await opened('', { ...ofPoint, 'plan.ALARMSIGNAL': '长锣', 'plan.DISASTERTIME': '2024-05-06' })
  connection.lost = true
  expect(await form.save()).toMatchObject({ ok: false, noResponse: 'sent' })
  connection.lost = false
  Object.assign(onServer.plan!, { ALARMTEL: '1381', DISASTERTIME: '2024-05-06T00:00:00' })
  onServer.work!.RISKUNIT = '中队'
  Object.assign(form.record, { 'plan.ALARMSIGNAL': '哨', 'work.RISKDUTYPHONE': '119' })
  expect(await form.save()).toMatchObject({ ok: true })
  expect(onServer.plan).toMatchObject({ ALARMSIGNAL: '哨', ALARMTEL: '1381' })
  expect(onServer.work).toMatchObject({ RISKUNIT: '中队', RISKDUTYPHONE: '119' })
})

test.each([
  ['the content differs', { 'plan.ALARMSIGNAL': '长锣' }],
  ['the user had filled in nothing', {}],
])("if %s, a colleague's documents are not mistaken for the user's own unconfirmed save", async (_, typed) => {
  const form = await opened('', { ...ofPoint, ...typed })
  Object.assign(connection, { arrives: false, lost: true })
  await form.save()
  Object.assign(onServer, { plan: { GUID: 'theirs', UNIFIEDCODE: '5101', ALARMTEL: '1381' }, work: { GUID: 'theirs' } })
  expect(await form.save()).toMatchObject({ ok: false, outdated: true })
  expect(save).toHaveBeenCalledTimes(1)
})

test("if the user chooses another point after a save without a response, a colleague's documents there stay", async () => {
  const form = await opened('', { ...ofPoint, 'plan.ALARMSIGNAL': '长锣' })
  connection.lost = true
  await form.save()
  connection.lost = false
  Object.assign(form.record, { 'basic.UNIFIEDCODE': OTHER_CODE, 'plan.UNIFIEDCODE': OTHER_CODE })
  expect(await form.save()).toMatchObject({ ok: false, outdated: true })
  expect(save).toHaveBeenCalledTimes(1)
})

test('if a colleague has deleted the documents of a point, a save does not create them again', async () => {
  const newForm = await opened('5101', { 'plan.ALARMSIGNAL': '长锣' })
  expect(await newForm.save()).toMatchObject({ ok: true })
  const form = await opened('5101', { 'plan.ALARMSIGNAL': '哨' })
  const draft = form.unsavedInput()!
  delete onServer.plan
  delete onServer.work
  for (const again of [form, await opened('5101')]) {
    if (again !== form) await again.restore(draft)
    expect(await again.save()).toMatchObject({ ok: false, message: RECORD_GONE_MESSAGE })
    expect(again.record['plan.ALARMSIGNAL']).toBe('哨')
  }
  expect(onServer).toEqual({})
})
