import type { SaveResult } from '@/common/types'
import type { RangeRecord } from '@/core/records'
import { hazardGet, type HazardAnswer } from './hazardCall'
import { body200, endpoint } from '@/common/script/request'

/** Ranges of a source on one layer. */
const layer = (table: string) =>
  hazardGet<[layerid: string, sjlyid: string], SaveResult & { resultdata?: RangeRecord[] }>(
    `/api/${table}Api/GetDataLayer`,
    (layerid, sjlyid) => ({
      layerid,
      sjlyid,
    }),
  )
/** An empty key saves a new range. */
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

/** Drawn ranges of hazard points: those that wait for approval with their record, and the points' own. */
export class rangeApi {
  static GetHistoryLayer = layer('TBL_SPATIALINFO_HISTORY')
  static GetLayer = layer('TBL_SPATIALINFO')
  static SaveFormSH = save('SaveFormSH')
  static SaveEntity = save('SaveEntity')
}
