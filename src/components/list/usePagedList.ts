import { onMounted, onScopeDispose } from 'vue'
import { usePage } from '@/platform/pages'
import { LEFT_UNCONFIRMED_FORM_EVENT } from '@/common/script/sessionExpired'
import type { ListSource } from '@/common/types'
import { createPagedList, type List } from './pagedList'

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
    if (!list.restartCount) list.restart()
  })
  const { reloadOn = [], reloadOnShow } = source
  for (const { event, exclusive } of reloadOn) onScopeDispose(page.bus.on(event, () => list.restart(), { exclusive }))
  // The user may be working with this list when the save of another page ends. `restart` would clear their selection.
  if (reloadOn.length || reloadOnShow)
    onScopeDispose(page.bus.on(LEFT_UNCONFIRMED_FORM_EVENT, () => void list.refresh()))
  if (reloadOnShow)
    page.onShow((first) => {
      if (!first && isAlive) list.restart()
    })
  return list
}
