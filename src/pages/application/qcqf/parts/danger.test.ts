import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hazardApi } from '@/common/hazard/hazardApi'
import type { Row } from '@/platform/types'
import { createForm } from '@/record/form/engine'
import { createDangerStore, dangerForm } from './danger'

vi.mock('@/common/script/session', () => ({
  session: { user: () => ({ RealName: '何敏' }), hazardCredentials: () => ({ token: 't' }) },
}))
vi.mock('@/common/hazard/hazardApi', () => ({ hazardApi: {} }))
vi.mock('@/platform/device', () => ({
  device: { locate: async () => undefined },
  isPositionAllowed: async () => false,
}))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const position = { LONGITUDE: '103.62', LATITUDE: '31.06' }
const point = {
  Success: true,
  Result: { DISASTERNAME: '青龙嘴滑坡', LOCATION: '奎光塔街道', COUNTY: '510181', ...position },
}
test.each([
  ['with the name, place and region of its point', async () => point, ['青龙嘴滑坡', '奎光塔街道', 103.62, '510100']],
  ['after a few seconds even if the line hangs', () => new Promise(() => {}), ['', '', undefined, '510100']],
])('a danger report that was opened without a network goes out %s', async (_, readPoint, sent) => {
  const reports: Row[] = []
  Object.assign(hazardApi, {
    getzhddetail: async () => undefined,
    async saveDisaster2(_: string, report: Row) {
      reports.push(report)
      return { Success: true, Result: { type: 1 } }
    },
  })
  const form = createForm(dangerForm, createDangerStore('510181010001'))
  await form.load('id')
  Object.assign(hazardApi, { getzhddetail: readPoint })
  const saving = form.save()
  await vi.advanceTimersByTimeAsync(5000)
  expect(reports.map((one) => [one.DISASTRENAME, one.HAPPENPLACE, one.LONGITUDE, one.CITY])).toEqual([sent])
  expect(await saving).toMatchObject({ ok: true })
})

test.each([
  ['the county of its point', { COUNTY: '441422', COUNTYNAME: '大埔县' }, ['441422', '大埔县']],
  ['the city if it has no counties', { COUNTY: '', COUNTYNAME: '' }, ['441900', '东莞市']],
  ['the city if its name stands for the county', { COUNTY: null, COUNTYNAME: '东莞市' }, ['441900', '东莞市']],
])('the region of a danger report is %s', async (_, county, region) => {
  Object.assign(hazardApi, {
    getzhddetail: async () => ({ Success: true, Result: { CITY: '441900', CITYNAME: '东莞市', ...county } }),
  })
  const form = createForm(dangerForm, createDangerStore('441900010001'))
  await form.load('id')
  await vi.advanceTimersByTimeAsync(0)
  expect([form.record.XZQH, form.record.XZQHNAME]).toEqual(region)
})
