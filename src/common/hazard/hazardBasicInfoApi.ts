import type { Row } from '@/platform/types'
import { hazardFormApi } from './hazardFormApi'
import { hazardSortedPageCall, hazardPostCall } from './hazardCall'

/** Sends the whole query as the filter, and sorts the list by the column that `query.sidx` names. */
const sortedByQuery = (query: Row) =>
  ({ sidx: query.sidx, sord: query.sidx === 'MODIFYTIME' ? 'desc' : 'asc', queryJson: JSON.stringify(query) }) as const

/** Calls that list, find and delete hazard points. */
export class hazardBasicInfoApi {
  /** Lists only the points of survey projects. */
  static GetPageListJson = hazardSortedPageCall<[query: Row]>(
    '/api/TBL_DCXM_HAZARDBASICINFOApi/GetPageListJson',
    sortedByQuery,
  )
  /** Lists all points. */
  static GetPageListJsonNew = hazardSortedPageCall<[query: Row]>(
    '/api/TBL_HAZARDBASICINFOApi/GetPageListJsonNew',
    sortedByQuery,
  )
  static GetEntityByUNIFIEDCODE = hazardFormApi.GetEntityByUNIFIEDCODE
  static DeleteEntity = hazardPostCall<[UNIFIEDCODE: string]>(
    '/api/TBL_HAZARDBASICINFOApi/DeleteEntity',
    (KeyValue) => ({
      KeyValue,
    }),
  )
}
