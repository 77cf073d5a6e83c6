/* Calls for watched points (群测群防), which residents observe regularly: documents, observers, reports and equipment. */
import { qcqfCalls } from '@/common/uncalled/hazardCalls'
import type { HazardPage, HazardResult, SaveResult } from '@/common/types'
import type { Row } from '@/platform/types'
import {
  hazardAddCall,
  hazardGetCall,
  hazardSortedPageCall,
  hazardPageCall,
  hazardPostCall,
  toCallOutcome,
  type CallOutcome,
} from './hazardCall'
import { responseBody, toCallResult } from '@/common/script/request'

const BASIC = '/api/TBL_HAZARDBASICINFOApi'
const CARD = '/api/TBL_QCQF_ESCUNDERSTANDCARDApi'

const keyValue = (keyValue: string) => ({ keyValue })
const UNIFIEDCODE = (UNIFIEDCODE: string) => ({ UNIFIEDCODE })
type Key = [key: string]
type Code = [UNIFIEDCODE: string]

const filteredList = (path: string, sidx: string) =>
  hazardSortedPageCall<[filter: Row]>(path, (filter) => ({ sidx, queryJson: JSON.stringify(filter) }))

/**
 * Builds a call that lists the records of one point. The call returns an object whose `data` is one of three things:
 * the page of records; the server's response, if the server refused the request; an error message, if the request
 * failed.
 */
const pointList = (path: string) =>
  hazardPageCall(
    'GET',
    path,
    (UNIFIEDCODE: string, DISASTERNAME: string) => ({ queryJson: { UNIFIEDCODE, DISASTERNAME } }),
    (r): CallOutcome<HazardPage<Row>> => {
      const { success, message, data } = toCallResult()(r)
      const page = data.Success ? { records: 0, ...data.Result, rows: data.Result?.rows ?? [] } : data
      return { success, data: success ? page : message }
    },
  )
/** Builds a call that reads one record. `Result`: the record as JSON text. */
const textRecord = (path: string) => hazardGetCall(path, keyValue, toCallOutcome<HazardResult<string>>)

export class qcqfApi extends qcqfCalls {
  /** Lists the points that have prevention documents (两卡一表). */
  static GetPageListJsonQCQFSearchNew = filteredList(`${BASIC}/GetPageListJsonQCQFSearchNew`, 'UNIFIEDCODE')
  /** Deletes all prevention documents of a point. */
  static RemoveFormTwo = hazardGetCall<Code, SaveResult>(`${BASIC}/RemoveFormTwo`, keyValue)
  /** Lists the points that have no prevention documents yet. */
  static GetPageListJsonNoQCQF = filteredList(`${BASIC}/GetPageListJsonNoQCQF`, 'CREATETIME')
  static GetZRR = filteredList('/api/TBL_QCQF_ADMINISTRATIVEApi/GetPageListJsonnew', 'GUID')
  static GetQCQFR = filteredList('/api/TBL_QCQF_OBSERVATIONApi/GetPageListJson', 'GUID')
  static addQCQFR = hazardPostCall<[person: Row]>(
    '/api/TBL_QCQF_OBSERVATIONApi/SaveForm',
    () => ({ keyValue: '' }),
    (person) => person,
  )
  /**
   * Saves the prevention plan and the work card (工作明白卡) of a point. `resultdata.a`: key of the plan. `resultdata.b`:
   * key of the card.
   */
  static QCQFSaveForm = hazardPostCall<[plan: Row, card: Row]>(
    `${BASIC}/QCQFSaveForm`,
    () => ({}),
    (plan, card) => ({ UNIFIEDCODE: plan.UNIFIEDCODE, entity: plan, entity2: card }),
  )
  static getJBEntity = hazardGetCall<Code, Row | null>(`${BASIC}/GetUNIFIEDCODEEntity`, UNIFIEDCODE)
  static getFZYAEntity = hazardGetCall<Key, Row | null>('/api/TBL_QCQF_DISASTERPREVENTIOApi/GetEntity', keyValue)
  static getGZKEntity = hazardGetCall<Key, Row | null>('/api/TBL_QCQF_WORKUNDERSTANDCARDApi/GetEntity', keyValue)
  /** Saves the card of a household (避灾明白卡). `resultdata`: the whole card. */
  static saveBZMB = hazardPostCall<[card: Row]>(
    `${CARD}/SaveForm`,
    ({ GUID }) => ({ keyValue: GUID }),
    (card) => card,
  )
  static getBZList = hazardPostCall<[filter: Row], Row[]>(
    `${CARD}/GetList`,
    (queryJson) => ({ queryJson }),
    (filter) => filter,
  )
  static removeBZList = hazardGetCall<Key, SaveResult>(`${CARD}/RemoveForm`, keyValue)

  /** Lists the monitoring points of a hazard point. */
  static getqcqfCollection = hazardGetCall<Code, Row[]>(
    '/api/TBL_QCQF_LAYOUTPOINTINFOApi/GetListByUNIFIEDCODE',
    UNIFIEDCODE,
  )
  static saveQCQF = hazardAddCall('/api/TBL_QCQF_AROUNDRECORDApi/SaveForm')
  static saveSJSB = hazardAddCall('/api/TBL_QCQF_POINTRECORDApi/SaveForm')
  static getqcqfpeople = hazardPageCall<[name: string], { rows: Row[]; counts: number }>(
    'GET',
    '/api/TBL_YJZH_DANGECASEINFOApi/GetContactPerson',
    (UserName) => ({ sidx: '', queryJson: { UserName } }),
  )
  /**
   * Lists the macro patrols of the point with this name. A macro patrol (宏观巡查) is a walk over the whole point. The
   * field names of the returned patrols are in lower case.
   */
  static getcondit = hazardGetCall<[DISASTERNAME: string], HazardPage<Row>>(
    '/api/TBL_QCQF_AROUNDRECORDApi/GetPageListJsonByCondition',
    (DISASTERNAME) => ({ page: 1, rows: 100, queryJson: { DISASTERNAME } }),
    responseBody,
  )
  static getjcList = hazardPageCall<[MONITORPOINTGUID: string]>(
    'GET',
    '/api/TBL_QCQF_POINTRECORDApi/GetPageListJson',
    (MONITORPOINTGUID) => ({ queryJson: { MONITORPOINTGUID } }),
    responseBody,
  )
  static getjcdetail = hazardGetCall<Key, Row | null>(
    '/api/TBL_QCQF_POINTRECORDApi/GetFormJson',
    keyValue,
    responseBody,
  )
  /** Lists the macro patrols (宏观巡查) of one day at all points. */
  static selecttime = hazardGetCall<[date: string], Row[]>(
    '/api/TBL_QCQF_AROUNDRECORDApi/GetFormJsonByDate',
    (MONITORTIME) => ({ queryJson: { MONITORTIME } }),
    responseBody,
  )
  static getqcqfequipmentlist = pointList('/api/TBL_QCQF_EQUIPMENTApi/GetPageListJson')
  static getdzzhsc = pointList('/api/TBL_QCQF_SANCHAApi/GetPageListJson')
  static getDetail = textRecord('/api/TBL_QCQF_SANCHAApi/GetFormJson')
  static getyjyllist = pointList('/api/TBL_QCQF_YJDRILLApi/GetPageListJson')
  static getyjylDetail = textRecord('/api/TBL_QCQF_YJDRILLApi/GetFormJson')
  static getYJhedgingDetail = textRecord('/api/TBL_QCQF_YJBXCSApi/GetFormJson')
}
