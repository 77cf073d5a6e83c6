import type { Row } from '@/platform/types'
import { hazardGet } from './hazardCall'

/** Write-offs of points that came from a survey project. */
export class dcxmBasicInfoApi {
  static GetST = hazardGet<[id: string], Row | null>('/api/TBL_DCXM_HAZARDBASICINFOApi/getHXEntity', (keyValue) => ({
    keyValue,
  }))
}
