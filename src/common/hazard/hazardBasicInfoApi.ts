import type { Row } from '@/platform/types'
import { hazardFormApi } from './hazardFormApi'
import { hazardList, hazardPost } from './hazardCall'

/** The whole query is the filter, its sort column included. */
const byOwnOrder = (query: Row) =>
  ({ sidx: query.sidx, sord: query.sidx === 'MODIFYTIME' ? 'desc' : 'asc', queryJson: JSON.stringify(query) }) as const

/** Hazard points as the lists show them. */
export class hazardBasicInfoApi {
  /** Of survey projects. */
  static GetPageListJson = hazardList<[query: Row]>('/api/TBL_DCXM_HAZARDBASICINFOApi/GetPageListJson', byOwnOrder)
  /** All. */
  static GetPageListJsonNew = hazardList<[query: Row]>('/api/TBL_HAZARDBASICINFOApi/GetPageListJsonNew', byOwnOrder)
  static GetEntityByUNIFIEDCODE = hazardFormApi.GetEntityByUNIFIEDCODE
  static DeleteEntity = hazardPost<[UNIFIEDCODE: string]>('/api/TBL_HAZARDBASICINFOApi/DeleteEntity', (KeyValue) => ({
    KeyValue,
  }))
}
