/* Reads the weather and monitoring warnings. */
import { warningResultCalls } from '@/common/uncalled/hazardCalls'
import type { HazardPage, HazardResult } from '@/common/types'
import { hazardGetCall } from './hazardCall'
import { responseBody200, endpoint, toSuccessReply } from '@/common/script/request'

export interface WarningResult {
  GUID: string
  ALARMTIME: string
  /** One publisher, or several joined by ",". */
  PUBLISHUSER: string
  FORECASTERWORD: string
  DESCRIPTION: string
  /** Name of the district. The field name is misspelt on the server. */
  DISTICNTNAME: string
  DISTRICTCODE: string
  /** Warning level, 1 to 4. */
  LEVEL1: string
  RECORDTIME: string
  CREATETIME: string
  YJTYPE: string
  SIGNSTATE: string
  FILEPATH: string
}
export class warningResultApi extends warningResultCalls {
  static getmessage = endpoint<
    [page: number, rows: number, token: string],
    HazardResult<HazardPage<WarningResult>> | undefined
  >({
    method: 'POST',
    path: '/api/TBL_QXYB_RESULT/GetResult',
    data: (page, rows) => ({ rows, page, sidx: '', sord: '', records: 0, total: 0, queryJson: '{}' }),
    credentials: (_page, _rows, token) => ({ token }),
    reply: responseBody200,
  })

  /** `Result`: the warning as JSON text. */
  static getdetail = hazardGetCall(
    '/api/TBL_QXYB_RESULT/GetFormJson',
    (keyValue: string) => ({ keyValue }),
    toSuccessReply<HazardResult<string>>((reply) => reply),
  )
}
