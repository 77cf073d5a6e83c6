import { expect, test, vi } from 'vitest'
import { screenApi } from '@/common/hazard/screenApi'
import { regionCodeApi } from '@/common/script/regionCodeApi'
import type { Row } from '@/platform/types'
import { createForm } from '@/record/form/engine'
import { bgScreen } from './declarationForms'
import { createDeclarationStore } from './declarationStore'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: { mapCenter: [103.6, 31] } }))
vi.mock('@/common/script/hazardToken', () => ({ hazardToken: () => 't' }))
vi.mock('@/common/hazard/screenApi', () => ({
  screenApi: { GetYHDFormJson: vi.fn(), GetFormData: vi.fn(), SaveByXPC: vi.fn() },
}))

const survey = { UNIFIEDCODE: 'c', THREATENPEOPLE: '8', SCALE: '300', LONGITUDE: '103.5', LATITUDE: '31.1' }
const reply = (Result: Row | null) => ({ Success: true, Result }) as never
test.each([
  ['keeps what a colleague has corrected', { ...survey, SCALE: '900' }, { THREATENPEOPLE: '12', SCALE: '900' }],
  ['keeps the value of the user in a conflict', { ...survey, THREATENPEOPLE: '30' }, { THREATENPEOPLE: '12' }],
  [
    'takes over a corrected position in all its fields',
    { ...survey, LONGITUDE: '103.25' },
    { LONGITUDE: '103.25', orzLongitude: { degree: 103, minute: 15, second: 0 } },
  ],
  ['stays complete if the point has been deleted', null, { THREATENPEOPLE: '12', SCALE: '300', LATITUDE: '31.1' }],
])('a declaration that was begun with an earlier version of the survey %s', async (_, latest, saved) => {
  const point = { UNIFIEDCODE: 'c', DISASTERTYPE: '滑坡', DISASTERUNITNAME: '', DECLAREID: '' }
  const store = createDeclarationStore(bgScreen, point, '', () => '', vi.fn())
  const form = createForm(bgScreen, store)
  vi.mocked(screenApi.GetYHDFormJson).mockResolvedValue(reply(survey))
  await form.load('g')
  form.record.THREATENPEOPLE = '12'

  vi.mocked(screenApi.GetYHDFormJson).mockResolvedValueOnce(undefined)
  expect(await form.save()).toMatchObject({ ok: false, noResponse: 'unsent' })
  vi.mocked(screenApi.GetYHDFormJson).mockResolvedValue(reply(latest))
  vi.mocked(screenApi.SaveByXPC).mockResolvedValue(reply({ type: 1, resultdata: 'g' }))
  expect(await form.save()).toMatchObject({ ok: true })
  const sent = vi.mocked(screenApi.SaveByXPC).mock.lastCall![1]
  expect(sent).toMatchObject(saved)
  // If a later part of the patrol can't be saved, the form stays open.
  expect(form.record).toMatchObject({ SCALE: sent.SCALE, LONGITUDE: sent.LONGITUDE })
  expect(form.unsavedFields()).toEqual({})
})

test.each([
  ['is free', 0, {}, { ok: true }],
  ['is already in this declaration', 1, { UNIFIEDCODE: 'new' }, { ok: true }],
  ['was declared by a colleague meanwhile', 1, {}, { message: expect.stringContaining('已被其他') }],
])('in a saved patrol, the user can give the point another code if it %s', async (_, count, changes, outcome) => {
  vi.spyOn(regionCodeApi, 'IsRepeatedUNIFIEDCODE').mockResolvedValue(reply(count as never))
  vi.mocked(screenApi.GetFormData).mockResolvedValue(reply({ ...survey, GUID: 'g' }))
  vi.mocked(screenApi.SaveByXPC).mockResolvedValue(reply({ type: 1, resultdata: 'g' }))
  const point = { UNIFIEDCODE: 'c', DISASTERTYPE: '滑坡', DISASTERUNITNAME: '', DECLAREID: 'g' }
  const form = createForm(
    bgScreen,
    createDeclarationStore(bgScreen, point, '', () => '', vi.fn()),
  )
  await form.load('g')
  form.record.UNIFIEDCODE = 'new'
  vi.mocked(screenApi.GetFormData).mockResolvedValue(reply({ ...survey, GUID: 'g', ...changes }))
  expect(await form.save()).toMatchObject(outcome)
})
