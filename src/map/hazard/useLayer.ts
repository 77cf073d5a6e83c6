/* Shows one layer of the hazard map: a list of rows with their markers, or bubbles while the map is zoomed out. */
import { computed, ref, shallowRef, watch } from 'vue'
import { readNonZeroPosition } from '@/core/mapSymbols'
import type { Row } from '@/platform/types'
import { stateOf } from '../editor/editor'
import type { Extent4 } from '../editor/levels'
import { viewExtent } from '../editor/markers'
import type { ZoomEvent } from '../editor/options'
import type { MapMarker } from '../kit/aboutFeature'
import { createPagedRows, type RowsPage } from '../list/rows'
import type { MapOperations } from '../view/operations'
import { regionCountLoader } from './clusters'
import { PAGE_SIZE, mapLayers, type LayerNumber, type MapLayer, type FilterValues } from './layers'
import { rowLoader, type HazardMapContext } from './mapContext'
import { weatherWarningLoader, type Forecast, type ForecastTab } from './weather'

/** `firstLayer`: number of the layer that is shown at the start. */
export function useLayer(
  context: HazardMapContext,
  { firstLayer, filterValues, user }: { firstLayer: LayerNumber; filterValues: FilterValues; user: Row },
) {
  const { map, rowList, reveal, mode, selected, around, messages, requests } = context
  const loadRows = rowLoader(requests)

  /** Number of the current layer: 1 hazard points, 2 disasters and dangers, 3 weather warnings, 4 monitoring points. */
  const isActive = ref<LayerNumber>(firstLayer in mapLayers ? firstLayer : 1)
  const layer = computed((): Omit<MapLayer, 'list'> => mapLayers[isActive.value])
  const reportLoadFailure = (label: string) => messages.toast(`${label}没有加载出来，请再点一次图层`)
  const editor = () => map().mapCtlExt
  const levels = () => stateOf(editor()).levels!

  /** Area whose records the map shows or requests, if the layer has counts. `undefined`: the map is zoomed out. */
  const requestedArea = shallowRef<Extent4>()
  /**
   * What the map shows: the rows of the list, all records of `requestedArea`, or the number of records in each region.
   * Layers with `counts` change between the last two. The others always show the rows of the list.
   */
  const mapContent = computed(() => (!layer.value.counts ? 'rows' : requestedArea.value ? 'area' : 'counts'))
  /** The area whose points were loaded with the current filters. `undefined`: no points are loaded yet. */
  let loadedArea: Extent4 | undefined
  const loadForecast = weatherWarningLoader(requests, user)
  const currentTab = ref<ForecastTab>('a')
  /** Summary of the weather warnings. */
  const xzqhWord = ref('')
  /**
   * Day of the latest forecast, which the app has entered into the date filter; '' if the user has chosen a day or
   * there is no forecast.
   */
  const autoFilledDay = ref('')

  let centreOnFirst: MapOperations['centerTo']
  /** The row that was selected when the loading of the list began. */
  let selectedAtRequest: Row | undefined
  function loadPage(pageNumber: number): Promise<RowsPage | Forecast | undefined> {
    if (pageNumber === 1) [centreOnFirst, selectedAtRequest] = [map().centerLater(), selected.value]
    if (isActive.value === 3) return loadForecast(currentTab.value, filterValues, pageNumber)
    return mapContent.value === 'area'
      ? loadVisibleArea()
      : loadRows(mapLayers[isActive.value].list(filterValues, pageNumber))
  }
  async function loadVisibleArea(): Promise<RowsPage | undefined> {
    const { counts, filterAndSort } = mapLayers[isActive.value] as MapLayer
    // Determine the area again: after a failed request the user may have moved the map.
    requestedArea.value = levels().areaToLoad(viewExtent(stateOf(editor())))
    const page = await loadRows(counts!.areaRequest(filterValues, requestedArea.value), true)
    return page && filterAndSort ? { ...page, rows: filterAndSort(page.rows, filterValues) } : page
  }
  const list = createPagedRows(PAGE_SIZE, loadPage, showRows)
  // When loading fails, show a message only if the list is closed: an open list shows the failure itself.
  watch(
    () => list.state,
    (state) => {
      if (state !== 'failed') return
      // The old points stay on the map. Load new points as soon as the view leaves their area.
      levels().setLoadedArea(loadedArea)
      if (mode.value === 'map') reportLoadFailure(layer.value.label)
    },
  )

  // ---- the map

  const positionOfRow = (row: Row) =>
    readNonZeroPosition(row[layer.value.fields.longitude], row[layer.value.fields.latitude])
  /**
   * Markers of the rows in the list, stored to draw them again after the map has shown the surroundings of a disaster.
   */
  const layerMarkers = shallowRef<MapMarker[]>([])

  function showForecast({ areas, summary, autoFilledDay: day }: Forecast, from: number) {
    const failed = () => reportLoadFailure(layer.value.label)
    // Load the areas of the forecast only with the first page of the list: all pages belong to the same forecast.
    if (!from) editor().loadGeoJsonFile(areas && [{ geoJsonUrl: areas.url, geoJsonStyle: areas.style, failed }])
    if (summary) xzqhWord.value = summary
    autoFilledDay.value = day
  }

  function showRows(result: RowsPage | Forecast, from: number) {
    if (isActive.value === 3) return showForecast(result as Forecast, from)
    selectSameRecord(from)
    if (mapContent.value === 'counts') return
    if (!from) {
      layerMarkers.value = []
      if (!around.value) map().removeMarkers()
      editor().removeClusterMarker()
      loadedArea = requestedArea.value
      levels().setLoadedArea(loadedArea)
    }
    const markers = list.rows.slice(from).flatMap((row): MapMarker[] => {
      const lonlat = positionOfRow(row)
      return lonlat
        ? [{ icon: layer.value.markerIcon(row), lonlat, name: '', values: { backFun: () => onMarkerTap(row) } }]
        : []
    })
    layerMarkers.value = layerMarkers.value.concat(markers)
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
  function selectSameRecord(from: number) {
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

  const loadRegionCounts = regionCountLoader(requests)
  let regionLevel = '省'
  /** Number of the latest request for counts. Increase it to ignore the responses to earlier requests. */
  let countsRequest = 0
  async function drawCounts() {
    const ownRequest = ++countsRequest
    const bubbles = await loadRegionCounts(layer.value as MapLayer, filterValues, regionLevel)
    if (ownRequest !== countsRequest) return
    if (bubbles) editor().addMarkerCluster(bubbles)
    else reportLoadFailure(layer.value.label)
  }

  /** Removes markers and counts from the map, but not the marks at the phone's position and at the selected record. */
  function clearMap() {
    countsRequest++
    layerMarkers.value = []
    loadedArea = undefined
    map().removeMarkers()
    editor().removeClusterMarker()
  }

  /** Called when the map reaches another administrative level, or an area whose points are not loaded yet. */
  const zoomEvent: ZoomEvent = (_zoom, XZJB, view) => {
    const oldContent = mapContent.value
    regionLevel = XZJB
    requestedArea.value = XZJB === '数据' ? (view as Extent4) : undefined
    if (mapContent.value === 'rows') return
    // If the map showed points before, keep the old markers until the new markers are loaded.
    const keepsOldMarkers = mapContent.value === 'area' && !!loadedArea
    if (!keepsOldMarkers) clearMap()
    if (mapContent.value === 'area') return void list.reload(keepsOldMarkers)
    void drawCounts()
    if (oldContent === 'counts') return
    if (mode.value === 'list') void list.reload()
    else list.clear()
  }

  /** Loads the list, its markers and the counts again. `same`: the list then scrolls to the selected record again. */
  function getListData(same = false) {
    isNewQuery = !same
    rowList()?.scrollToTop()
    loadedArea = undefined
    void list.reload()
    if (mapContent.value === 'counts') void drawCounts()
  }

  function switchLayer(kind: LayerNumber) {
    isActive.value = kind
    selected.value = undefined
    xzqhWord.value = ''
    clearMap()
    map().removeMarkLayer()
    editor().removeGeoJsonLayers()
    list.clear()
    if (mapContent.value === 'counts') void drawCounts()
    else void list.reload()
  }

  return {
    isActive,
    layer,
    mapContent,
    currentTab,
    xzqhWord,
    autoFilledDay,
    list,
    positionOfRow,
    layerMarkers,
    zoomEvent,
    getListData,
    switchLayer,
  }
}
