import { rangeDraftKey } from '@/core/ranges'
import type { HazardPoint } from '@/core/records'
import type { RangeDraft } from '@/map/ranges/draftAutosave'
import { kept } from '@/platform/kept'
import { getOpenPages } from '@/platform/pages'
import type { Page } from '@/platform/types'

const RANGE_PAGE = 'pages/application/dataCollection/setRange'

/** Opens the page where the user draws the ranges of a point. `recordKey`: the record that the ranges belong to. */
export const openRangeDrawingPage = (
  page: Pick<Page, 'push'>,
  point: HazardPoint,
  recordKey: string = point.UNIFIEDCODE,
) =>
  page.push(RANGE_PAGE, {
    sjly: recordKey,
    GUID: point.GUID,
    UNIFIEDCODE: point.UNIFIEDCODE,
    LATITUDE: point.LATITUDE,
    LONGITUDE: point.LONGITUDE,
    origin: point.SJLY,
    DISASTERNAME: point.DISASTERNAME,
    type: point.DISASTERTYPE,
  })

/** Whether the page with the ranges of this point is open, perhaps below other pages. */
export const isRangePageOpen = ({ GUID }: HazardPoint): boolean =>
  getOpenPages().some(({ route, query }) => route === RANGE_PAGE && query.GUID === GUID)

/** Returns the storage keys of the ranges that a user has drawn for a new point and not saved. */
export async function findUnsavedRanges({ UNIFIEDCODE: code }: HazardPoint, userId: string): Promise<string[]> {
  const keys = await kept.keys(rangeDraftKey(userId, code, code))
  const drafts = await Promise.all(keys.map((key) => kept.get<RangeDraft>(key)))
  // A draft that was drawn online belongs to another point with the same code.
  return keys.filter((_, index) => drafts[index]?.online === false)
}
