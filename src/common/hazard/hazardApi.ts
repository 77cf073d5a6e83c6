/* Calls for reports, hazard points, attachments, devices, prevention documents, and the steps of an approval. */
import { hazardCalls } from '@/common/uncalled/hazardCalls'
import type { HazardPage, HazardResult, SaveResult } from '@/common/types'
import type { ReviewItem } from '@/core/records'
import { splitNames } from '@/core/splitNames'
import type { Row } from '@/platform/types'
import { hazardGetCall, hazardSortedPageCall, hazardPostCall } from './hazardCall'
import { responseBody, responseBody200, endpoint } from '@/common/script/request'

/** A file in a list from the media server. */
export interface MediaFile {
  /** Full URL of the file. */
  SAVEPATH: string
  id: string
  /** File extension with its dot. */
  ExtName: string
  /** Key of the link between the file and its record. `deleteDmt` takes this key. */
  businessID: string
}
/** Attachments of one record, each as "path;key;extension". The path is relative to the hazard back-end. */
export type MediaPaths = string[]

/** Fields that `saveDisaster` sends with the report of a disaster or a danger. */
const REPORT_FIELDS = splitNames(`
  ISZAIQINGORXIANQING OCCURTIME DANGECASETITLE DISASTRENAME DISASTERCODE DISASTRETYPE HAPPENPLACE LONGITUDE
  LATITUDE ALARMSOURCE RECEIVEDATE PHONE XZQH XZQHNAME ALARMLEVEL THREATENPERSON THREATENMONEY DAETH CAICHANLOSS
  ALARMDETAIL ALARMPERSON ALARMTIME PROVINCE PROVINCENAME CITY CITYNAME COUNTY COUNTYNAME TOWN TOWNNAME
  RECEIVEUNIT RECEIVEPERSON
`)
const reportBody = (report: Row): Row => ({
  UNIFIEDCODE: report.GUID,
  ...Object.fromEntries(REPORT_FIELDS.map((field) => [field, report[field]])),
})

const keyValue = (keyValue: string) => ({ keyValue })
const UNIFIEDCODE = (UNIFIEDCODE: string) => ({ UNIFIEDCODE })
type Key = [key: string]
type Code = [UNIFIEDCODE: string]

/**
 * By default, a call returns `undefined` if the server has refused it with an HTTP error. The calls with `responseBody`
 * then return the server's answer, which contains the reason.
 */
export class hazardApi extends hazardCalls {
  static gethomeList = hazardSortedPageCall<[ignored: unknown, filter: Row]>(
    '/api/TBL_YJZH_DANGECASEINFOApi/GetPageListJson',
    (_, filter) => ({
      sidx: filter.sidx,
      queryJson: JSON.stringify({
        SELECTQUERYCONTENT: filter.ALARMLEVEL,
        DISASTERTYPE: filter.DISASTRETYPE,
        ZXQMC: filter.DANGECASETITLE,
      }),
    }),
  )
  /** Returns the person who started an approval. */
  static GetSBR = hazardGetCall<[BUSINESSID: string], { resultcode: number; resultdata: Row[] }>(
    '/api/TBL_HAZARDBASICINFOApi/GetSBR',
    (BUSINESSID) => ({ BUSINESSID }),
  )
  static GetZHDPageListJson = hazardSortedPageCall<[query: Row]>(
    '/api/TBL_HAZARDBASICINFO_YJApi/GetZHDPageListJson',
    (query) => ({ sidx: 'UNIFIEDCODE', queryJson: JSON.stringify(query) }),
  )
  /**
   * Saves only the `REPORT_FIELDS` of a report. `resultdata`: the key under which the files of the report are uploaded.
   */
  static saveDisaster = hazardPostCall<[report: Row]>(
    '/api/TBL_YJZH_DANGECASEINFOApi/SaveForm',
    () => ({ keyValue: '' }),
    reportBody,
  )
  /** Saves all fields of a report, not only the `REPORT_FIELDS`. */
  static saveDisaster2 = hazardPostCall<[report: Row]>(
    '/api/TBL_YJZH_DANGECASEINFOApi/SaveForm',
    () => ({ keyValue: '' }),
    (report) => report,
  )
  static getzhddetail = hazardGetCall<Code, Row | null>('/api/TBL_HAZARDBASICINFOApi/GetFormJson', keyValue)
  static getdisasterdetail = hazardGetCall<Key, Row | null>('/api/TBL_YJZH_DANGECASEINFOApi/GetFormJson', keyValue)
  static getMedia = hazardGetCall<Key, MediaPaths>('/api/TBL_YJZH_DANGECASEINFOApi/GetImagePath', (guid) => ({ guid }))
  static getMediaImg = endpoint<[token: string, belongObjectGuid: string, moduleId: string], MediaFile[] | undefined>({
    method: 'POST',
    server: 'media',
    path: '/api/MultMedia/FindMedInfoList',
    data: (_, belongObjectGuid, moduleId) => ({ moduleId, belongObjectGuid }),
    credentials: (token) => ({ token }),
    reply: responseBody200,
  })
  /** Deletes a file by its `businessID`. Returns 0 if it was deleted. */
  static deleteDmt = endpoint<[token: string, id: string], number | undefined>({
    method: 'POST',
    server: 'media',
    path: '/api/MultMedia/RemoveFileInfo',
    query: (_, id) => [['id', id]],
    data: () => ({}),
    credentials: (token) => ({ token }),
    reply: responseBody200,
  })
  /** Lists the monitoring devices of a point. */
  static gettype = hazardGetCall<Code, Row[]>(
    '/api/MonitorpointinfoApi/GetDeviceInfoByHarzard',
    (unifycode) => ({ unifycode }),
    responseBody,
  )
  static getdevicels = hazardGetCall<[query: Row], { rows: Row[] }>(
    '/api/TBL_JC_OMBROMETERRECORD/GetPageListJson',
    (queryJson) => ({ page: 1, rows: 10, queryJson }),
    responseBody,
  )
  static getsbdetail = hazardGetCall<[id: string], Row | null>(
    (id) => `/api/MonitorpointinfoApi/GetDevicesByID/${encodeURIComponent(id)}`,
    undefined,
    responseBody,
  )
  static getlplane = hazardGetCall<Code, Row | null>(
    '/api/TBL_QCQF_DISASTERPREVENTIOApi/GetEntity',
    keyValue,
    responseBody,
  )
  static getwcdata = hazardGetCall<Code, Row | null>(
    '/api/TBL_QCQF_WORKUNDERSTANDCARDApi/GetEntity',
    keyValue,
    responseBody,
  )
  static getjbobj = hazardGetCall<Code, Row | null>(
    '/api/TBL_HAZARDBASICINFOApi/GetUNIFIEDCODEEntity',
    UNIFIEDCODE,
    responseBody,
  )
  static getmoveavoidlist = hazardSortedPageCall<[UNIFIEDCODE: string, DISASTERNAME: string]>(
    '/api/TBL_BQBRApi/GetPageListJson',
    (UNIFIEDCODE, DISASTERNAME) => ({ sidx: 'DEMOLITIONTIME', queryJson: { UNIFIEDCODE, DISASTERNAME } }),
    responseBody,
  )
  static getmoveavoiddetail = hazardGetCall<Key, Row | null>('/api/TBL_BQBRApi/GetFormJson', keyValue, responseBody)
  static getBQBRdetailForZHD = hazardGetCall<Code, Row | null>(
    '/api/TBL_BQBRPROJECTINFO/GetEntityByUNIFIEDCODE',
    UNIFIEDCODE,
    responseBody,
  )
  /** Lists the cards (避灾明白卡) of all households that match the query, not only one page of them. */
  static getbzbmlist = hazardPostCall<[query: Row], Row[]>(
    '/api/TBL_QCQF_ESCUNDERSTANDCARDApi/GetList',
    (queryJson) => ({ queryJson }),
    (query) => query,
    responseBody,
  )
  static getmplist = hazardGetCall<Code, Row[]>(
    '/api/TBL_ZLGC/GetZLGTJResult',
    (code) => ({ queryJson: UNIFIEDCODE(code) }),
    responseBody,
  )
  static getmpdetail = hazardGetCall<Key, Row | null>('/api/TBL_ZLGC/GetXMLX', keyValue, responseBody)
  static getZLGCdetailForZHD = hazardGetCall<Code, Row | null>(
    '/api/TBL_ZLGCPROJECTINFOApi/GetEntityByUNIFIEDCODE',
    UNIFIEDCODE,
    responseBody,
  )
  static getFZYAdetailForZHD = hazardGetCall<Code, Row | null>(
    '/api/TBL_HAZARDBASICINFO_YJApi/GetFormJsonFZYAB',
    keyValue,
    responseBody,
  )
  static getBuzinesGuid = hazardGetCall<[item: ReviewItem & { AUDITSTATUS?: string }], SaveResult>(
    '/api/TBL_AUDITINFOApi/getBuzinesGuid',
    ({ SJLYID, SJLY, AUDITSTATUS }) => ({ SJLYID, SJLY, STATE: AUDITSTATUS }),
    responseBody,
  )
  /** `resultdata`: the administrative levels that decide in an approval. */
  static GetAuditoByLC = hazardGetCall<[item: ReviewItem], SaveResult>(
    '/api/TBL_AUDITORSApi/GetAuditoByLC',
    ({ UNIFIEDCODE, SJLY, GUID }) => ({ SUBCODE: UNIFIEDCODE, type: SJLY, auditGuid: GUID }),
    responseBody,
  )
  static GetFlowList = endpoint<
    [queryJson: string, page: number, token: string],
    HazardResult<HazardPage<Row>> | undefined
  >({
    method: 'POST',
    path: '/api/TBL_AUDITINFOApi/GetFlowList',
    query: (queryJson) => [['queryJson', queryJson]],
    data: (_, page) => ({ page, rows: 10, sidx: 'GUID', sord: 'desc', records: 0, total: 0, queryJson: '' }),
    credentials: (_queryJson, _page, token) => ({ token }),
    reply: responseBody200,
  })
}
