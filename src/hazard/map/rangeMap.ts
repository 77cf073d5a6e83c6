import type { RangeMapFunctions } from '@/core/ranges'
import type { PageRef } from '@/platform/types'
import { webviews } from '@/platform/webview'

/** Id of the web-view with the range map. The whole app has at most one range map. */
export const RANGE_MAP_ID = 'mapDrawId'

/** Returns the range map if this page has it open. */
export function findOpenRangeMap(page: PageRef) {
  const view = webviews.byId(RANGE_MAP_ID)
  return view?.extras.host === page.id ? view : undefined
}

/**
 * Asks the user about unsaved ranges, before a page saves its record and closes. Returns `false` if the user wants to
 * continue drawing. Otherwise returns a function for the page to call after the save. That function discards the
 * unsaved ranges and closes the map.
 */
export async function confirmLeavingRangeMap(page: PageRef): Promise<false | (() => Promise<void>)> {
  const view = findOpenRangeMap(page)
  const discard = await (view?.options.drawing as RangeMapFunctions | undefined)?.confirmLeave()
  if (discard === false) return false
  return async () => {
    await discard?.()
    view?.close()
  }
}
