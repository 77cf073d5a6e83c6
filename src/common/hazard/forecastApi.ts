/* Warnings that users write for single hazard points. */
import type { HazardPage, SaveResult } from '@/common/types'
import type { Row } from '@/platform/types'
import { hazardGetCall, hazardPageCall, hazardPostCall } from './hazardCall'
import { toResultOrEmpty } from '@/common/script/request'

const TABLE = '/api/TBL_QCQF_YJYBApi'

export class forecastApi {
  static getWarnlist = hazardPageCall(
    'GET',
    `${TABLE}/GetPageListJson`,
    (DISASTERNAME: string) => ({ sord: 'desc', sidx: 'WARNINGTIME', queryJson: JSON.stringify({ DISASTERNAME }) }),
    toResultOrEmpty<HazardPage<Row>>,
  )
  static addwaring = hazardPostCall(
    `${TABLE}/SaveForm`,
    (_record: Row) => ({ keyValue: '' }),
    ({ UNIFIEDCODE, DISASTERNAME, WARNINGTIME, WARNINGLEVEL, WARNINGCONTENT }) => ({
      GUID: '',
      UNIFIEDCODE,
      DISASTERNAME,
      WARNINGTIME,
      WARNINGLEVEL,
      WARNINGCONTENT,
    }),
    toResultOrEmpty<SaveResult>,
  )
  /** `Result`: the warning as JSON text. */
  static getDetail = hazardGetCall(
    `${TABLE}/GetFormJson`,
    (keyValue: string) => ({ keyValue }),
    toResultOrEmpty<string>,
  )
}
