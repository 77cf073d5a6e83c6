import type { Row } from '@/platform/types'
import { hazardGet, hazardPost } from './hazardCall'

/** Calls that find a hazard point by the record that it was created from, and the write-off of a point. */
export class zhRelationApi {
  static GetList = hazardPost<[query: Row], Row[] | null>(
    '/api/TBL_ZHRELATION/GetList',
    (query) => ({ queryJson: JSON.stringify(query) }),
    (query) => query,
  )
  /** `queryJson`: JSON text. */
  static GetEntityByCode = hazardGet<[queryJson: string], Row | null>(
    '/api/TBL_XIAOHAOApi/GetEntityByCode',
    (queryJson) => ({ queryJson }),
  )
}
