/* Notices of mass monitoring, which have a table of their own. No page of this app uses these calls. */
import type { HazardPage, HazardResult } from '@/common/types'
import type { Row } from '@/platform/types'
import { hazardGet, hazardPost } from '@/common/hazard/hazardCall'

const TABLE = '/api/TBL_QCQF_NOTICESApi'
export class qcqfNoticeApi {
  static getlist = hazardGet<[page: number, rows: number], HazardPage<Row>>(
    `${TABLE}/GetPageListJson`,
    (page, rows) => ({
      page,
      rows,
    }),
  )
  static addnotice = hazardPost<[notice: Row], HazardResult>(
    `${TABLE}/SaveForm`,
    () => ({ keyValue: '' }),
    (notice) => notice,
  )
  static getDetail = hazardGet<[key: string]>(`${TABLE}/GetFormJson`, (keyValue) => ({ keyValue }))
}
