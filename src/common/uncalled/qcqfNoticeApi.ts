/* Notices about watched points (群测群防), which have a table of their own on the server. No page of this app uses these
   calls. */
import type { HazardPage, HazardResult } from '@/common/types'
import type { Row } from '@/platform/types'
import { hazardGetCall, hazardPostCall } from '@/common/hazard/hazardCall'

const TABLE = '/api/TBL_QCQF_NOTICESApi'
export class qcqfNoticeApi {
  static getlist = hazardGetCall<[page: number, rows: number], HazardPage<Row>>(
    `${TABLE}/GetPageListJson`,
    (page, rows) => ({
      page,
      rows,
    }),
  )
  static addnotice = hazardPostCall<[notice: Row], HazardResult>(
    `${TABLE}/SaveForm`,
    () => ({ keyValue: '' }),
    (notice) => notice,
  )
  static getDetail = hazardGetCall<[key: string]>(`${TABLE}/GetFormJson`, (keyValue) => ({ keyValue }))
}
