/* Duty rosters and duty logs. */
import type { HazardPage } from '@/common/types'
import type { Row } from '@/platform/types'
import { hazardAdd, hazardGet, hazardPaged, hazardPost } from './hazardCall'

const sorted = (sidx: string, filter: Row): Row => ({ sidx, sord: 'desc', queryJson: JSON.stringify(filter) })
const list = (path: string, sidx: string) =>
  hazardPaged<[keyword: string], HazardPage<Row> & { counts?: number }>('POST', path, (txt_Keyword) =>
    sorted(sidx, { txt_Keyword }),
  )

export class dutyApi {
  static getdutytable = hazardPost<
    [StartTime: string, EndTime: string, ORGANIZEID: string, page: number, rows: number],
    HazardPage<Row>
  >(
    '/api/TBL_YJZS_DUTYLEADERApi/GetPageListJson',
    () => ({}),
    (StartTime, EndTime, ORGANIZEID, page, rows) => ({
      page,
      rows,
      ...sorted('DUTYDATE', { StartTime, EndTime, ORGANIZEID }),
    }),
  )
  static getduty = list('/api/TBL_YJZS_DUTYRECORDApi/GetPageListJson', 'DUTYDATE')
  static getdutyDetail = hazardGet<[key: string]>('/api/TBL_YJZS_DUTYRECORDApi/GetFormJson', (keyValue) => ({
    keyValue,
  }))
  static saveZBRZ = hazardAdd('/api/TBL_YJZS_DUTYRECORDApi/SaveEntity')
  /** Lists people. `counts` in the result: the number of people on all pages. */
  static getdutypeople = list('/api/TBL_YJZS_PEOPLEApi/GetPageListJson', 'MODIFYTIME')
  static getdutyxzqh = hazardPost<[parent: string], Row[]>(
    '/api/AdministrativeApi/GetAllByParentCodesExtWithAuth',
    () => ({}),
    (parent) => [parent],
  )
}
