/* Check-ins of field staff: where they were, and when. */
import { checkInCalls } from '@/common/uncalled/hazardCalls'
import type { HazardPage } from '@/common/types'
import type { Row } from '@/platform/types'
import { hazardGetCall, hazardSortedPageCall, hazardPostCall } from './hazardCall'
import { toResultOrEmpty } from '@/common/script/request'

export class checkInApi extends checkInCalls {
  /** `ADDTIME`: a date. Only the check-ins of that day are listed. */
  static getlist = hazardSortedPageCall(
    '/api/TBL_QIANDAOApi/GetPageList',
    ({ LOGINNAME, ADDTIME }: { LOGINNAME: string; ADDTIME?: string }) => ({
      sidx: 'ADDTIME',
      queryJson: JSON.stringify({ LOGINNAME, STARTTIME: ADDTIME, ENDTIME: ADDTIME ? `${ADDTIME} 23:59:59` : '' }),
    }),
    toResultOrEmpty<HazardPage<Row>>,
  )
  static getlistAll = hazardGetCall(
    '/api/TBL_QIANDAOApi/GetList',
    ({ LOGINNAME }: { LOGINNAME: string }) => ({ queryJson: JSON.stringify({ LOGINNAME }) }),
    toResultOrEmpty<Row[]>,
  )
  static SaveForm = hazardPostCall(
    '/api/TBL_QIANDAOApi/SaveForm',
    (_record: Row) => ({ keyValue: '' }),
    (record) => record,
    toResultOrEmpty<unknown>,
  )
}
