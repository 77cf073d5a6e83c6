/* Where field staff were, and when: their own check-ins. */
import { checkInCalls } from '@/common/uncalled/hazardCalls'
import type { HazardPage } from '@/common/types'
import type { Row } from '@/platform/types'
import { answered, endpoint, type Answered } from '@/common/script/request'

export class checkInApi extends checkInCalls {
  /** `ADDTIME`: only of that day. */
  static getlist = endpoint<
    [page: number, rows: number, token: string, of: { LOGINNAME: string; ADDTIME?: string }],
    Answered<HazardPage<Row>>
  >({
    method: 'POST',
    path: '/api/TBL_QIANDAOApi/GetPageList',
    data: (page, rows, _, { LOGINNAME, ADDTIME }) => ({
      page,
      rows,
      sord: 'desc',
      sidx: 'ADDTIME',
      queryJson: JSON.stringify({ LOGINNAME, STARTTIME: ADDTIME, ENDTIME: ADDTIME ? `${ADDTIME} 23:59:59` : '' }),
    }),
    as: (_page, _rows, token) => ({ token }),
    reply: answered,
  })
  static getlistAll = endpoint<[token: string, of: { LOGINNAME: string }], Answered<Row[]>>({
    method: 'GET',
    path: '/api/TBL_QIANDAOApi/GetList',
    data: (_, { LOGINNAME }) => ({ queryJson: JSON.stringify({ LOGINNAME }) }),
    as: (token) => ({ token }),
    reply: answered,
  })
  static SaveForm = endpoint<[token: string, record: Row], Answered<unknown>>({
    method: 'POST',
    path: '/api/TBL_QIANDAOApi/SaveForm',
    address: () => [['keyValue', '']],
    data: (_, record) => record,
    as: (token) => ({ token }),
    reply: answered,
  })
}
