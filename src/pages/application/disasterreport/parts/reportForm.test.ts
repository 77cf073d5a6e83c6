import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hazardApi } from '@/common/hazard/hazardApi'
import { findAddress } from '@/common/script/addresses'
import type { Row } from '@/platform/types'
import { createForm } from '@/record/form/engine'
import { createStoreForNewDisasterReport, fieldsFromPoint, reportForm } from './reportForm'

vi.mock('@/common/script/session', () => ({
  session: { user: () => ({}), hazardCredentials: () => ({ token: 't' }) },
}))
vi.mock('@/common/hazard/hazardApi', () => ({ hazardApi: {} }))
vi.mock('@/common/script/addresses', async (original) => ({ ...(await original<object>()), findAddress: vi.fn() }))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Saves a report with this input, and returns what the server has received after 4.5 seconds. */
async function sendReport(input: Row): Promise<Row[]> {
  const reports: Row[] = []
  Object.assign(hazardApi, {
    async saveDisaster(_: string, report: Row) {
      reports.push(report)
      return { Success: true, Result: { type: 1 } }
    },
  })
  const form = createForm(reportForm, createStoreForNewDisasterReport())
  await form.load('id')
  Object.assign(form.record, input)
  const saving = form.save()
  await vi.advanceTimersByTimeAsync(4500)
  expect(await saving).toMatchObject({ ok: true })
  return reports
}

const picked = { LONGITUDE: '103.600000', LATITUDE: '31.000000' }
const found = async () => [['province', '四川省'] as [string, string]]
test.each([
  ['with the address of its position', picked, found, '四川省'],
  ['with the address that the form shows', { ...picked, HAPPENPLACE: '青龙嘴' }, found, '青龙嘴'],
  ['without an address if it has no position', {}, found, ''],
  ['after a few seconds even if the address hangs', picked, () => new Promise<undefined>(() => {}), ''],
])('a disaster report goes out %s', async (_, input, lookUp, HAPPENPLACE) => {
  vi.mocked(findAddress).mockImplementation(lookUp)
  expect(await sendReport(input)).toMatchObject([{ HAPPENPLACE }])
})

const UNIFIEDCODE = '510181010001'
const codes = { PROVINCE: '510000', CITY: '510100', COUNTY: '510181' }
test.each([
  ['the whole region', { ...codes, TOWN: '510181001', TOWNNAME: '灌口街道' }, { TOWN: '510181001', XZQH: '510181001' }],
  [
    'only the county',
    { COUNTY: '510181', COUNTYNAME: '都江堰市' },
    { COUNTYNAME: '都江堰市', TOWN: '', XZQH: '510181' },
  ],
  [
    'no county, because its city has none',
    { ...codes, COUNTY: '', CITYNAME: '成都市' },
    { COUNTY: '', XZQH: '510100', XZQHNAME: '成都市' },
  ],
  [
    'only the name of the county',
    { UNIFIEDCODE, COUNTYNAME: '都江堰市' },
    { COUNTYNAME: '都江堰市', XZQH: '510181', XZQHNAME: '都江堰市' },
  ],
])('a report is in the region of its hazard point if the list of points has %s', (_, point, fields) =>
  expect(fieldsFromPoint(point)).toMatchObject({ ...codes, ...fields }),
)

const place = { LOCATION: '奎光塔街道', LONGITUDE: '103°30′', LATITUDE: '31.06' }
const readPoint = (Result: Row | null) => async () => ({ Success: true, Result })
test.each([
  ['at the position of the point', {}, readPoint(place), ['奎光塔街道', 103.5, 31.06]],
  [
    'at the position that the user has picked',
    { ...picked, HAPPENPLACE: '青龙嘴' },
    readPoint(place),
    ['青龙嘴', 103.6, 31],
  ],
  [
    'at the position of the point if the user has added the town',
    { XZQH: '510181001' },
    readPoint({ ...place, COUNTY: '510181' }),
    ['奎光塔街道', 103.5, 31.06],
  ],
  [
    'without the position of the point if the user has corrected the region',
    { XZQH: '510182', COUNTY: '510182' },
    readPoint({ ...place, COUNTY: '510181' }),
    ['', 0, 0],
  ],
  ['without a position if the point has none', {}, readPoint({ LONGITUDE: '0', LATITUDE: null }), ['', 0, 0]],
  ['without a position if the point was deleted', {}, readPoint(null), ['', 0, 0]],
  ['after a few seconds even if the point does not load', {}, () => new Promise(() => {}), ['', 0, 0]],
])('a disaster report about a hazard point goes out %s', async (_, input, getzhddetail, sent) => {
  Object.assign(hazardApi, { getzhddetail })
  // A draft of an earlier version contains only the code of the point, and not its region.
  const [report, ...others] = await sendReport({ DISASTERCODE: UNIFIEDCODE, ...input })
  expect(report).toMatchObject({ ...codes, COUNTY: 'COUNTY' in input ? input.COUNTY : codes.COUNTY })
  expect([report!.HAPPENPLACE, report!.LONGITUDE, report!.LATITUDE]).toEqual(sent)
  expect(others).toEqual([])
})
