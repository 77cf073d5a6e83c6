import { beforeEach, expect, test, vi } from 'vitest'
import { qcqfApi } from '@/common/hazard/qcqfApi'
import type { Row } from '@/platform/types'
import { createForm } from '@/record/form/engine'
import { RECORD_GONE } from '@/record/form/saving'
import { documents, documentsStore } from './documents'

vi.mock('@/common/script/session', () => ({ session: { hazard: () => ({ token: 't' }) } }))
vi.mock('@/common/hazard/qcqfApi', () => ({ qcqfApi: {} }))

/** The server: one point, with its plan and work card as far as they are there. */
const there: { plan?: Row; work?: Row } = {}
const answers = { arrives: true, lost: false }
const save = vi.fn(async (_: string, plan: Row, work: Row) => {
  if (answers.arrives) Object.assign(there, { plan: { ...plan, GUID: 'p' }, work: { ...work, GUID: 'w' } })
  return answers.lost ? undefined : { Success: true, Result: { type: 1, message: '', resultdata: { a: 'p', b: 'w' } } }
})
const point = { UNIFIEDCODE: '5101', DISASTERNAME: '青龙嘴滑坡', PROVINCE: '510000' }
Object.assign(qcqfApi, {
  getJBEntity: async () => ({ Success: true, Result: point }),
  getFZYAEntity: async () => ({ Success: true, Result: there.plan ?? null }),
  getGZKEntity: async () => ({ Success: true, Result: there.work ?? null }),
  QCQFSaveForm: save,
})
beforeEach(() => {
  delete there.plan
  delete there.work
  Object.assign(answers, { arrives: true, lost: false })
  save.mockClear()
})

async function opened(code: string, typed: Row = {}) {
  const form = createForm(documents, documentsStore(code))
  await form.load('')
  Object.assign(form.record, typed)
  return form
}
const ofPoint = { 'basic.UNIFIEDCODE': '5101', 'plan.UNIFIEDCODE': '5101', 'work.PROVINCE': '510000' }

test('a new plan whose answer was lost keeps what the office has added since', async () => {
  const form = await opened('', { ...ofPoint, 'plan.ALARMSIGNAL': '长锣', 'plan.DISASTERTIME': '2024-05-06' })
  answers.lost = true
  expect(await form.save()).toMatchObject({ ok: false, silence: 'sent' })
  answers.lost = false
  Object.assign(there.plan!, { ALARMTEL: '1381', DISASTERTIME: '2024-05-06T00:00:00' })
  there.work!.RISKUNIT = '中队'
  Object.assign(form.record, { 'plan.ALARMSIGNAL': '哨', 'work.RISKDUTYPHONE': '119' })
  expect(await form.save()).toMatchObject({ ok: true })
  expect(there.plan).toMatchObject({ ALARMSIGNAL: '哨', ALARMTEL: '1381' })
  expect(there.work).toMatchObject({ RISKUNIT: '中队', RISKDUTYPHONE: '119' })
})

test.each([
  ['something else', { 'plan.ALARMSIGNAL': '长锣' }],
  ['something, where nothing was written here', {}],
])("a colleague who wrote %s is not taken for one's own try that never arrived", async (_, typed) => {
  const form = await opened('', { ...ofPoint, ...typed })
  Object.assign(answers, { arrives: false, lost: true })
  await form.save()
  Object.assign(there, { plan: { GUID: 'theirs', UNIFIEDCODE: '5101', ALARMTEL: '1381' }, work: { GUID: 'theirs' } })
  expect(await form.save()).toMatchObject({ ok: false, overtaken: true })
  expect(save).toHaveBeenCalledTimes(1)
})

test('what a colleague has deleted is not made anew, also out of a draft; what never was there is made', async () => {
  const fresh = await opened('5101', { 'plan.ALARMSIGNAL': '长锣' })
  expect(await fresh.save()).toMatchObject({ ok: true })
  const form = await opened('5101', { 'plan.ALARMSIGNAL': '哨' })
  const draft = form.typedSoFar()!
  delete there.plan
  delete there.work
  for (const again of [form, await opened('5101')]) {
    if (again !== form) await again.restore(draft)
    expect(await again.save()).toMatchObject({ ok: false, message: RECORD_GONE })
    expect(again.record['plan.ALARMSIGNAL']).toBe('哨')
  }
  expect(there).toEqual({})
})
