/*
 * Runs one server for the whole test file and checks, over real HTTP, the answers for map lists,
 * county bubbles, visible areas and sensor readings. The setup opens a session for two accounts
 * and keeps their tokens, which `ask` needs for every request, so it must finish before the first
 * test. The tests share the server's store, and the county test leaves its last changed position
 * in it, so their order can matter.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { openSession } from '../client'
import { demoPassword } from '../seed/accounts'
import { createServer, type StandIn } from '../server'
import { settings } from '../settings'
import type { Rec } from '../store'

let server: StandIn
const tokens: Record<string, string> = {}
beforeAll(async () => {
  server = await createServer()
  for (const who of ['diaocha', 'shiji'])
    tokens[who] = ((await openSession(server.origin, who, demoPassword)).userInfo as Rec).token
})
afterAll(() => server.close())

/**
 * A truthy `body` makes the request a POST; without one it is a GET. Query values that are objects
 * become JSON text, and entries in `headers` replace the default ones of the same name.
 */
async function ask(path: string, query: Rec = {}, body?: unknown, who = 'diaocha', headers = {}): Promise<Rec> {
  const text = (value: unknown) => (typeof value === 'object' ? JSON.stringify(value) : String(value))
  const pairs = Object.entries(query).map(([key, value]): [string, string] => [key, text(value)])
  const reply = await fetch(`${server.origin}//api/${path}?${new URLSearchParams(pairs)}`, {
    method: body ? 'POST' : 'GET',
    headers: { authorization: tokens[who], 'content-type': 'application/json', ...headers },
    body: body ? JSON.stringify(body) : undefined,
  })
  return (await reply.json()) as Rec
}

it('the records of map layers can be filtered, and hazard points can be read page by page', async () => {
  const list = async (path: string, queryJson: Rec) =>
    (await ask(`${path}/GetPageListJson`, { page: 1, rows: 30, sidx: '', queryJson, condition: {} })).Result
  const cases = await list('TBL_YJZH_DANGECASEINFOApi', { keyword: '', ALARMLEVEL: 3, DISASTRETYPE: '' })
  expect(new Set(cases.rows.map((r: Rec) => r.ALARMLEVEL))).toEqual(new Set(['3', 'B']))
  const stations = await list('WeatherManage/TBL_QXYB_WEATHERSTATION', { STATIONMH: '', LEVEL: '4', COUNTY: '' })
  expect(stations.records).toBe(12)
  expect((await list('TBL_JC_MONITORPOINTINFO', { MONITORPOINTNAME: '没有' })).records).toBe(0)
  expect((await list('TBL_YJZH_TRACKRECORDAPI', { USERID: 'of a colleague' })).records).toBe(0)
  // This `queryJson` has an unquoted key and single quotes, which `JSON.parse` rejects, so the
  // test also covers the looser notation that `parseFilter` has to accept.
  const points = await ask('TBL_HAZARDBASICINFOApi/PostPageListJson', undefined, {
    pagination: { page: 2, rows: 30, sidx: 'SURVEYTIME' },
    queryJson: "{txt_Key:''}",
    condition: JSON.stringify({ radius: 0.1, x: 103.62, y: 31.06 }),
  })
  expect(points.Result).toMatchObject({ page: 2, total: 2 })
  expect(points.Result.records).toBeLessThan(60)
})

it('if one hazard point has a wrong position, the bubble of its county stays at the same place on the map', async () => {
  const county = async () =>
    (await ask('TBL_HAZARDBASICINFOApi/GetAreaClusterDataInfoForQuery', {}, { queryJson: '{"COUNTY":"510181"}' }))
      .Result.resultdata.CountryData
  const [point] = server.store.rows('HAZARDBASICINFO')
  // 103°37′12″ is 103 + 37/60 + 12/3600 = 103.62, so the first pair is correct. A longitude of
  // 13.62 would pull a plain mean of 46 points about 2 degrees west, far outside the 0.05 that
  // `closeTo` allows. The swapped pair is not counted at all, which leaves 45.
  for (const [LONGITUDE, LATITUDE, dataCount] of [
    ['103°37′12″', '31°03′36″', 46],
    ['13.62', '31.06', 46],
    ['31.06', '103.62', 45],
  ]) {
    Object.assign(point, { LONGITUDE, LATITUDE })
    expect(await county()).toEqual([{ location: [expect.closeTo(103.62, 1), expect.closeTo(31.06, 1)], dataCount }])
  }
})

it('a user sees only their own area, its parts, and the areas that contain it', async () => {
  const areas = async (who: string, parent: string) =>
    (await ask(`AdministrativeApi/GetAreaListJsonWithAuth/${parent}`, {}, undefined, who)).Result.map(
      (a: Rec) => a.F_AreaCode,
    )
  expect(await areas('diaocha', '0')).toEqual(['510000'])
  expect(await areas('diaocha', '510100')).toEqual(['510181'])
  expect((await areas('shiji', '510100')).length).toBeGreaterThan(10)
})

it('if a request does not contain the app key, it gets no sensor readings', async () => {
  const devices = await ask('V3.0/Management_Device/GetListByRtu', {}, { PageIndex: 1, PageSize: 100 })
  const first = devices.rows.find((d: Rec) => d.DEVICETYPE === '05')
  const sensors = (await ask('V3.0/Server/GetDeviceListByRtu', { virtualkey: first.GUID })).resultdata
  expect(sensors.map((s: Rec) => s.DeviceTypeCode)).toEqual(['05', '07', '30', '01'])
  // This is midnight UTC at the start of today. The range begins six days earlier, and the route
  // extends its end with `endOfDay`.
  const end = Date.parse(new Date().toISOString().slice(0, 10))
  const query = { deviceCode: sensors[0].DeviceCode, start: end - 6 * 86_400_000, end }
  const read = (headers: object) => ask('V3.0/FlowData/GetRealTimeData', query, undefined, 'diaocha', headers)
  // The refusal holds just a message, so `resultdata` is missing.
  expect((await read({})).resultdata).toBeUndefined()
  const { DataList } = (await read({ appkey: settings.flowDataKey })).resultdata
  expect(DataList.length).toBeGreaterThan(100)
  expect(DataList.some((r: Rec) => r.value === '')).toBe(true)
})
