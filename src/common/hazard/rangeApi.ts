import type { SaveResult } from '@/common/types'
import type { RangeRecord } from '@/core/records'
import { hazardGet, type HazardAnswer } from './hazardCall'
import { body200, endpoint } from '@/common/script/request'

/** A call for the ranges on one layer that belong to one source record. */
const layer = (table: string) =>
  hazardGet<[layerid: string, sjlyid: string], SaveResult & { resultdata?: RangeRecord[] }>(
    `/api/${table}Api/GetDataLayer`,
    (layerid, sjlyid) => ({
      layerid,
      sjlyid,
    }),
  )
/** A call that saves a range. An empty key saves a new one. */
const save = (operation: string) =>
  endpoint<[token: string, key: string, range: Partial<RangeRecord>], HazardAnswer<SaveResult>>({
    method: 'POST',
    path: `/api/TBL_SPATIALINFOApi/${operation}`,
    address: (_, keyValue) => [['keyValue', keyValue]],
    data: (_token, _key, range) => range,
    form: true,
    as: (token) => ({ token }),
    reply: body200,
  })

/**
 * Drawn ranges of hazard points: those that are under approval together with their record, and those of approved
 * points.
 */
export class rangeApi {
  static GetHistoryLayer = layer('TBL_SPATIALINFO_HISTORY')
  static GetLayer = layer('TBL_SPATIALINFO')
  static SaveFormSH = save('SaveFormSH')
  static SaveEntity = save('SaveEntity')
}
