/* Calls for the installation and inspection of devices, step by step. No page of this app uses them. */
import { responseBody200, toCallResult, endpoint, type CallResult } from '@/common/script/request'
import type { MediaBindingDto } from '@/common/script/constructionentry'
import type { Credentials, UserInfo } from '@/common/types'
import { storage } from '@/platform/storage'
import type { Row } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'

/**
 * Turns short descriptions of server requests into functions that send them. Workflow calls that
 * need just a token are built by `device`, mostly through `read` for GET and `save` for POST;
 * calls to the media server, or with another argument order, use `endpoint` directly. The caller's
 * arguments pass through small builders that shape the request, and the answer passes through
 * `toCallResult` or, for two media calls, `responseBody200`. The builders keep no state of their
 * own, but two of them read the configuration or the stored user at the moment of the call.
 */
const LIST_FAILED = '施工录入列表获取失败！'
type Path<A extends unknown[]> = string | ((...a: A) => string)

/**
 * Returns a function that sends one call of the device workflow. The function takes the token and then its own
 * arguments, which it passes to `path`, `data` and `address`.
 */
function device<A extends unknown[]>(
  method: 'GET' | 'POST',
  path: Path<A>,
  data?: (...a: A) => unknown,
  failText?: string,
  address?: (...a: A) => [string, unknown][],
) {
  // `endpoint` hands the full argument list, token first, to every builder. The wrappers below
  // drop the token, so that `path`, `data` and `address` see their own arguments alone. A missing
  // `data` or `address` stays undefined instead of becoming a function.
  return endpoint<[token: string, ...A], CallResult>({
    method,
    path: typeof path === 'string' ? path : (_, ...a) => path(...a),
    data: data && ((_, ...a) => data(...a)),
    query: address && ((_, ...a) => address(...a)),
    credentials: (token, ..._rest) => ({ token }),
    reply: (r, ..._a) => toCallResult(failText)(r),
  })
}
/**
 * `failText` comes last, so a call without data that needs its own text must pass undefined for
 * `data`, as `getDeviceType` does.
 */
const read = <A extends unknown[]>(path: Path<A>, data?: (...a: A) => unknown, failText = LIST_FAILED) =>
  device('GET', path, data, failText)
const save = <A extends unknown[]>(path: Path<A>, data: (...a: A) => unknown) => device('POST', path, data)

/**
 * The parameter names become the request's field names, so renaming a parameter changes the
 * request.
 */
const pointOfProject = (MonitorPointCode: string, projectId: string) => ({ MonitorPointCode, projectId })
const asGiven = (body: Row) => body
/**
 * Copies just the named fields, so extra fields of a form record are not sent. A name the record
 * lacks is kept with the value undefined: `pick('id', 'desc2')({ id: '7', x: 1 })` gives `{ id:
 * '7', desc2: undefined }`.
 */
const pick =
  (...names: string[]) =>
  (rec: Row) =>
    Object.fromEntries(names.map((name) => [name, rec[name]]))

export class deviceCalls {
  static GetIDS = endpoint<[credentials: Credentials], unknown>({
    method: 'GET',
    server: 'media',
    path: '/api/FileNode/getChildNodeByMark',
    // As a function, this reads the configuration at each call and not when the class is loaded.
    // `recursion` is the text 'false', not a boolean.
    data: () => ({ nodeIdentification: systemConfig.nisjbrhc, recursion: 'false' }),
    credentials: (credentials) => credentials,
    reply: responseBody200,
  })
  static GetAddress = endpoint<[token: string, fileKey: string], { originalFileAddress: string } | undefined>({
    method: 'GET',
    server: 'media',
    path: '/api/Fileimageinfo/GetAddress',
    data: (_, guid) => ({ guid }),
    credentials: (token) => ({ token }),
    reply: responseBody200,
  })
  static getList = endpoint<[page: number, size: number, token: string, phase: string, keyword: string], CallResult>({
    method: 'GET',
    path: '/api/ProjectApp/GetProectFillData',
    // The dotted keys are flat field names, not nested objects. The token is the third argument
    // here, so the builder skips that position.
    data: (page, size, _, phase, keyword) => ({
      'pageModel.pageIndex': page,
      'pageModel.pageSize': size,
      phase,
      keywrod: keyword,
    }),
    credentials: (_page, _size, token) => ({ token }),
    reply: toCallResult(LIST_FAILED),
  })
  static getPhaseDetail = read('/api/ProjectApp/GetDisasterPhase', (phase_id: string) => ({ phase_id }))
  static saveStep1Data = save(
    '/api/ProjectApp/SavePhase1Step1',
    pick('phase_id', 'plan_start_time', 'plan_end_time', 'explain'),
  )
  static getDevice = read('/api/ProjectApp/GetPhase1Step2', pointOfProject, '设备列表获取失败！')
  static getDeviceType = read('/api/V3.0/Management_Device/GetDeviceTypeList', undefined, '设备类型获取失败！')
  /**
   * The id goes out twice: encoded in the path and unchanged in the body. An id 'a/b' becomes
   * 'a%2Fb' in the path, which keeps it one path segment.
   */
  static getdeleteDevice = save(
    (id: string) => `/api/ProjectApp/DeletePhase1Step2/${encodeURIComponent(id)}`,
    (id: string) => ({ id }),
  )
  /**
   * A new device has no id and sends ''. The picked names leave out `id`, because picking it would
   * overwrite this default with undefined.
   */
  static getSaveSetp2 = save('/api/ProjectApp/SavePhase1Step2', (rec: Row) => ({
    id: rec.id ?? '',
    ...pick('disaster_id', 'lon1', 'lat1', 'device_type_name', 'device_name', 'pd_id', 'sonsorinfo')(rec),
  }))
  static getAddBusinessInfoOne = endpoint<[credentials: Credentials, assignment: MediaBindingDto], CallResult>({
    method: 'POST',
    server: 'media',
    path: '/api/Businessinfo/AddBusinessInfo',
    data: (_, assignment) => assignment,
    credentials: (credentials) => credentials,
    reply: toCallResult(),
  })
  static getMediaList = endpoint<[token: string, nodeKey: string, ownerKey: string], CallResult>({
    method: 'GET',
    server: 'media',
    path: '/api/Fileimageinfo/GetListFileByGuid',
    data: (_, nodeID, belongID) => ({ nodeID, belongID }),
    credentials: (token) => ({ token }),
    reply: toCallResult(),
  })
  static SelectDeviceList = read('/api/ProjectApp/GetPhase2DeviceStates', pointOfProject)
  static getBasicDetail = read((id: string) => `/api/ProjectApp/GetDevicePhase/${encodeURIComponent(id)}`)
  static saveStepBasicData = save('/api/ProjectApp/SavePhase2Step1', pick('id', 'desc2', 'startdate2', 'enddate2'))
  static Selectdev = read('/api/ProjectApp/GetPhase3DeviceStates', pointOfProject)
  static Selectfence = read('/api/ProjectApp/GetPhase4DeviceStates', pointOfProject)
  /**
   * The argument order differs from `pointOfProject`: phase, then project, then point code. All
   * three are strings, so the compiler does not notice a swap.
   */
  static gettklistCheck = read(
    '/api/ProjectApp/GetPhase1Step3',
    (phase: string, projectId: string, MonitorPointCode: string) => ({ projectId, MonitorPointCode, phase }),
  )
  /**
   * Both builders receive the same arguments; the path uses the id and the data uses the phase.
   */
  static getCheck = read(
    (id: string, _phase: string) => `/api/ProjectApp/GetPhaseStep3/${encodeURIComponent(id)}`,
    (_id, phase) => ({ phase }),
  )
  static getSavejbxxDevice = save(
    '/api/ProjectApp/SavePhase3Step1',
    pick('id', 'desc3', 'startdate3', 'enddate3', 'SN', 'device_id', 'lon3', 'lat3'),
  )
  /**
   * Without a stored user the empty object stands in, so `userId` is undefined and the call does
   * not throw.
   */
  static getSN = read('/api/V3.0/Device/GetManufactureDeviceByUserId', (sn: string) => ({
    userId: (storage.get<UserInfo>('userInfo') || {}).userId,
    sn,
  }))
  static saveCheckStep3 = save('/api/ProjectApp/SavePhase1Step3', asGiven)
  static saveStepFenceData = save('/api/ProjectApp/SavePhase4Step1', pick('id', 'desc4', 'startdate4', 'enddate4'))
  static getSaveBisChec = save('/api/ProjectApp/SavePhase2Step3', asGiven)
  static getSaveDecChec = save('/api/ProjectApp/SavePhase3Step3', asGiven)
  static getSaveFenChec = save('/api/ProjectApp/SavePhase4Step3', asGiven)
  static getSaveRelated = read(
    '/api/V3.0/Device/UpdateDeviceInfoBySn',
    pick('sn', 'longitude', 'latitude', 'monitorpointcode'),
  )
  static getSonsorsList = read('/api/ProjectApp/GetPhase3Sonsors', (device_id: string) => ({ device_id }))
  static getSaveSonsors = save('/api/ProjectApp/SaveSonsorInfo', asGiven)
  /**
   * Uses `device` directly, because `save` requires a data builder and takes no failure text.
   */
  static deleteSonsors = device(
    'POST',
    (id: string) => `/api/ProjectApp/DeleteSonsor/${encodeURIComponent(id)}`,
    undefined,
    '删除失败！',
  )
  /**
   * The device id travels in the query of the address, and the call defines no data.
   */
  static getAllDelete = device(
    'POST',
    '/api/ProjectApp/DeleteSonsorByDeviceId',
    undefined,
    '删除失败！',
    (deviceId: string) => [['device_id', deviceId]],
  )
  static getDevCheckList = read(
    '/api/ProjectApp/GetPhase3Step3',
    (device_id: string, projectId: string, phase: string) => ({ device_id, projectId, phase }),
  )
  static saveCheckdeviceStep3 = save('/api/ProjectApp/SavePhase3Step3', asGiven)
  static getArea = read('/api/AdministrativeApi/GetAreaListJson/0')
}
