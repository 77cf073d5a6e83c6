/* Calls of the map and the monitoring pages. If the session has expired, the calls for lists, divisions and tracks
   don't open the sign-in page (`skipSessionCheck`). All other calls do. */
import type { HazardPage, HazardResult, SaveResult } from '@/common/types'
import type { Reply, Row } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { hazardGetCall, hazardPostCall } from '@/common/hazard/hazardCall'
import { responseBody200, bodyOrRefusal, endpoint } from './request'
import { session } from './session'

/**
 * Layers of the map, shown one at a time: 1 hazard points, 2 disasters and dangers, 3 rain stations, 4 monitoring
 * points.
 */
export type LayerType = 1 | 2 | 3 | 4
/**
 * Record types that can be searched around a position: 1 hazard points, 2 disasters and dangers, 3 teams, 4 experts, 5
 * supplies.
 */
export type NearbyType = 1 | 2 | 3 | 4 | 5

/** The recorded track of a walk at a monitoring point. */
export interface TrackRecord {
  GUID: string
  STARTLOCATION: string
  ENDLOCATION: string
  STARTTIME: string
  ENDTIME: string
  /** JSON text of the positions, each with `latitude` and `longitude`. */
  TRAJECTORY: string
  USERID: string
  USERNAME: string
  /** Code of the monitoring point. */
  BUSINESSGUID: string
}
/** Response body of the monitoring platform. */
export interface PlatformResult<T> {
  resultdata: T
}
export interface FlowQuery {
  deviceId: unknown
  fields: unknown
  /** Milliseconds since 1970. */
  start: number
  end: number
  no: unknown
  deviceCode: unknown
}

/** Response body, with any status. `Success` is `false` if there was no response. */
type DirectResult<T> = HazardResult<T> | undefined
type DirectPage = DirectResult<HazardPage<Row>>

const POINTS = '/api/TBL_HAZARDBASICINFOApi'
const CASES = '/api/TBL_YJZH_DANGECASEINFOApi'
const MONITORED = '/api/TBL_JC_MONITORPOINTINFO'
const STATIONS = '/api/WeatherManage/TBL_QXYB_WEATHERSTATION'
const LISTS: Record<LayerType, string> = { 1: POINTS, 2: CASES, 3: STATIONS, 4: MONITORED }
/** Operations that find records around a position. */
const AROUND: Record<Exclude<NearbyType, 1>, string> = {
  2: 'GetPageListJson',
  3: 'GetJydwDataByCircle', // teams
  4: 'GetZjkDataByCircle', // experts
  5: 'GetJywzDataByCircle', // supplies
}

const storedCredentials = () => session.hazardCredentials()
const read = <T>(r: Reply | undefined): DirectResult<T> => bodyOrRefusal(r)

const directGet = <A extends unknown[], T>(
  path: (...a: A) => string,
  keys: (...a: A) => Row,
  credentials: (...a: A) => Row,
) =>
  endpoint<A, DirectResult<T>>({
    method: 'GET',
    path,
    query: (...a) => Object.entries(keys(...a)),
    credentials,
    skipSessionCheck: true,
    reply: (r, ..._a) => read<T>(r),
  })

/** Requests a page of hazard points. Unlike the other lists, this one needs its filter in the body of the request. */
const requestHazardPoints = endpoint<
  [page: number, rows: number, sidx: string, queryJson: string, circle: object],
  DirectPage
>({
  method: 'POST',
  path: `${POINTS}/PostPageListJson`,
  data: (page, rows, sidx, queryJson, circle) => ({
    pagination: { rows, page, sidx, sord: '', records: 0, total: 0, conditionJson: '' },
    queryJson,
    condition: JSON.stringify(circle),
  }),
  credentials: storedCredentials,
  skipSessionCheck: true,
  reply: (r, ..._a) => read(r),
})
const requestList = directGet<[path: string, query: Row], HazardPage<Row>>(
  (path) => path,
  (_, query) => query,
  storedCredentials,
)

const platformCall = <A extends unknown[], T>(
  method: 'GET' | 'POST',
  operation: string,
  content: (...a: A) => Row,
): ((token: string, ...a: A) => Promise<T | undefined>) =>
  endpoint<[token: string, ...A], T | undefined>({
    method,
    path: `/api/V3.0/${operation}`,
    data: (_, ...a) => content(...a),
    credentials: (token, ..._a) => ({ token }),
    reply: (r, ..._a) => responseBody200(r),
  })

const flowDataCall = (operation: string, extraParameters: readonly string[] = []) =>
  endpoint<[token: string, query: FlowQuery & Row], PlatformResult<{ DataList?: Row[] }> | undefined>({
    method: 'GET',
    path: `/api/V3.0/FlowData/${operation}`,
    query: (_, query) =>
      ['deviceId', 'fields', 'start', 'end', 'no', 'deviceCode', ...extraParameters].map((name) => [name, query[name]]),
    credentials: (token) => ({ token, appkey: systemConfig.flowDataKey }),
    reply: (r, ..._a) => responseBody200(r),
  })

export class mapview {
  // ---- lists
  static getZHDPage(page: number, rows: number, sidx: string, filter: Row, circle: object, kind: LayerType) {
    if (kind === 1) return requestHazardPoints(page, rows, sidx, JSON.stringify(filter), circle)
    return requestList(`${LISTS[kind]}/GetPageListJson`, { page, rows, sidx, queryJson: filter, condition: circle })
  }

  /** Returns a page of the records around a position. `radius` is in degrees. */
  static getAroundPage(page: number, rows: number, radius: number, x: unknown, y: unknown, kind: NearbyType) {
    const circle = { radius, x, y }
    // This filter is not valid JSON, but the server accepts it. It finds hazard points with any name.
    if (kind === 1) return requestHazardPoints(page, rows, '', "{txt_Key:''}", circle)
    return requestList(`${CASES}/${AROUND[kind]}`, { page, rows, sidx: '', queryJson: circle })
  }

  // ---- divisions and tracks
  /** Returns the outline of an area as text in the format WKT (well-known text). */
  static getLayerData = directGet<[area: string, token: string], string>(
    (area) => `/api/AdministrativeApi/GetAreaGeometry/${encodeURIComponent(area)}`,
    () => ({}),
    (_, token) => ({ token }),
  )
  /** Lists the areas below `parent` that the user may see. '0' stands for the top level. */
  static getDistrict = directGet<[parent: string], { F_AreaCode: string; F_AreaName: string }[]>(
    (parent) => `/api/AdministrativeApi/GetAreaListJsonWithAuth/${encodeURIComponent(parent)}`,
    () => ({}),
    storedCredentials,
  )
  static saveGj = endpoint<[token: string, record: TrackRecord], DirectResult<SaveResult>>({
    method: 'POST',
    path: '/api/TBL_TRACKRECORDApi/SaveForm',
    query: () => [['keyValue', '']],
    data: (_, record) => record,
    credentials: (token) => ({ token }),
    skipSessionCheck: true,
    reply: (r, ..._a) => read(r),
  })
  /** Lists the ten newest tracks that match the filter. */
  static getGj = directGet<[token: string, filter: Row], HazardPage<TrackRecord>>(
    () => '/api/TBL_TRACKRECORDApi/GetPageListJson',
    (_, queryJson) => ({
      queryJson,
      'pagination.rows': 10,
      'pagination.page': 1,
      'pagination.sidx': 'STARTTIME',
      'pagination.sord': 'desc',
    }),
    (token) => ({ token }),
  )

  // ---- rain stations
  static getlastedData = hazardGetCall<[station: string], Row[]>(
    '/api/TBL_QXYB_WEATHERSTATION_YJApi/GetLastDataCount',
    (keyvalue) => ({ keyvalue }),
  )
  static getlastestCollection = hazardGetCall<[station: string], string>(
    '/api/TBL_QXYB_WEATHERSTATION_YJApi/GetLatestCollectionTime',
    (keyValue) => ({ keyValue }),
  )
  static getlineData = hazardGetCall<[filter: { STARTTIME: string; ENDTIME: string; ID: string }], Row[]>(
    '/api/TBL_QXYB_WEATHERSTATION_YJApi/GetRecordListJson',
    (queryJson) => ({ queryJson }),
  )

  // ---- monitoring points
  static getJCDdetail = platformCall<[monitorPointCode: string], PlatformResult<Row> | HazardResult<Row>>(
    'GET',
    'Server/GetMonitorPointDetailInfo',
    (monitorPointCode) => ({ monitorPointCode }),
  )
  static saveJCD = hazardPostCall<[point: Row]>(
    `${MONITORED}/SaveForm`,
    ({ MONITORPOINTCODE }) => ({ keyValue: MONITORPOINTCODE }),
    (point) => point,
  )
  // ---- monitoring platform
  static getSBdetail = platformCall<[rtuGuid: string], PlatformResult<Row>>(
    'GET',
    'Management_Device/GetRtuInfo',
    (rtuGuid) => ({ rtuGuid }),
  )
  static getSBlist = platformCall<[MonitorPointName: string], { rows?: Row[] }>(
    'POST',
    'Management_Device/GetListByRtu',
    (MonitorPointName) => ({
      MonitorPointName,
      PageIndex: 1,
      PageSize: 100,
      sidx: 'STATUS',
      sord: 'desc',
      AreaCode: '',
      DeviceCode: '',
      DeviceName: '',
      DeviceType: '',
      ISRALATION: '',
      ISSINGLE: '',
      IsMonitor: '',
      LabelId: '',
      MANUFACTURER: '',
      SN: '',
      Status: '',
    }),
  )
  static getWarnNotice = platformCall<[filter: Row], PlatformResult<{ rows?: Row[] }>>(
    'POST',
    'Management_Warning/GetMonitorWaringResultForManagement',
    (filter) => filter,
  )
  /** Lists the sensors of a device. */
  static getDeviceListByRtu = platformCall<[virtualkey: string], PlatformResult<Row[]>>(
    'GET',
    'Server/GetDeviceListByRtu',
    (virtualkey) => ({
      virtualkey,
    }),
  )
  static getRAINJCDATA = flowDataCall('GetRainData', ['days'])
  static getREALTIMEJCDATA = flowDataCall('GetRealTimeData')
  static getDEVICEJCDATA = flowDataCall('GetDeviceData', ['dateType', 'dataType'])

  // ---- calls that no page uses
  static getZHD = directGet<[name: string, kind: LayerType], Row[]>(
    (_, kind) => `${LISTS[kind]}/GetListJson`,
    (name, kind) => ({ queryJson: { [kind === 3 ? 'NAME' : 'DISASTERNAME']: name } }),
    storedCredentials,
  )
  static getdeviceByTime = hazardGetCall<[StartTime: string, EndTime: string, devicecode: string], Row[]>(
    '/api/MonitorpointinfoApi/GetDataByTime',
    (StartTime, EndTime, devicecode) => ({ StartTime, EndTime, devicecode }),
  )
  static getRtuList = platformCall<[filter: Row], unknown>(
    'POST',
    'Management_Device/GetDevicePageList',
    (filter) => filter,
  )
}
