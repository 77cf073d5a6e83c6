import type { Row } from '@/platform/types'
import { hazardGetCall, hazardPostCall } from './hazardCall'

/** Finds the hazard point that a record wrote off (`GetList`), and reads the write-off (`GetEntityByCode`). */
export class zhRelationApi {
  static GetList = hazardPostCall<[query: Row], Row[] | null>(
    '/api/TBL_ZHRELATION/GetList',
    (query) => ({ queryJson: JSON.stringify(query) }),
    (query) => query,
  )
  /**
   * `queryJson`: JSON text with `UNIFIEDCODE`, and with `DCXM_GUID`, the key of the record that justifies the
   * write-off.
   */
  static GetEntityByCode = hazardGetCall<[queryJson: string], Row | null>(
    '/api/TBL_XIAOHAOApi/GetEntityByCode',
    (queryJson) => ({ queryJson }),
  )
}
