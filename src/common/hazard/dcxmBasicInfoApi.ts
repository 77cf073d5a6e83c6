import type { Row } from '@/platform/types'
import { hazardGet } from './hazardCall'

/** The write-off of a point that rests on a survey project. */
export class dcxmBasicInfoApi {
  static GetST = hazardGet<[id: string], Row | null>('/api/TBL_DCXM_HAZARDBASICINFOApi/getHXEntity', (keyValue) => ({
    keyValue,
  }))
}
