import type { Row } from '@/platform/types'
import { hazardGet } from './hazardCall'

/** Reads the write-offs of points that were added by a survey project. */
export class dcxmBasicInfoApi {
  static GetST = hazardGet<[id: string], Row | null>('/api/TBL_DCXM_HAZARDBASICINFOApi/getHXEntity', (keyValue) => ({
    keyValue,
  }))
}
