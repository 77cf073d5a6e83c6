/* Who is on duty, and what the duty logs say. */
import type { HazardPage, HazardResult } from '@/common/types'
import type { Row } from '@/platform/types'
import { hazardGet } from './hazardCall'
import { body200, endpoint } from '@/common/script/request'
import { session } from '@/common/script/session'

type Reply<T> = HazardResult<T> | undefined
const pageOf = (page: number, rows: number, sidx: string, filter: Row): Row => ({
  page,
  rows,
  sidx,
  sord: 'desc',
  queryJson: JSON.stringify(filter),
})
const list = (path: string, sidx: string) =>
  endpoint<[page: number, rows: number, token: string, keyword: string], Reply<HazardPage<Row> & { counts?: number }>>({
    method: 'POST',
    path,
    data: (page, rows, _, txt_Keyword) => pageOf(page, rows, sidx, { txt_Keyword }),
    as: (_page, _rows, token) => ({ token }),
    reply: body200,
  })

export class dutyApi {
  static getdutytable = endpoint<
    [token: string, StartTime: string, EndTime: string, ORGANIZEID: string, page: number, rows: number],
    Reply<HazardPage<Row>>
  >({
    method: 'POST',
    path: '/api/TBL_YJZS_DUTYLEADERApi/GetPageListJson',
    data: (_, StartTime, EndTime, ORGANIZEID, page, rows) =>
      pageOf(page, rows, 'DUTYDATE', { StartTime, EndTime, ORGANIZEID }),
    as: (token) => ({ token }),
    reply: body200,
  })
  static getduty = list('/api/TBL_YJZS_DUTYRECORDApi/GetPageListJson', 'DUTYDATE')
  static getdutyDetail = hazardGet<[key: string]>('/api/TBL_YJZS_DUTYRECORDApi/GetFormJson', (keyValue) => ({
    keyValue,
  }))
  static saveZBRZ = endpoint<[record: Row], Reply<unknown>>({
    method: 'POST',
    path: '/api/TBL_YJZS_DUTYRECORDApi/SaveEntity',
    address: () => [['keyValue', '']],
    data: (record) => record,
    as: session.hazard,
    reply: body200,
  })
  /** The total is `counts`. */
  static getdutypeople = list('/api/TBL_YJZS_PEOPLEApi/GetPageListJson', 'MODIFYTIME')
  static getdutyxzqh = endpoint<[token: string, parent: string], Reply<Row[]>>({
    method: 'POST',
    path: '/api/AdministrativeApi/GetAllByParentCodesExtWithAuth',
    data: (_, parent) => [parent],
    as: (token) => ({ token }),
    reply: body200,
  })
}
