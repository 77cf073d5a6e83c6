import { onMounted, onScopeDispose } from 'vue'
import { getOpenPages, usePage } from '@/platform/pages'
import type { Page } from '@/platform/types'
import { LEFT_UNCONFIRMED_FORM_EVENT } from '@/common/script/sessionExpired'
import type { ListSource } from '@/common/types'
import { createPagedList, type List } from './pagedList'

/**
 * Reloads the list of a page after a save. The save may end while the user is working in the list: then the list keeps
 * its position, its selection and its search. A list under another page starts again at its top, where the user finds
 * the new record.
 */
export const reloadAfterSave = <T, Q>(page: Page, list: List<Q, T>): Promise<void> =>
  getOpenPages().at(-1) === page.ref ? list.refresh() : list.restart()

/**
 * Creates the paged list of a component. The list loads when the component is mounted, and reloads at the events that
 * `source` names, until the component is removed.
 */
export function usePagedList<T, Q extends object = Record<string, never>>(
  source: ListSource<Q, T>,
  filter: Q = {} as Q,
): List<Q, T> {
  const page = usePage()
  const list = createPagedList(source, filter)
  let isAlive = true
  onScopeDispose(() => (isAlive = false))

  // Don't load again if the component has already called `restart`, for example after it set the filter.
  onMounted(() => {
    if (!list.restartCount) void list.restart()
  })
  const { reloadOn = [], reloadOnShow } = source
  if (!reloadOn.length && !reloadOnShow) return list
  const reload = () => void reloadAfterSave(page, list)
  for (const { event, exclusive } of reloadOn) onScopeDispose(page.bus.on(event, reload, { exclusive }))
  // Refresh even a covered list: on a bad line, a restart would leave it without rows.
  onScopeDispose(page.bus.on(LEFT_UNCONFIRMED_FORM_EVENT, () => void list.refresh()))
  // After a restart, the app can create this page while another page covers it. If the user then saves a record on the
  // other page, the list is already outdated when it is shown for the first time.
  const isCovered = getOpenPages().at(-1) !== page.ref
  page.onShow((first) => {
    if ((first && !isCovered) || !isAlive) return
    if (reloadOnShow === 'fromTop') void list.restart()
    else if (reloadOnShow || list.state === 'failed') void list.refresh()
  })
  return list
}
