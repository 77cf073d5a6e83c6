/*
 * Checks which requests `mapview` sends and what its calls return, without a server. Each call
 * goes through `apiRequest` to a stub of `fetch`, which records the request in `sent` and replies
 * with whatever `answer` builds. `sent` holds only the latest request, so read it before the next
 * call.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { mapview } from './mapview'
import { apiRequest } from './request'

vi.mock('@/static/config/systemConfig', () => ({
  settingsReady: async () => true,
  systemConfig: { baseUrl: 'http://back/', flowDataKey: 'flow-key' },
}))

let sent: { address: string; body: unknown; headers: Headers }
/**
 * A function, because the body of a `Response` can be read only once, and because a test can make
 * it throw to imitate a lost connection.
 */
let answer: () => Response
beforeEach(() => {
  apiRequest.initRequest()
  answer = () => Response.json({ Success: true })
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    sent = {
      address: decodeURIComponent(url).replace('http://back//api', ''),
      body: init.body && JSON.parse(init.body as string),
      headers: new Headers(init.headers),
    }
    return answer()
  })
  // Returns the same record for every key. Its token is the one expected when a call is given
  // none.
  vi.stubGlobal('localStorage', { getItem: () => JSON.stringify({ token: 'stored' }), setItem() {} })
})

/**
 * Shared by the rain and the real-time calls. The address expected for rain has `days` but no
 * `dateType`.
 */
const flow = { deviceId: 'd', fields: 'f', start: 1, end: 2, no: 3, deviceCode: 'c', days: 1, dateType: 0 }
const paging = { sord: '', records: 0, total: 0, conditionJson: '' }

// Each case has a title, a call, an address and, if it matters, a body. The calls are wrapped in
// functions so that they run after `beforeEach` has installed the stubs. The last argument of the
// page calls selects the kind of object: 1 for hazard points, 3 for rain stations, 5 for supplies.
test.each<[string, () => Promise<unknown>, string, unknown?]>([
  [
    'a request for rain stations sends its filter in the address',
    () => mapview.getZHDPage(2, 30, 'CODE', { STATIONMH: 'A&B#1' }, {}, 3),
    '/WeatherManage/TBL_QXYB_WEATHERSTATION/GetPageListJson?page=2&rows=30&sidx=CODE&queryJson={"STATIONMH":"A&B#1"}&condition={}',
  ],
  [
    'a request for hazard points sends its filter in the body',
    () => mapview.getZHDPage(1, 30, '', { txt_Key: '' }, {}, 1),
    '/TBL_HAZARDBASICINFOApi/PostPageListJson',
    { pagination: { rows: 30, page: 1, sidx: '', ...paging }, queryJson: '{"txt_Key":""}', condition: '{}' },
  ],
  [
    'a search for hazard points around a position sends a filter that is not JSON',
    () => mapview.getAroundPage(1, 30, 0.1, '103', '31', 1),
    '/TBL_HAZARDBASICINFOApi/PostPageListJson',
    {
      pagination: { rows: 30, page: 1, sidx: '', ...paging },
      queryJson: "{txt_Key:''}",
      condition: '{"radius":0.1,"x":"103","y":"31"}',
    },
  ],
  [
    'a search for supplies around a position sends only the circle',
    () => mapview.getAroundPage(1, 30, 0.1, '103', '31', 5),
    '/TBL_YJZH_DANGECASEINFOApi/GetJywzDataByCircle?page=1&rows=30&sidx=&queryJson={"radius":0.1,"x":"103","y":"31"}',
  ],
  [
    'a request for tracks asks for the newest track first',
    () => mapview.getGj('t', { BUSINESSGUID: 'p' }),
    '/TBL_TRACKRECORDApi/GetPageListJson?queryJson={"BUSINESSGUID":"p"}&pagination.rows=10&pagination.page=1&pagination.sidx=STARTTIME&pagination.sord=desc',
  ],
  [
    'a monitoring point is saved with its code as the key',
    () => mapview.saveJCD('t', { MONITORPOINTCODE: 'p', OTHER: 1 }),
    '/TBL_JC_MONITORPOINTINFO/SaveForm?keyValue=p',
    { MONITORPOINTCODE: 'p', OTHER: 1 },
  ],
  [
    'a request for rain data sends the number of days',
    () => mapview.getRAINJCDATA('t', flow),
    '/V3.0/FlowData/GetRainData?deviceId=d&fields=f&start=1&end=2&no=3&deviceCode=c&days=1',
  ],
])('%s', async (_, call, address, body) => {
  await call()
  // The address must match in full. The body is compared only if the case gives one.
  expect(sent).toMatchObject({ address, ...(body ? { body } : {}) })
})

test('if the server sends an error, a list call returns the response body, and a monitoring call returns `undefined`', async () => {
  answer = () => Response.json({ Success: false, Message: 'no' }, { status: 500 })
  expect(await mapview.getDistrict('0')).toEqual({ Success: false, Message: 'no' })
  expect(sent.headers.get('Authorization')).toBe('stored')
  expect(await mapview.getJCDdetail('t', 'p')).toBeUndefined()
  answer = () => {
    throw new TypeError('Failed to fetch')
  }
  // Without a response there is no body to return, but the list call still resolves, with
  // `Success: false`.
  expect((await mapview.getDistrict('0'))?.Success).toBe(false)
  await mapview.getREALTIMEJCDATA('t', flow)
  // `sent` is filled before `answer` throws, so the headers of the failed request can be checked.
  // This call sends the configured key as well as the caller's token.
  expect([sent.headers.get('appkey'), sent.headers.get('Authorization')]).toEqual(['flow-key', 't'])
})
