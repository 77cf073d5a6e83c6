import type { Row } from '@/platform/types'
import { hazardPageCall } from './hazardCall'

/** Tracks that users recorded on the map. */
export class trackApi {
  static GetPageListJsonNew = hazardPageCall<[filter: Row]>(
    'POST',
    '/api/TBL_YJZH_TRACKRECORDAPI/GetPageListJson',
    (filter) => ({ sidx: 'STARTLOCATION', sord: 'asc', queryJson: JSON.stringify(filter) }),
  )
}
