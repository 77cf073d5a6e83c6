import type { ApiResult, Credentials, HazardResult } from '@/common/types'
import type { Row } from '@/platform/types'
import { responseBody200, endpoint } from './request'

export interface HazardArea extends Row {
  F_AreaId: string
  F_AreaCode: string
  F_AreaName: string
}
export interface TrainingRegion extends Row {
  id: string
  title: string
  value: string
}
type TrainingReply = ApiResult<TrainingRegion[]> | undefined
type HazardReply = HazardResult<HazardArea[]> | undefined

const trainingRegions = endpoint<[credentials: Credentials, query: { parentCode: string }], TrainingReply>({
  method: 'GET',
  path: '/blade-system/region/lazy-tree',
  data: (_, query) => query,
  credentials: (credentials) => credentials,
  reply: responseBody200,
})
const hazardAreas = endpoint<[token: string, parents: string[]], HazardReply>({
  method: 'POST',
  path: '/api/AdministrativeApi/GetAllByParentCodesExtWithAuth',
  data: (_, parents) => parents,
  credentials: (token) => ({ token }),
  reply: responseBody200,
})

/** Calls about administrative divisions and the codes of hazard points. */
export class regionCodeApi {
  /**
   * Returns the children of a division. Call this with credentials for divisions of the training side, and with a
   * hazard token for areas of the hazard side.
   */
  static GetAllByParentCodes(credentials: Credentials, query: { parentCode: string }): Promise<TrainingReply>
  static GetAllByParentCodes(token: string, parents: string[]): Promise<HazardReply>
  static GetAllByParentCodes(
    credentials: Credentials | string,
    of: { parentCode: string } | string[],
  ): Promise<unknown> {
    return typeof credentials === 'string'
      ? hazardAreas(credentials, of as string[])
      : trainingRegions(credentials, of as { parentCode: string })
  }

  /** Returns the next free serial number for a hazard point in a county. */
  static GetMaxCodeNew = endpoint<[token: string, county: string], HazardResult<string> | undefined>({
    method: 'GET',
    path: '/api/TBL_HAZARDBASICINFOApi/GetMaxCodeNew',
    query: (_, county) => [['xzqh', county]],
    credentials: (token) => ({ token }),
    reply: responseBody200,
  })

  /** Checks whether a hazard point's code is taken. `Result` 0: it is free. */
  static IsRepeatedUNIFIEDCODE = endpoint<[token: string, code: string], HazardResult<number> | undefined>({
    method: 'GET',
    path: '/api/TBL_HAZARDBASICINFOApi/IsRepeatedUNIFIEDCODE',
    query: (_, code) => [['unifiedCODE', code]],
    credentials: (token) => ({ token }),
    reply: responseBody200,
  })
}
