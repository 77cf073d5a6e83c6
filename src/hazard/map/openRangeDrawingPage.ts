import { rangeDraftKey } from '@/core/ranges'
import { kept } from '@/platform/kept'
import { getOpenPages } from '@/platform/pages'
import type { Page, Row } from '@/platform/types'

const RANGE_PAGE = 'pages/application/dataCollection/setRange'

/** Opens the page where the user draws the ranges of a point. `recordKey`: the record that the ranges belong to. */
export const openRangeDrawingPage = (page: Pick<Page, 'push'>, row: Row, recordKey: string = row.UNIFIEDCODE) =>
  page.push(RANGE_PAGE, {
    sjly: recordKey,
    GUID: row.GUID,
    UNIFIEDCODE: row.UNIFIEDCODE,
    LATITUDE: row.LATITUDE,
    LONGITUDE: row.LONGITUDE,
    origin: row.SJLY,
    DISASTERNAME: row.DISASTERNAME,
    type: row.DISASTERTYPE,
  })

/** Whether this user has the ranges of a point open, or has drawn ranges that are not saved. */
export async function isDrawingRanges({ GUID, UNIFIEDCODE }: Row, userId: string): Promise<boolean> {
  const isOpen = getOpenPages().some(({ route, query }) => route === RANGE_PAGE && query.GUID === GUID)
  return isOpen || (await kept.keys(rangeDraftKey(userId, UNIFIEDCODE, ''))).length > 0
}
