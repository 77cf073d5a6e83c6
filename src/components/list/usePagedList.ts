import { onMounted, onScopeDispose } from 'vue'
import { usePage } from '@/platform/pages'
import { PERHAPS_SAVED } from '@/common/script/cutOff'
import type { ListSource } from '@/common/types'
import { createPagedList, type List } from './pagedList'

/** A paged list of the calling component: loads when it is mounted, follows its events, ends with it. */
export function usePagedList<T, Q extends object = Record<string, never>>(
  source: ListSource<Q, T>,
  filter: Q = {} as Q,
): List<Q, T> {
  const page = usePage()
  const list = createPagedList(source, filter)
  let alive = true
  onScopeDispose(() => (alive = false))

  // Whoever has to set the filter first may restart before the list is mounted.
  onMounted(() => {
    if (!list.generation) list.restart()
  })
  const { reloadOn = [] } = source
  for (const { event, exclusive } of reloadOn.length ? [...reloadOn, { event: PERHAPS_SAVED }] : [])
    onScopeDispose(page.bus.on(event, () => list.restart(), { exclusive }))
  if (source.reloadOnShow)
    page.onShow((first) => {
      if (!first && alive) list.restart()
    })
  return list
}
