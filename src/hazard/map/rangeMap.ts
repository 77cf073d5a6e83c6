import type { RangeDrawing } from '@/core/ranges'
import type { PageRef } from '@/platform/types'
import { webviews } from '@/platform/webview'

/** One map of ranges serves the whole app. */
export const RANGE_MAP = 'mapDrawId'

/** The one that a page has open. */
export function rangeMapOf(page: PageRef) {
  const view = webviews.byId(RANGE_MAP)
  return view?.extras.host === page.id ? view : undefined
}

/**
 * For a page that files something and then closes with its map. false: its person wants to go on drawing; otherwise what
 * to call once it is filed.
 */
export async function leaveRanges(page: PageRef): Promise<false | (() => Promise<void>)> {
  const view = rangeMapOf(page)
  const giveUp = await (view?.options.drawing as RangeDrawing | undefined)?.leave()
  if (giveUp === false) return false
  return async () => {
    await giveUp?.()
    view?.close()
  }
}
