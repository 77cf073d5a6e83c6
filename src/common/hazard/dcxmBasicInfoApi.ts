import type { Row } from '@/platform/types'
import { hazardGetCall } from './hazardCall'

/** Reads the write-offs of points that were added by a survey project. */
export class dcxmBasicInfoApi {
  static GetST = hazardGetCall<[id: string], Row | null>(
    '/api/TBL_DCXM_HAZARDBASICINFOApi/getHXEntity',
    (keyValue) => ({
      keyValue,
    }),
  )
}
