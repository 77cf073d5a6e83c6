/* Results of weather and monitoring warnings. */
import type { HazardPage, HazardResult } from '@/common/types'
import type { Row } from '@/platform/types'
import { body200, endpoint, marked, type Marked } from './request'

export interface WarningResult {
  GUID: string
  ALARMTIME: string
  /** One publisher, or several joined by ",". */
  PUBLISHUSER: string
  FORECASTERWORD: string
  DESCRIPTION: string
  /** Spelt as the server spells it. */
  DISTICNTNAME: string
  DISTRICTCODE: string
  /** 1 to 4. */
  LEVEL1: string
  RECORDTIME: string
  CREATETIME: string
  YJTYPE: string
  SIGNSTATE: string
  FILEPATH: string
}
/**
 * The fields of a warning that `changetype` sends back unchanged. `SIGNSTATE` is left out because
 * that call sets it itself.
 */
const SIGNED = [
  ...['GUID', 'DESCRIPTION', 'ALARMTIME', 'RECORDTIME', 'PUBLISHUSER', 'FORECASTERWORD', 'DISTRICTCODE'],
  ...['DISTICNTNAME', 'LEVEL1', 'YJTYPE', 'CREATETIME', 'FILEPATH'],
] as const

/**
 * The position of the token differs: it comes third in the calls that take a page, and first in
 * those for a single warning. Neighbouring arguments are often plain strings too, so the compiler
 * does not notice a swap.
 */
export class warningResultApi {
  static getmessage = endpoint<
    [page: number, rows: number, token: string],
    HazardResult<HazardPage<WarningResult>> | undefined
  >({
    method: 'POST',
    path: '/api/TBL_QXYB_RESULT/GetResult',
    data: (page, rows) => ({ rows, page, sidx: '', sord: '', records: 0, total: 0, queryJson: '{}' }),
    as: (_page, _rows, token) => ({ token }),
    reply: body200,
  })

  /** Marks warnings as read for that person. */
  static changestate = endpoint<
    [page: number, rows: number, token: string, userId: string, status?: string],
    HazardResult | undefined
  >({
    method: 'GET',
    path: '/api/TBL_HAZARDBASICINFOApi/UpdateReadByUser',
    // The skipped third argument is the token, which stays out of the data. Without a `status`, an
    // empty text is sent.
    data: (page, rows, _, userId, status = '') => ({ page, rows, sidx: '', userId, status }),
    as: (_page, _rows, token) => ({ token }),
    reply: body200,
  })

  /** `Result` of the reply is the record as JSON text. */
  static getdetail = endpoint<[token: string, key: string], Marked<HazardResult<string>>>({
    method: 'GET',
    path: '/api/TBL_QXYB_RESULT/GetFormJson',
    address: (_, keyValue) => [['keyValue', keyValue]],
    as: (token) => ({ token }),
    reply: marked((reply) => reply),
  })

  /** Signs a warning. */
  static changetype = endpoint<[token: string, record: WarningResult], Marked<HazardResult>>({
    method: 'POST',
    path: '/api/TBL_YJ_RESULT/SaveForm',
    // The key goes out twice, here as `keyValue` and as `GUID` in the data.
    address: (_, { GUID }) => [['keyValue', GUID]],
    // Copies only the listed fields, so additional properties of the record are not sent.
    // `SIGNSTATE` becomes "1" whatever the record holds, and the caller's record stays unchanged.
    data: (_, record): Row => ({
      ...Object.fromEntries(SIGNED.map((field) => [field, record[field]])),
      SIGNSTATE: '1',
    }),
    as: (token) => ({ token }),
    reply: marked((reply) => reply),
  })
}
