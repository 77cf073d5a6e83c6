/* Warnings that people write for single hazard points. */
import type { HazardPage, SaveResult } from '@/common/types'
import type { Row } from '@/platform/types'
import { answered, endpoint, type Answered } from '@/common/script/request'

export class forecastApi {
  static getWarnlist = endpoint<
    [page: number, rows: number, token: string, DISASTERNAME: string],
    Answered<HazardPage<Row>>
  >({
    method: 'GET',
    path: '/api/TBL_QCQF_YJYBApi/GetPageListJson',
    data: (page, rows, _, DISASTERNAME) => ({
      page,
      rows,
      sord: 'desc',
      sidx: 'WARNINGTIME',
      queryJson: JSON.stringify({ DISASTERNAME }),
    }),
    as: (_page, _rows, token) => ({ token }),
    reply: answered,
  })
  static addwaring = endpoint<[token: string, record: Row], Answered<SaveResult>>({
    method: 'POST',
    path: '/api/TBL_QCQF_YJYBApi/SaveForm',
    address: () => [['keyValue', '']],
    data: (_, { UNIFIEDCODE, DISASTERNAME, WARNINGTIME, WARNINGLEVEL, WARNINGCONTENT }) => ({
      GUID: '',
      UNIFIEDCODE,
      DISASTERNAME,
      WARNINGTIME,
      WARNINGLEVEL,
      WARNINGCONTENT,
    }),
    as: (token) => ({ token }),
    reply: answered,
  })
  /** `Result` is the record as JSON text. */
  static getDetail = endpoint<[token: string, key: string], Answered<string>>({
    method: 'GET',
    path: '/api/TBL_QCQF_YJYBApi/GetFormJson',
    address: (_, keyValue) => [['keyValue', keyValue]],
    as: (token) => ({ token }),
    reply: answered,
  })
}
