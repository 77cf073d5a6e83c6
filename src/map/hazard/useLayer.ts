/* Shows one layer of the hazard map: a list of rows with their markers, or bubbles while the map is zoomed out. */
import { computed, ref, shallowRef, watch } from 'vue'
import { readNonZeroPosition } from '@/core/mapSymbols'
import type { Row } from '@/platform/types'
import { stateOf } from '../editor/editor'
import { viewExtent } from '../editor/markers'
import type { ZoomEvent } from '../editor/options'
import type { MapMarker } from '../kit/aboutFeature'
import { createMapList, type RowsPage } from '../list/rows'
import type { MapOperations } from '../view/operations'
import { regionCountLoader } from './clusters'
import { PAGE_SIZE, mapLayers, type LayerNumber, type Extent, type MapLayer, type FilterValues } from './layers'
import { rowLoader, type MapPage } from './mapPage'
import { weatherWarningLoader, type Forecast, type Tab } from './weather'

/** `first` is the number of the layer that is shown at the start, `state` holds the values of the filters. */
export function useLayer(
  page: MapPage,
  { first, state, user }: { first: LayerNumber; state: FilterValues; user: Row },
) {
  const { map, rowList, reveal, mode, selected, around, messages, requests } = page
  const rowsOf = rowLoader(requests)

  /**
   * Number of the current layer: 1 hazard points, 2 disasters and dangers, 3 weather warnings, 4 monitoring points.
   */
  const isActive = ref<LayerNumber>(first in mapLayers ? first : 1)
  const layer = computed((): Omit<MapLayer, 'list'> => mapLayers[isActive.value])
  const notLoaded = (label: string) => messages.toast(`${label}没有加载出来，请再点一次图层`)
  const editor = () => map().mapCtlExt
  const levels = () => stateOf(editor()).levels!

  /** The area around the view; `undefined` while the map is zoomed out. */
  const extent = shallowRef<Extent>()
  /**
   * What the map shows: all rows of the list, the records of `extent`, or the number of records in each region. Only
   * layers with `counts` change between the last two; the others always show their rows.
   */
  const content = computed(() => (!layer.value.counts ? 'rows' : extent.value ? 'area' : 'counts'))
  /** The area whose points were loaded with the current filters. `undefined`: no points are loaded yet. */
  let shownExtent: Extent | undefined
  const forecast = weatherWarningLoader(requests, user)
  const currentTab = ref<Tab>('a')
  const xzqhWord = ref('')
  /**
   * Day of the latest forecast, which the app has entered into the date filter; '' if the user has chosen a day or
   * there is no forecast.
   */
  const newest = ref('')

  let centreOnFirst: MapOperations['centerTo']
  /** The row that was selected when the loading of the list began. */
  let selectedAtRequest: Row | undefined
  function loadPage(page: number): Promise<RowsPage | Forecast | undefined> {
    if (page === 1) [centreOnFirst, selectedAtRequest] = [map().centerLater(), selected.value]
    if (isActive.value === 3) return forecast(currentTab.value, state, page)
    return content.value === 'area' ? loadVisibleArea() : rowsOf(mapLayers[isActive.value].list(state, page))
  }
  async function loadVisibleArea(): Promise<RowsPage | undefined> {
    const { counts, filterAndSort } = mapLayers[isActive.value] as MapLayer
    // Determine the area again: after a failed request the user may have moved the map.
    extent.value = levels().areaToLoad(viewExtent(stateOf(editor())))
    const found = await rowsOf(counts!.view(state, extent.value), true)
    return found && filterAndSort ? { ...found, rows: filterAndSort(found.rows, state) } : found
  }
  const list = createMapList(PAGE_SIZE, loadPage, show)
  // When loading fails, show a message only if the list is closed: an open list shows the failure itself.
  watch(
    () => list.state,
    (now) => {
      if (now !== 'failed') return
      // The old points stay on the map. Load new points as soon as the view leaves their area.
      levels().setLoadedArea(shownExtent)
      if (mode.value === 'map') notLoaded(layer.value.label)
    },
  )

  // ---- the map

  const positionOfRow = (row: Row) =>
    readNonZeroPosition(row[layer.value.fields.longitude], row[layer.value.fields.latitude])
  /**
   * Markers of the rows in the list, stored to draw them again after the map has shown the surroundings of a disaster.
   */
  const args = shallowRef<MapMarker[]>([])

  function showForecast({ areas, summary, autoFilledDay }: Forecast, from: number) {
    const failed = () => notLoaded(layer.value.label)
    // Load the areas of the forecast only with the first page of the list: all pages belong to the same forecast.
    if (!from) editor().loadGeoJsonFile(areas && [{ geoJsonUrl: areas.url, geoJsonStyle: areas.style, failed }])
    if (summary) xzqhWord.value = summary
    newest.value = autoFilledDay
  }

  function show(result: RowsPage | Forecast, from: number) {
    if (isActive.value === 3) return showForecast(result as Forecast, from)
    keepSelection(from)
    if (content.value === 'counts') return
    if (!from) {
      args.value = []
      if (!around.value) map().removeMarkers()
      editor().removeClusterMarker()
      shownExtent = extent.value
      levels().setLoadedArea(shownExtent)
    }
    const markers = list.rows.slice(from).flatMap((row): MapMarker[] => {
      const lonlat = positionOfRow(row)
      return lonlat
        ? [{ icon: layer.value.markerIcon(row), lonlat, name: '', values: { backFun: () => onMarkerTap(row) } }]
        : []
    })
    args.value = args.value.concat(markers)
    // While the map shows the surroundings of a disaster, don't draw these markers yet.
    if (around.value) return
    if (isActive.value === 2 && markers[0] && !from && !selected.value) centreOnFirst(markers[0].lonlat)
    map().addMark(markers)
  }

  /**
   * Whether the user has just started a new query, for example with another filter. The list then shows its first rows
   * and does not scroll to the selected record.
   */
  let isNewQuery = false
  /** Selects the same record again after the list was loaded again. */
  function keepSelection(from: number) {
    const wasNewQuery = isNewQuery
    isNewQuery = false
    const { key } = layer.value.fields
    const oldSelection = selected.value
    if (!oldSelection) return
    const index = list.rows.findIndex((row) => row[key] === oldSelection[key])
    // The record may be on a later page of the list: keep the selection.
    if (index < 0 && !wasNewQuery && list.state === 'more') return
    selected.value = list.rows[index]
    if (index < 0) {
      map().removeMarkWave()
      // If the user selected the record while the new list was loading, the map has moved to this record. The record is
      // not in the new list, so centre the map on the first row of this list instead.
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

  const countsOf = regionCountLoader(requests)
  let level = '省'
  /** Number of the latest request for counts. Increase it to ignore the responses to earlier requests. */
  let countsRequest = 0
  async function drawCounts() {
    const ownRequest = ++countsRequest
    const bubbles = await countsOf(layer.value as MapLayer, state, level)
    if (ownRequest !== countsRequest) return
    if (bubbles) editor().addMarkerCluster(bubbles)
    else notLoaded(layer.value.label)
  }

  /** Removes markers and counts from the map, but not the marks at the phone's position and at the selected record. */
  function clearData() {
    countsRequest++
    args.value = []
    shownExtent = undefined
    map().removeMarkers()
    editor().removeClusterMarker()
  }

  /** Called when the map reaches another administrative level, or an area whose points are not loaded yet. */
  const zoomEvent: ZoomEvent = (_zoom, XZJB, view) => {
    const oldContent = content.value
    level = XZJB
    extent.value = XZJB === '数据' ? (view as Extent) : undefined
    if (content.value === 'rows') return
    // If the map showed points before, keep the old markers until the new markers are loaded.
    const isPan = content.value === 'area' && !!shownExtent
    if (!isPan) clearData()
    if (content.value === 'area') return void list.reload(isPan)
    void drawCounts()
    if (oldContent === 'counts') return
    if (mode.value === 'list') void list.reload()
    else list.clear()
  }

  /** Loads the list, its markers and the counts again. `same`: the list then scrolls to the selected record again. */
  function getListData(same = false) {
    isNewQuery = !same
    rowList()?.toTop()
    shownExtent = undefined
    void list.reload()
    if (content.value === 'counts') void drawCounts()
  }

  function choose(kind: LayerNumber) {
    isActive.value = kind
    selected.value = undefined
    xzqhWord.value = ''
    clearData()
    map().removeMarkLayer()
    editor().removeGeoJsonLayers()
    list.clear()
    if (content.value === 'counts') void drawCounts()
    else void list.reload()
  }

  return {
    isActive,
    layer,
    content,
    currentTab,
    xzqhWord,
    newest,
    list,
    positionOfRow,
    args,
    zoomEvent,
    getListData,
    choose,
  }
}
