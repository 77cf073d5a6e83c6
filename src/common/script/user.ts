import type { ApiResult, Credentials, HazardPage, HazardResult, SaveResult, TrainingPage } from '@/common/types'
import type { Row } from '@/platform/types'
import type { IdentityCheck } from './register'
import { body, body200, endpoint } from './request'

/** Profile of a trainee; fields that no screen shows travel back unchanged. */
export interface temuserinfo extends Row {
  realName?: string
  picturePath?: string
  /** "1" female, anything else male */
  gender?: string
  cellNumber?: string
  idType?: string
  identityNumber?: string
}
/** Profile of an examiner. */
export interface kpyInfo extends Row {
  account?: string
  userId?: string
  name?: string
  picturePath?: string
  /** "0" in post, "1" left */
  status?: string
}
export interface DictionaryItem {
  dictKey: string
  dictValue: string
}
/** Row lists of a download, by the name of their kind. */
export type DataSet = Record<string, Row[]>

const nothing = () => undefined

/** Training side: the caller's credentials, the body whatever the status. */
function training<T, D = Row>(
  method: 'GET' | 'POST',
  path: string,
  data: (data: D) => unknown = (data) => data,
  address?: (data: D) => [string, unknown][],
) {
  return endpoint<[as: Credentials, data: D], ApiResult<T> | undefined>({
    method,
    path,
    address: address && ((_, data) => address(data)),
    data: (_, d) => data(d),
    as: (as) => as,
    reply: body,
  })
}

/** Hazard side: a token only, the body for status 200. */
const hazard = <A extends unknown[], T>(
  method: 'GET' | 'POST',
  path: string,
  token: (...a: A) => string,
  rest: { address?: (...a: A) => [string, unknown][]; data?: (...a: A) => unknown },
) =>
  endpoint<A, HazardResult<T> | undefined>({
    method,
    path,
    as: (...a) => ({ token: token(...a) }),
    reply: (r, ..._a) => body200(r),
    ...rest,
  })

type WorkList = [page: number, rows: number, token: string, ignored: unknown, filter: Row, alsoIgnored?: unknown]
const workList = (filter: (f: Row) => Row) =>
  hazard<WorkList, HazardPage<Row>>(
    'POST',
    '/api/TBL_HAZARDBASICINFOApi/WorkProgressList',
    (_page, _rows, token) => token,
    {
      data: (page, rows, _token, _ignored, f) => ({
        page,
        rows,
        sidx: f.sidx,
        sord: 'desc',
        queryJson: JSON.stringify(filter(f)),
      }),
    },
  )
const workFilter = (ISCL: '' | '1', f: Row): Row => ({
  ISCL,
  DISASTERUNITNAME: f.DISASTERUNITNAME,
  DISASTERTYPE: f.DISASTERTYPE,
  CATEGORY: f.CATEGORY,
  PROVINCE: f.PROVINCE,
  CITY: f.CITY,
  COUNTY: f.COUNTY,
  TOWN: f.TOWN,
  STARTTIME: f.STARTTIME,
  ENDTIME: f.ENDTIME,
  UPDATETYPE: f.UPDATETYPE,
})
const dataSet = (path: string, filter: (key: string) => Row) =>
  hazard<[token: string, key: string], DataSet>('POST', path, (token) => token, {
    data: (_, key) => ({ queryJson: JSON.stringify(filter(key)) }),
  })

export class user {
  static temuserinfo = training<temuserinfo | undefined, string>(
    'GET',
    '/tbl_temuserinfo/temuserinfo/detail',
    (id) => ({ id }),
  )
  static kpyInfo = training<kpyInfo | undefined, string>('GET', '/api/ksjg/examiner/detail', (id) => ({ id }))
  static updateInfo = training<unknown, temuserinfo>('POST', '/tbl_temuserinfo/temuserinfo/update')
  static updateKpy = training<unknown, kpyInfo>('POST', '/api/ksjg/examiner/update')
  static identityAuthKpy = training<IdentityCheck>('POST', '/api/tbl/identityAuth/identityAuth')
  static verification = training<unknown>('GET', '/tbl_temuserinfo/temuserinfo/verification')
  static XZQHtree = training<Row[], string>('GET', '/blade-system/region/lazy-tree', nothing, (code) => [
    ['parentCode', code],
  ])
  static dictionary = training<{ children: DictionaryItem[] }[]>('GET', '/blade-system/dict-biz/list')
  static dictionarynew = training<DictionaryItem[]>('GET', '/blade-system/dict-biz/dictionary')
  static getFZDXList = training<Row[], void>('GET', '/api/worktype/getFZDXList', nothing)
  static getChildList = training<{ id: string; name: string }[]>('GET', '/api/worktype/getChildList')
  static getCertificateList = training<TrainingPage<Row>>(
    'GET',
    '/fzjg_certificate_manage/certificatemanage/getCertificateList',
  )
  static CertificateImage = training<string, { certificateManageId: string }>(
    'POST',
    '/fzjg_certificate_manage/certificatemanage/CertificateImage',
    nothing,
    ({ certificateManageId }) => [['certificateManageId', certificateManageId]],
  )
  static transcriptList = training<TrainingPage<Row>>('GET', '/api/tbl/transcript/getPageList')
  static trainSignupMyinfo = training<Row, Row | void>('GET', '/api/ydxy/home/trainSignupMyinfo')
  static getSignupConfirmInfo = training<Row, string>(
    'GET',
    '/api/gz/trainSignup/getSignupConfirmInfo',
    (trainTypeId) => ({ trainTypeId }),
  )
  /** The key travels twice: servers read either. */
  static getParamValue = training<string, { paramkey: string }>(
    'GET',
    '/api/home/getParamValue',
    (query) => query,
    ({ paramkey }) => [['paramkey', paramkey]],
  )
  static getCumulativeHours = training<{ sumHours: number | string }, Row | void>(
    'GET',
    '/api/ydxy/train/getCumulativeHours',
  )

  static WorkProgressCount = hazard<[token: string], unknown>(
    'POST',
    '/api/TBL_HAZARDBASICINFOApi/WorkProgressCount',
    (token) => token,
    { address: () => [['queryJson', '{}']] },
  )
  static getToDoList = workList((f) => workFilter('', f))
  static getProcessedList = workList((f) => ({ ISCL: '1', CATEGORY: f.CATEGORY }))
  /** What is done, by every filter. */
  static getDoneList = workList((f) => workFilter('1', f))
  static GetEntityByTASKGUID = hazard<[token: string, taskKey: string], Row | null>(
    'GET',
    '/api/TBL_XC_RECORDApi/GetEntityByTASKGUID',
    (token) => token,
    { address: (_, key) => [['TASKGUID', key]] },
  )
  static GetDetail = hazard<[token: string, key: string], Row>(
    'GET',
    '/api/TBL_XC_RECORDApi/GetFormJson',
    (token) => token,
    { address: (_, key) => [['keyValue', key]] },
  )
  /** An empty key saves a new record. */
  static SaveEntityXC = hazard<[key: string, token: string, rec: Row], SaveResult>(
    'POST',
    '/api/TBL_XC_RECORDApi/SaveEntity',
    (_, token) => token,
    { address: (key) => [['keyValue', key]], data: (_key, _token, rec) => rec },
  )
  static SubmitEntity = hazard<[key: string, token: string], unknown>(
    'POST',
    '/api/TBL_XC_RECORDApi/SubmitEntity',
    (_, token) => token,
    { address: (key) => [['keyValue', key]] },
  )
  static CommitSH = hazard<[key: string, token: string], SaveResult>(
    'POST',
    '/api/TBL_DECLAREApi/CommitSH',
    (_, token) => token,
    { address: (key) => [['keyValue', key]] },
  )
  static getTaskDataSet = dataSet('/api/TBL_TASK_ASSIGNMENTApi/GetTaskDataSet', (GUID) => ({
    ISFILTER: 'true',
    STATUS: '待巡查',
    GUID,
  }))
  static getHCDataSet = dataSet('/api/TBL_HCApi/GetHCDataSet', (GUID) => ({ HCZT: '待核查', GUID }))
  static getZXDataSet = dataSet('/api/TBL_HAZARDBASICINFOApi/GetDataSet', (UNIFIEDCODES) => ({ UNIFIEDCODES }))
}
