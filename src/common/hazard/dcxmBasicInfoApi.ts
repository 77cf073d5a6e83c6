import type { Row } from '@/platform/types'
import { hazardGetCall } from './hazardCall'

/** Reads a write-off that is based on a survey project. `id`: key of the point's record in that project. */
export class dcxmBasicInfoApi {
  static GetST = hazardGetCall<[id: string], Row | null>(
    '/api/TBL_DCXM_HAZARDBASICINFOApi/getHXEntity',
    (keyValue) => ({
      keyValue,
    }),
  )
}
