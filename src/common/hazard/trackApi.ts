/* Tracks that people recorded on the map. */
import type { HazardPage, HazardResult } from '@/common/types'
import type { Row } from '@/platform/types'
import { body200, endpoint } from '@/common/script/request'

export class trackApi {
  static GetPageListJsonNew = endpoint<
    [page: number, rows: number, token: string, filter: Row],
    HazardResult<HazardPage<Row>> | undefined
  >({
    method: 'POST',
    path: '/api/TBL_YJZH_TRACKRECORDAPI/GetPageListJson',
    data: (page, rows, _, filter) => ({
      page,
      rows,
      sidx: 'STARTLOCATION',
      sord: 'asc',
      queryJson: JSON.stringify(filter),
    }),
    as: (_page, _rows, token) => ({ token }),
    reply: body200,
  })
}
