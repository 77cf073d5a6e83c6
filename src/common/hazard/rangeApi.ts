import type { SaveResult } from '@/common/types'
import type { RangeRecord } from '@/core/records'
import { hazardGetCall, type HazardResponse } from './hazardCall'
import { responseBody200, endpoint } from '@/common/script/request'

/**
 * Builds a call that reads ranges on one map layer. `sjlyid`: the code of the point, or the key of the report or patrol
 * for which the ranges were drawn.
 */
const layer = (table: string) =>
  hazardGetCall<[layerid: string, sjlyid: string], SaveResult & { resultdata?: RangeRecord[] }>(
    `/api/${table}Api/GetDataLayer`,
    (layerid, sjlyid) => ({
      layerid,
      sjlyid,
    }),
  )
/** Builds a call that saves a range. If the key is empty, the server creates a new range. */
const save = (operation: string) =>
  endpoint<[token: string, key: string, range: RangeRecord], HazardResponse<SaveResult>>({
    method: 'POST',
    path: `/api/TBL_SPATIALINFOApi/${operation}`,
    query: (_, keyValue) => [['keyValue', keyValue]],
    data: (_token, _key, range) => range,
    form: true,
    credentials: (token) => ({ token }),
    reply: responseBody200,
  })

/**
 * Drawn ranges of hazard points. `GetHistoryLayer` and `SaveFormSH` are for records that are not approved yet,
 * `GetLayer` and `SaveEntity` for approved points.
 */
export class rangeApi {
  static GetHistoryLayer = layer('TBL_SPATIALINFO_HISTORY')
  static GetLayer = layer('TBL_SPATIALINFO')
  static SaveFormSH = save('SaveFormSH')
  static SaveEntity = save('SaveEntity')
}
