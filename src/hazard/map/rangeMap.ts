import type { RangeDrawing } from '@/core/ranges'
import type { PageRef } from '@/platform/types'
import { webviews } from '@/platform/webview'

/** Id of the web-view with the range map. The whole app has only one. */
export const RANGE_MAP_ID = 'mapDrawId'

/** Returns the range map if this page has it open. */
export function rangeMapOf(page: PageRef) {
  const view = webviews.byId(RANGE_MAP_ID)
  return view?.extras.host === page.id ? view : undefined
}

/**
 * For a page that saves a record and then closes together with its range map. Asks the user about ranges that are not
 * saved. `false`: the user wants to go on drawing. Otherwise returns a function for after the save: it discards those
 * ranges and closes the map.
 */
export async function confirmLeavingRangeMap(page: PageRef): Promise<false | (() => Promise<void>)> {
  const view = rangeMapOf(page)
  const discard = await (view?.options.drawing as RangeDrawing | undefined)?.confirmLeave()
  if (discard === false) return false
  return async () => {
    await discard?.()
    view?.close()
  }
}
