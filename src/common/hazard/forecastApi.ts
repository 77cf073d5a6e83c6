/* Warnings that users write for single hazard points. */
import type { HazardPage, SaveResult } from '@/common/types'
import type { Row } from '@/platform/types'
import { hazardGet, hazardPaged, hazardPost } from './hazardCall'
import { resultOrEmpty } from '@/common/script/request'

const TABLE = '/api/TBL_QCQF_YJYBApi'

export class forecastApi {
  static getWarnlist = hazardPaged(
    'GET',
    `${TABLE}/GetPageListJson`,
    (DISASTERNAME: string) => ({ sord: 'desc', sidx: 'WARNINGTIME', queryJson: JSON.stringify({ DISASTERNAME }) }),
    resultOrEmpty<HazardPage<Row>>,
  )
  static addwaring = hazardPost(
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
    resultOrEmpty<SaveResult>,
  )
  /** `Result` is the record as JSON text. */
  static getDetail = hazardGet(`${TABLE}/GetFormJson`, (keyValue: string) => ({ keyValue }), resultOrEmpty<string>)
}
