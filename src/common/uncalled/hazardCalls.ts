/* Calls of the hazard side that no page of this app uses. The API classes in use extend or include these classes. */
import type { MediaPaths } from '@/common/hazard/hazardApi'
import { hazardGetCall, hazardSortedPageCall, hazardPageCall, hazardPostCall } from '@/common/hazard/hazardCall'
import { hazardFormApi } from '@/common/hazard/hazardFormApi'
import {
  toResultOrEmpty,
  responseBody,
  responseBody200,
  endpoint,
  toSuccessReply,
  type ResultOrEmpty,
  type SuccessReply,
} from '@/common/script/request'
import type { WarningResult } from '@/common/hazard/warningResultApi'
import type { HazardResult } from '@/common/types'
import type { Row } from '@/platform/types'

/**
 * Defines server calls for hazard points, audits, check-ins, consultations and warnings, grouped
 * into classes of static functions. The shared factories take a path and builders that map the
 * caller's arguments to request fields; calls that need another layout describe themselves to
 * `endpoint`. Nothing is sent when the classes load, and the functions share no state. Many
 * builders use parameter names as field names, so those names are part of the request.
 */
const keyValue = (keyValue: string) => ({ keyValue })

export class auditInfoCalls {
  static AuditorLevel = hazardGetCall<[of: { sjlyid: string; type: string; BUSINESSID: string }], unknown>(
    '/api/TBL_AUDITINFOApi/AuditorLevel',
    ({ sjlyid, type, BUSINESSID }) => ({ sjlyid, type, BUSINESSID }),
  )
}

export class checkInCalls {
  /**
   * The key goes into the query of the address and not into `data`.
   */
  static getDetail = endpoint<[token: string, key: string], ResultOrEmpty<Row>>({
    method: 'GET',
    path: '/api/TBL_QIANDAOApi/GetFormData',
    query: (_, keyValue) => [['keyValue', keyValue]],
    credentials: (token) => ({ token }),
    reply: toResultOrEmpty,
  })
}

export class consultationCalls {
  /**
   * The key travels in the query, and the POST still carries an empty object as its body.
   */
  static RemoveYJHSByHsId = endpoint<[token: string, key: string], HazardResult | undefined>({
    method: 'POST',
    path: '/api/YJHSApi/RemoveYJHSByHsId',
    query: (_, key) => [['hsId', key]],
    data: () => ({}),
    credentials: (token) => ({ token }),
    reply: responseBody200,
  })
}

export class hazardCalls {
  static getdisaster = endpoint<[page: number, rows: number, token: string, name: string], unknown>({
    method: 'GET',
    path: '/api/TBL_HAZARDBASICINFOApi/GetPageListJson',
    // `queryJson` is a nested object here, while `getdisasterNew` sends it as JSON text. The two
    // paths differ, so the forms should not be exchanged.
    data: (page, rows, _, DISASTERNAME) => ({
      page,
      rows,
      sidx: 'CREATETIME',
      sord: 'desc',
      queryJson: { DISASTERNAME },
    }),
    credentials: (_page, _rows, token) => ({ token }),
    reply: responseBody200,
  })
  static getdisasterNew = hazardSortedPageCall<[name: string]>(
    '/api/TBL_HAZARDBASICINFOApi/GetPageListJsonNew',
    (DISASTERNAME) => ({ sidx: 'CREATETIME', queryJson: JSON.stringify({ DISASTERNAME }) }),
  )
  /**
   * `_moduleId` is sent despite its underscore, which elsewhere in these calls marks an unused
   * argument.
   */
  static removemedia = hazardGetCall<[Guid: string, DeleteFileId: string, moduleId: string], unknown>(
    '/api/TBL_YJZH_DANGECASEINFOApi/DeleteFiles',
    (Guid, DeleteFileId, _moduleId) => ({ DeleteFileId, Guid, _moduleId }),
  )
  static getbzmbdetail = hazardGetCall<[key: string], Row | null>(
    '/api/TBL_HAZARDBASICINFOApi/GetFormJson3',
    keyValue,
    responseBody,
  )
  /**
   * The first argument is ignored but keeps its place, so the filter must be passed after it. From
   * the filter, `sidx` becomes a request field of its own, while the other two go into the JSON
   * text.
   */
  static getApplyList = hazardSortedPageCall<[ignored: unknown, filter: Row]>(
    '/api/TBL_HAZARDBASICINFOApi/GetPageListJsonOfCreator',
    (_, { sidx, MODIFYTYPE, AUDITSTATUS }) => ({ sidx, queryJson: JSON.stringify({ MODIFYTYPE, AUDITSTATUS }) }),
  )
}

export class qcqfCalls {
  static getqcqf = hazardPageCall<[keyword: unknown]>(
    'POST',
    '/api/TBL_QCQF_LAYOUTPOINTINFOApi/GetQCQFPageListAPP',
    (keyword) => ({ sidx: '', queryJson: JSON.stringify({ keyword }) }),
  )
  static getdetail = hazardGetCall<[UNIFIEDCODE: string], Row | null>(
    '/api/TBL_HAZARDBASICINFOApi/GetUNIFIEDCODEEntity',
    (UNIFIEDCODE) => ({ UNIFIEDCODE }),
    responseBody,
  )
  static getMedia = hazardGetCall<[owner: { moduleID: string; belongObjectGuid: string }], MediaPaths>(
    '/api/TBL_YJZH_DANGECASEINFOApi/GetImagePathMedia',
    (queryJson) => ({ queryJson }),
  )
}

export class screenCalls {
  /**
   * Shares the existing function under a second name. It is read while this class is being
   * defined, so `hazardFormApi` must have finished loading by then.
   */
  static GetAUDITSTATUS = hazardFormApi.GetEntityByUNIFIEDCODE
  /**
   * The same builder serves twice, so the key is sent in both places that `hazardPostCall` fills.
   */
  static SaveEntity = hazardPostCall<[key: string]>('/api/TBL_XC_RECORDApi/SaveEntity', keyValue, keyValue)
}

/**
 * `as const` keeps the literal names, so that indexing a `WarningResult` with them is
 * type-checked. `SIGNSTATE` is absent because `changetype` sets it itself.
 */
const SIGNED_FIELDS = [
  ...['GUID', 'DESCRIPTION', 'ALARMTIME', 'RECORDTIME', 'PUBLISHUSER', 'FORECASTERWORD', 'DISTRICTCODE'],
  ...['DISTICNTNAME', 'LEVEL1', 'YJTYPE', 'CREATETIME', 'FILEPATH'],
] as const

export class warningResultCalls {
  /** Marks warnings as read by this user. */
  static changestate = endpoint<
    [page: number, rows: number, token: string, userId: string, status?: string],
    HazardResult | undefined
  >({
    method: 'GET',
    path: '/api/TBL_HAZARDBASICINFOApi/UpdateReadByUser',
    // An omitted status is sent as ''. The user id is the fourth argument, after the token.
    data: (page, rows, _, userId, status = '') => ({ page, rows, sidx: '', userId, status }),
    credentials: (_page, _rows, token) => ({ token }),
    reply: responseBody200,
  })
  /** Saves a warning with the status "signed" (`SIGNSTATE` 1). */
  static changetype = endpoint<[token: string, record: WarningResult], SuccessReply<HazardResult>>({
    method: 'POST',
    path: '/api/TBL_YJ_RESULT/SaveForm',
    query: (_, { GUID }) => [['keyValue', GUID]],
    // Sends the listed fields and not the whole record. `SIGNSTATE` stands after the spread, so it
    // would win even if the list came to contain that name.
    data: (_, record): Row => ({
      ...Object.fromEntries(SIGNED_FIELDS.map((field) => [field, record[field]])),
      SIGNSTATE: '1',
    }),
    credentials: (token) => ({ token }),
    reply: toSuccessReply((reply) => reply),
  })
}
