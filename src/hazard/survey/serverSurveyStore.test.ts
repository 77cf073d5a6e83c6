import { expect, test, vi } from 'vitest'
import { findOwnSurveyOnServer, readSurveyFromServer, saveSurveyOnServer } from '../records'
import type { Row } from '@/platform/types'
import { createForm } from '@/record/form/engine'
import { outcomeOf } from '@/record/form/store'
import { landslipForm } from '../forms/landslip'
import { sourceAndTargetForEmbedded, sourceAndTargetForPage } from './surveyRecords'
import { PLACE_FIELD_GROUPS, fieldsForNewUnifiedCode } from './placeFields'
import { createServerSurveyStore } from './serverSurveyStore'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
vi.mock('../records', async (original) => ({
  ...(await original<object>()),
  findOwnSurveyOnServer: vi.fn(),
  readSurveyFromServer: vi.fn(),
  saveSurveyOnServer: vi.fn(),
}))

test('if a save with a wrong county got no response, the user can still correct the county', async () => {
  const region = (COUNTY: string, COUNTYNAME: string) => ({ UNIFIEDCODE: `${COUNTY}010901`, COUNTY, COUNTYNAME })
  const right = region('510181', '都江堰市')
  const place = { COUNTYCODE: '510181', DISTRICTCODE: '510181', LOCATION: '都江堰市' }
  let onServer: Row = { ...right, ...place, F_DCXMID: 'k', SJLY: '3', SJLYID: 'k' }
  let isLost = true
  vi.mocked(readSurveyFromServer).mockImplementation(async () => ({ record: { ...onServer } as never, mediaKey: 'k' }))
  vi.mocked(saveSurveyOnServer).mockImplementation(async (_kind, _family, _key, body) => {
    onServer = body
    return isLost ? outcomeOf(undefined) : { ok: true, keys: ['k'] }
  })
  const opening = sourceAndTargetForPage({ sjly: '3', sjlyid: 'k', UNIFIEDCODE: right.UNIFIEDCODE }, true)
  const form = createForm(
    { ...landslipForm, fieldGroups: PLACE_FIELD_GROUPS },
    createServerSurveyStore(landslipForm, opening),
  )
  await form.load('')
  Object.assign(form.record, fieldsForNewUnifiedCode(form.record, region('510182', '彭州市')))
  await form.save()
  isLost = false
  Object.assign(form.record, fieldsForNewUnifiedCode(form.record, right))
  expect(await form.save()).toMatchObject({ ok: true })
  expect(onServer).toMatchObject({ ...right, ...place })
})

test.each([
  ['', 'k'],
  [', even if the server returned no key', ''],
])('the second save of a new survey keeps the changes of a colleague%s', async (_, named) => {
  let stored: Row = {}
  vi.mocked(saveSurveyOnServer).mockImplementation(async (_kind, _family, _key, body) => {
    stored = { ...body, F_DCXMID: 'k' }
    return { ok: true, keys: [named] }
  })
  vi.mocked(findOwnSurveyOnServer).mockImplementation(async () => ({ key: 'k', record: { ...stored } }))
  const form = createForm(
    landslipForm,
    createServerSurveyStore(landslipForm, sourceAndTargetForPage({ PROJECTID: 'p' }, true)),
  )
  await form.load('g')
  Object.assign(form.record, { UNIFIEDCODE: '510181010901', VILLAGE: '一村' })
  await form.save()
  stored.TEAM = '三组'
  form.record.VILLAGE = '二村'
  expect(await form.save()).toMatchObject({ ok: true, added: false })
  expect(stored).toMatchObject({ VILLAGE: '二村', TEAM: '三组' })
  // The second save changes the same record, and does not create a second record.
  expect(vi.mocked(saveSurveyOnServer).mock.lastCall![2]).toBe('k')
})

test('the survey of a new declaration keeps what colleagues correct, first in the survey of the point', async () => {
  const point: Row = { GUID: 'p', UNIFIEDCODE: 'c', VILLAGE: '一村', TEAM: '一组' }
  let isPointDeleted = false
  let declared: Row = {}
  vi.mocked(readSurveyFromServer).mockImplementation(async (_kind, { sjly }) => {
    const record = sjly === '2' ? declared : isPointDeleted ? undefined : point
    return { record: record && ({ ...record } as never), mediaKey: '' }
  })
  vi.mocked(saveSurveyOnServer).mockImplementation(async (_kind, _family, key, body) => {
    declared = body
    return { ok: true, keys: [key] }
  })
  async function openPatrol() {
    const sourceAndTarget = sourceAndTargetForEmbedded({ UNIFIEDCODE: 'c', origin: 'st' }, true)
    const keys = () => ({ DECLAREID: 'd', ZhdGuid: 'z' })
    const form = createForm(landslipForm, createServerSurveyStore(landslipForm, sourceAndTarget, keys))
    await form.load('')
    form.record.VILLAGE = '二村'
    return form
  }
  const form = await openPatrol()
  point.TEAM = '二组'
  await form.save()
  expect(declared).toMatchObject({ GUID: 'z', SJLYID: 'd', VILLAGE: '二村', TEAM: '二组' })
  // The next save of the page must not change the village back to that of the point.
  declared.TEAM = '三组'
  form.record.REMARK = '已核实'
  await form.save()
  expect(declared).toMatchObject({ GUID: 'z', VILLAGE: '二村', TEAM: '三组', REMARK: '已核实' })

  const lateForm = await openPatrol()
  isPointDeleted = true
  expect(await lateForm.save()).toMatchObject({ ok: true })
  expect(declared).toMatchObject({ VILLAGE: '二村', TEAM: '二组' })
})
