import type { Row } from '@/platform/types'
import { hazardGet, hazardPost } from './hazardCall'

/** Hazard points by the records that they came from, and their write-offs. */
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
