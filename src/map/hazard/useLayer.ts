/* Shows one layer of the hazard map: a list of rows with their markers, or bubbles while the map is zoomed out. */
import { computed, ref, shallowRef, watch } from 'vue'
import { positionOf } from '@/core/mapSymbols'
import type { Row } from '@/platform/types'
import { stateOf } from '../editor/editor'
import { viewExtent } from '../editor/markers'
import type { ZoomEvent } from '../editor/options'
import type { MapMarker } from '../kit/aboutFeature'
import { mapRows, type RowsPage } from '../list/rows'
import type { MapOperations } from '../view/operations'
import { regionCounts } from './clusters'
import { PAGE_SIZE, layerKinds, type LayerNumber, type Extent, type LayerKind, type FilterValues } from './layers'
import { rowLoader, type MapPage } from './mapPage'
import { weatherForecast, type Forecast, type Tab } from './weather'

/** `first`: number of the layer at the start. `state`: values of the filters. */
export function useLayer(
  page: MapPage,
  { first, state, user }: { first: LayerNumber; state: FilterValues; user: Row },
) {
  const { map, rowList, reveal, mode, selected, around, messages, requests } = page
  const rowsOf = rowLoader(requests)

  /** Number of the layer on the map: 1 points, 2 cases, 3 weather warnings, 4 devices. */
  const isActive = ref<LayerNumber>(first in layerKinds ? first : 1)
  const layer = computed((): Omit<LayerKind, 'list'> => layerKinds[isActive.value])
  const notLoaded = (label: string) => messages.toast(`${label}没有加载出来，请再点一次图层`)
  const editor = () => map().mapCtlExt
  const levels = () => stateOf(editor()).levels!

  /** The area whose records are in the list; `undefined`: the list is loaded page by page. */
  const extent = shallowRef<Extent>()
  /** The area whose points are on the map. */
  let shownExtent: Extent | undefined
  const forecast = weatherForecast(requests, user)
  const currentTab = ref<Tab>('a')
  const xzqhWord = ref('')
  /** The day that the latest forecast filled in by itself; '' if the user chose a day. */
  const newest = ref('')

  let centreOnFirst: MapOperations['centerTo']
  /** The row that was selected when the list was requested. */
  let selectedAtRequest: Row | undefined
  function loadPage(page: number): Promise<RowsPage | Forecast | undefined> {
    if (page === 1) [centreOnFirst, selectedAtRequest] = [map().centerLater(), selected.value]
    if (isActive.value === 3) return forecast(currentTab.value, state, page)
    const { list, counts } = layerKinds[isActive.value]
    return extent.value && counts ? loadVisibleArea() : rowsOf(list(state, page))
  }
  async function loadVisibleArea(): Promise<RowsPage | undefined> {
    const { counts, filterAndSort } = layerKinds[isActive.value] as LayerKind
    // After a failed request the map may have moved: determine the area again.
    extent.value = levels().areaToLoad(viewExtent(stateOf(editor())))
    const found = await rowsOf(counts!.view(state, extent.value), true)
    return found && filterAndSort ? { ...found, rows: filterAndSort(found.rows, state) } : found
  }
  const list = mapRows(PAGE_SIZE, loadPage, show)
  // A visible list shows its failure itself, so the message is only for the map.
  watch(
    () => list.state,
    (now) => {
      if (now !== 'failed') return
      // The map loads data again as soon as it leaves the area that it still shows.
      levels().setLoadedArea(shownExtent)
      if (mode.value === 'map') notLoaded(layer.value.label)
    },
  )

  // ---- the map

  const positionOfRow = (row: Row) => positionOf(row[layer.value.fields.longitude], row[layer.value.fields.latitude])
  /** Markers of the rows in the list. They are drawn again after the map has shown something else. */
  const args = shallowRef<MapMarker[]>([])

  function show(answer: RowsPage & Partial<Forecast>, from: number) {
    const { removeMarkers, addMark } = map()
    const rows = list.rows.slice(from)
    if (isActive.value === 3) {
      const failed = () => notLoaded(layer.value.label)
      // Further pages of the list belong to the same areas.
      if (!from)
        editor().loadGeoJsonFile(
          answer.areas && [{ geoJsonUrl: answer.areas.url, geoJsonStyle: answer.areas.style, failed }],
        )
      if (answer.summary) xzqhWord.value = answer.summary
      newest.value = answer.newest ?? ''
      return
    }
    keepSelection(from)
    // A map that is zoomed out shows points as bubbles.
    if (isActive.value !== 2 && !extent.value) return
    if (!from) {
      args.value = []
      if (!around.value) removeMarkers()
      editor().removeClusterMarker()
      shownExtent = extent.value
      levels().setLoadedArea(shownExtent)
    }
    const markers = rows.flatMap((row): MapMarker[] => {
      const lonlat = positionOfRow(row)
      return lonlat
        ? [{ icon: layer.value.markerIcon(row), lonlat, name: '', values: { backFun: () => onMarkerTap(row) } }]
        : []
    })
    args.value = args.value.concat(markers)
    // While the map shows the surroundings of a case, these markers are only stored.
    if (around.value) return
    if (isActive.value === 2 && markers[0] && !from && !selected.value) centreOnFirst(markers[0].lonlat)
    addMark(markers)
  }

  /** Whether the user changed a filter or the order: the list then stays at its first rows. */
  let isNewQuery = false
  /** Keeps the selected row selected after the map has moved and the list has changed. */
  function keepSelection(from: number) {
    const wasNewQuery = isNewQuery
    isNewQuery = false
    const { key } = layer.value.fields
    const oldSelection = selected.value
    if (!oldSelection) return
    const index = list.rows.findIndex((row) => row[key] === oldSelection[key])
    // The row may be on a later page of the list.
    if (index < 0 && !wasNewQuery && list.state === 'more') return
    selected.value = list.rows[index]
    if (index < 0) {
      map().removeMarkWave()
      // The user tapped this row after the request, which moved the map: return to the first of the new rows.
      if (oldSelection !== selectedAtRequest) centreOnFirst = map().centerTo
    } else if (!from && !wasNewQuery) requestAnimationFrame(() => rowList()?.scrollTo(index))
  }

  function onMarkerTap(row: Row) {
    map().setMarkWave(positionOfRow(row)!)
    selected.value = row
    if (mode.value === 'map') mode.value = 'list'
    reveal(positionOfRow(row)!)
    rowList()?.scrollTo(list.rows.indexOf(row))
  }

  const countsOf = regionCounts(requests)
  let level = '省'
  /** Number of the latest request for bubbles. It also changes when the map shows something else. */
  let countsRequest = 0
  async function drawCounts() {
    const ownRequest = ++countsRequest
    const bubbles = await countsOf(layer.value as LayerKind, state, level)
    if (ownRequest !== countsRequest) return
    if (bubbles) editor().addMarkerCluster(bubbles)
    else notLoaded(layer.value.label)
  }

  /** The phone's position and a tapped row stay marked. */
  function clearData() {
    countsRequest++
    args.value = []
    shownExtent = undefined
    map().removeMarkers()
    editor().removeClusterMarker()
  }

  /** Called when the map shows another level, or an area without data at the level of single points. */
  const zoomEvent: ZoomEvent = (_zoom, XZJB, view) => {
    const wasView = extent.value
    level = XZJB
    extent.value = XZJB === '数据' ? (view as Extent) : undefined
    if (!layer.value.counts) return
    // When the map only moves between points, the old markers stay until the new ones are loaded.
    const isPan = !!extent.value && !!shownExtent
    if (!isPan) clearData()
    if (extent.value) return void list.reload(isPan)
    void drawCounts()
    if (!wasView) return
    if (mode.value === 'list') void list.reload()
    else list.clear()
  }

  /** Loads the list, its markers and the bubbles again. `same`: no filter has changed. */
  function getListData(same = false) {
    isNewQuery = !same
    rowList()?.toTop()
    shownExtent = undefined
    void list.reload()
    if (layer.value.counts && !extent.value) void drawCounts()
  }

  function choose(kind: LayerNumber) {
    isActive.value = kind
    selected.value = undefined
    xzqhWord.value = ''
    clearData()
    map().removeMarkLayer()
    editor().removeGeoJsonLayers()
    list.clear()
    if (layer.value.counts && !extent.value) void drawCounts()
    else void list.reload()
  }

  return {
    isActive,
    layer,
    extent,
    currentTab,
    xzqhWord,
    newest,
    list,
    positionOfRow: positionOfRow,
    args,
    zoomEvent,
    getListData,
    choose,
  }
}
