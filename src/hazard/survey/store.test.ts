import { expect, test, vi } from 'vitest'
import { readServerRecord, saveOnServer } from '../records'
import type { Row } from '@/platform/types'
import { createForm } from '@/record/form/engine'
import { answered } from '@/record/form/store'
import { landslip } from '../forms/landslip'
import { openedByPage } from './opening'
import { PLACES, withCode } from './place'
import { surveyStore } from './store'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
vi.mock('../records', async (original) => ({
  ...(await original<object>()),
  readServerRecord: vi.fn(),
  saveOnServer: vi.fn(),
}))

test('a code of the wrong county that has arrived unheard can be taken back', async () => {
  const region = (COUNTY: string, COUNTYNAME: string) => ({ UNIFIEDCODE: `${COUNTY}010901`, COUNTY, COUNTYNAME })
  const right = region('510181', '都江堰市')
  const place = { COUNTYCODE: '510181', DISTRICTCODE: '510181', LOCATION: '都江堰市' }
  let there: Row = { ...right, ...place, F_DCXMID: 'k', SJLY: '3', SJLYID: 'k' }
  let isLost = true
  vi.mocked(readServerRecord).mockImplementation(async () => ({ record: { ...there } as never, mediaKey: 'k' }))
  vi.mocked(saveOnServer).mockImplementation(async (_kind, _family, _key, body) => {
    there = body
    return isLost ? answered(undefined) : { ok: true, keys: ['k'] }
  })
  const opening = openedByPage({ sjly: '3', sjlyid: 'k', UNIFIEDCODE: right.UNIFIEDCODE }, true)
  const form = createForm({ ...landslip, together: PLACES }, surveyStore(landslip, opening, true))
  await form.load('')
  Object.assign(form.record, withCode(form.record, region('510182', '彭州市')))
  await form.save()
  isLost = false
  Object.assign(form.record, withCode(form.record, right))
  expect(await form.save()).toMatchObject({ ok: true })
  expect(there).toMatchObject({ ...right, ...place })
})
