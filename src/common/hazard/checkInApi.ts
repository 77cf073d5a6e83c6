/* Check-ins of field staff: where they were, and when. */
import { checkInCalls } from '@/common/uncalled/hazardCalls'
import type { HazardPage } from '@/common/types'
import type { Row } from '@/platform/types'
import { hazardGet, hazardList, hazardPost } from './hazardCall'
import { resultOrEmpty } from '@/common/script/request'

export class checkInApi extends checkInCalls {
  /** `ADDTIME`: a date. Only the check-ins of that day are listed. */
  static getlist = hazardList(
    '/api/TBL_QIANDAOApi/GetPageList',
    ({ LOGINNAME, ADDTIME }: { LOGINNAME: string; ADDTIME?: string }) => ({
      sidx: 'ADDTIME',
      queryJson: JSON.stringify({ LOGINNAME, STARTTIME: ADDTIME, ENDTIME: ADDTIME ? `${ADDTIME} 23:59:59` : '' }),
    }),
    resultOrEmpty<HazardPage<Row>>,
  )
  static getlistAll = hazardGet(
    '/api/TBL_QIANDAOApi/GetList',
    ({ LOGINNAME }: { LOGINNAME: string }) => ({ queryJson: JSON.stringify({ LOGINNAME }) }),
    resultOrEmpty<Row[]>,
  )
  static SaveForm = hazardPost(
    '/api/TBL_QIANDAOApi/SaveForm',
    (_record: Row) => ({ keyValue: '' }),
    (record) => record,
    resultOrEmpty<unknown>,
  )
}
