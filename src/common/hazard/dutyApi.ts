/* Duty rosters and duty logs. */
import type { HazardPage } from '@/common/types'
import type { Row } from '@/platform/types'
import { hazardAddCall, hazardGetCall, hazardPageCall, hazardPostCall } from './hazardCall'

const sorted = (sidx: string, filter: Row): Row => ({ sidx, sord: 'desc', queryJson: JSON.stringify(filter) })
const list = (path: string, sidx: string) =>
  hazardPageCall<[keyword: string], HazardPage<Row> & { counts?: number }>('POST', path, (txt_Keyword) =>
    sorted(sidx, { txt_Keyword }),
  )

export class dutyApi {
  static getdutytable = hazardPostCall<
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
  static getdutyDetail = hazardGetCall<[key: string]>('/api/TBL_YJZS_DUTYRECORDApi/GetFormJson', (keyValue) => ({
    keyValue,
  }))
  static saveZBRZ = hazardAddCall('/api/TBL_YJZS_DUTYRECORDApi/SaveEntity')
  /** Lists the people who can be on duty. `counts` in the result: the number of people on all pages. */
  static getdutypeople = list('/api/TBL_YJZS_PEOPLEApi/GetPageListJson', 'MODIFYTIME')
  static getdutyxzqh = hazardPostCall<[parent: string], Row[]>(
    '/api/AdministrativeApi/GetAllByParentCodesExtWithAuth',
    () => ({}),
    (parent) => [parent],
  )
}
