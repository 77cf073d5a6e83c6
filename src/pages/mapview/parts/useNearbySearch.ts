import { computed, ref, shallowRef } from 'vue'
import { mapview } from '@/common/script/mapview'
import type { ListResult } from '@/common/types'
import { createPagedList } from '@/components/list/pagedList'
import type { Circle, MapCentre } from '@/hazard/map/nativeMapTypes'
import { windowInfo } from '@/platform/pages'
import type { Page, Row } from '@/platform/types'
import { positionOfRecord } from './layers'
import { createMarkers } from './markers'
import { METRES_PER_DEGREE, nearbyKinds, SEARCH_RADII } from './nearby'

/**
 * Paging of the lists on the map page. A list ends only at an empty page, because the number of pages may still grow. So
 * `toListPage` adds one page to the number that the server sends.
 */
export const MAP_PAGING = { size: 1, totalCounts: 'pages' } as const
export const PAGE_SIZE = 30
type PageReply = Awaited<ReturnType<typeof mapview.getZHDPage>>
/** `undefined`: the page could not be loaded. */
export function toListPage(reply: PageReply): ListResult<Row> | undefined {
  if (!reply?.Success) return undefined
  return { rows: reply.Result?.rows ?? [], total: (reply.Result?.total ?? 0) + 1 }
}

/** Search around a disaster report: the list, its markers, and the circle on the map. */
export function useNearbySearch(host: Page) {
  const report = shallowRef<Row>()
  const selected = ref(-1)
  /** The record whose marker the user tapped: the list scrolls to its card. */
  const tappedMarker = shallowRef<{ index: number }>()
  const list = createPagedList<{ kind: number; radius: number }, Row>(
    {
      ...MAP_PAGING,
      async load({ page, filter: { kind, radius } }) {
        const { restartCount } = list
        const [x, y] = positionOfRecord(report.value)!
        const { kind: recordKind } = nearbyKinds[kind]!
        const reply = await mapview.getAroundPage(page, PAGE_SIZE, radius / METRES_PER_DEGREE, x, y, recordKind)
        const listPage = toListPage(reply)
        if (!listPage && restartCount === list.restartCount && report.value) host.toast('查询失败')
        return listPage
      },
    },
    { kind: 0, radius: SEARCH_RADII.at(-1)! },
  )
  const kind = computed(() => nearbyKinds[list.filter.kind]!)

  function reload() {
    selected.value = -1
    void list.restart()
  }
  return {
    report,
    selected,
    tappedMarker,
    list,
    kind,
    markers: computed(() =>
      createMarkers(list.rows, (row, index) => ({
        id: `${index}a`,
        name: row[kind.value.name],
        icon: kind.value.marker,
        corner: 30,
      })),
    ),
    circles: computed((): Circle[] => {
      const at = positionOfRecord(report.value)
      if (!at) return []
      const look = { fillColor: '#06daff66', color: '#0079fe', strokeWidth: 3 }
      return [{ longitude: at[0], latitude: at[1], radius: list.filter.radius, ...look }]
    }),
    /** Centre and zoom that show the whole circle. */
    viewOfCircle(): MapCentre {
      const [longitude, latitude] = positionOfRecord(report.value)!
      const across = (2.2 * list.filter.radius) / METRES_PER_DEGREE / Math.cos((latitude * Math.PI) / 180)
      // The header and the list leave this height to the map.
      const room = Math.min(windowInfo.width, windowInfo.height * 0.6 - 45)
      return { longitude, latitude, scale: Math.log2((360 * room) / 256 / across) }
    },
    open(newReport: Row) {
      report.value = newReport
      list.filter.kind = 0
      reload()
    },
    choose(change: { kind: number } | { radius: number }) {
      Object.assign(list.filter, change)
      reload()
    },
    selectMarker(index: number) {
      selected.value = index
      tappedMarker.value = { index }
    },
    close: () => void (report.value = undefined),
  }
}
