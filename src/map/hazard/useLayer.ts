/*
 * Shows one layer of the hazard map, as a list and on the map.
 *
 * Hazard points and monitoring points have `counts`: while the map is zoomed out, it shows the number of records in
 * each region. Zoomed in, the list and the map show all records of the visible area. Disasters always have a list with
 * pages, and the map shows the rows that are loaded. `useWeatherWarnings` loads and shows the weather warnings.
 *
 * What the user does changes this state and then requests rows. `showRows` needs the state when the rows arrive:
 *
 * | state                | before the request                         | `showRows` then sets        |
 * | -------------------- | ------------------------------------------ | --------------------------- |
 * | `isNewSearchPending` | set by `getListData` and `switchLayer`     | `false`                     |
 * | `atLoadStart`        | set by `loadPage`, for the first page      |                             |
 * | `requestedArea`      | set by `zoomEvent` and `loadVisibleArea`   |                             |
 * | `loadedArea`         | cleared by `getListData` and `clearMap`    | `requestedArea`             |
 * | `layerMarkers`       | cleared by `clearMap`                      | the markers of the new rows |
 */
import { computed, ref, shallowRef, watch } from 'vue'
import { readNonZeroPosition } from '@/core/mapSymbols'
import type { Row } from '@/platform/types'
import { stateOf } from '../editor/editor'
import type { Extent4 } from '../editor/levels'
import { getViewExtent } from '../editor/markers'
import type { ZoomEvent } from '../editor/options'
import type { MapMarker } from '../kit/aboutFeature'
import { createPagedRows, type RowsPage } from '../list/rows'
import type { MapOperations } from '../view/operations'
import { createRegionCountLoader } from './clusters'
import {
  DISASTERS_LAYER,
  HAZARD_POINTS_LAYER,
  PAGE_SIZE,
  WEATHER_WARNINGS_LAYER,
  mapLayers,
  type FilterValues,
  type LayerNumber,
  type MapLayer,
} from './layers'
import { createRowLoader, type HazardMapContext } from './mapContext'
import type { ForecastPage, WeatherWarnings } from './useWeatherWarnings'

/** `firstLayer`: number of the layer that is shown at the start. */
export function useLayer(
  { map, rowList, reveal, mode, selected, around, reportLoadFailure, requests }: HazardMapContext,
  firstLayer: LayerNumber,
  filterValues: FilterValues,
  warnings: WeatherWarnings,
) {
  const loadRows = createRowLoader(requests)
  const editor = () => map().mapCtlExt

  /** Number of the current layer, despite the name. */
  const isActive = ref<LayerNumber>(firstLayer in mapLayers ? firstLayer : HAZARD_POINTS_LAYER)
  const layer = computed((): MapLayer => mapLayers[isActive.value])

  // ---- the area
  /**
   * The enlarged visible area. `undefined`: the map is zoomed out. Only layers with `counts` load the points of this
   * area.
   */
  const requestedArea = shallowRef<Extent4>()
  /** The area whose points were loaded with the current filters. `undefined`: no points are loaded yet. */
  let loadedArea: Extent4 | undefined
  /**
   * The editor's zoom levels. They store the loaded area too, because the editor calls `zoomEvent` when the view leaves
   * this area. So call `setLoadedArea` after each request.
   */
  const levels = () => stateOf(editor()).levels!
  /**
   * What the map shows: the rows of the list, all records of `requestedArea`, or the number of records in each region.
   * Layers with `counts` change between the last two. The others always show the rows of the list.
   */
  const mapContent = computed(() => (!layer.value.counts ? 'rows' : requestedArea.value ? 'area' : 'counts'))

  // ---- the list
  /** What was true when the app requested the first page of the list. */
  let atLoadStart: {
    selected: Row | undefined
    /** Centres the map on a position, unless the user has moved the map since then. */
    centreUnlessMoved: MapOperations['centerTo']
  }
  function loadPage(pageNumber: number): Promise<RowsPage | ForecastPage | undefined> {
    if (isActive.value === WEATHER_WARNINGS_LAYER) return warnings.loadPage(pageNumber)
    if (pageNumber === 1) atLoadStart = { selected: selected.value, centreUnlessMoved: map().centerLater() }
    return mapContent.value === 'area' ? loadVisibleArea() : loadRows(layer.value.list!(filterValues, pageNumber))
  }
  async function loadVisibleArea(): Promise<RowsPage | undefined> {
    const { counts, filterAndSort } = layer.value
    // Determine the area again: after a failed request the user may have moved the map.
    requestedArea.value = levels().areaToLoad(getViewExtent(stateOf(editor())))
    const page = await loadRows(counts!.areaRequest(filterValues, requestedArea.value), true)
    return page && filterAndSort ? { ...page, rows: filterAndSort(page.rows, filterValues) } : page
  }
  const list = createPagedRows(PAGE_SIZE, loadPage, (page, from) =>
    'forecast' in page ? warnings.showForecast(page, from) : showRows(from),
  )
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

  // ---- markers
  const positionOfRow = (row: Row) =>
    readNonZeroPosition(row[layer.value.fields.longitude], row[layer.value.fields.latitude])
  /**
   * Markers of the rows in the list, stored to draw them again after the map has shown the surroundings of a disaster.
   */
  const layerMarkers = shallowRef<MapMarker[]>([])

  /**
   * Whether the user has started a new search, for example with another filter, and its rows have not arrived yet. The
   * list then starts at its top, and the map may move to the first row.
   */
  let isNewSearchPending = true

  /**
   * What newly loaded rows are: the first rows of a new search, the rows of the same search again, or the next page of
   * the list.
   */
  type NewRows = 'newSearch' | 'reload' | 'nextPage'

  /** Shows newly loaded rows on the map. `from`: index of the first new row in the list. */
  function showRows(from: number) {
    const kindOfFirstPage = isNewSearchPending ? 'newSearch' : 'reload'
    const newRows: NewRows = from === 0 ? kindOfFirstPage : 'nextPage'
    isNewSearchPending = false
    const oldSelection = selected.value
    selectSameRecord(newRows)
    if (mapContent.value === 'counts') return
    if (newRows !== 'nextPage') {
      layerMarkers.value = []
      if (!around.value) map().removeMarkers()
      editor().removeClusterMarker()
      loadedArea = requestedArea.value
      levels().setLoadedArea(loadedArea)
    }
    const markers = createMarkers(list.rows.slice(from))
    layerMarkers.value = layerMarkers.value.concat(markers)
    // While the map shows the surroundings of a disaster, don't draw these markers yet.
    if (around.value) return
    const movesMap = isActive.value === DISASTERS_LAYER && newRows === 'newSearch' && !selected.value
    if (movesMap && markers[0]) centreOnFirstRow(markers[0].lonlat, oldSelection)
    map().addMark(markers)
  }

  /** Selects the same record again, whose row is another object now. Clears the selection if the record is gone. */
  function selectSameRecord(newRows: NewRows) {
    const { key } = layer.value.fields
    const oldSelection = selected.value
    if (!oldSelection) return
    const index = list.rows.findIndex((row) => row[key] === oldSelection[key])
    if (index >= 0) {
      selected.value = list.rows[index]
      if (newRows === 'reload') void rowList()?.keepChosenRow(index)
      return
    }
    const mayBeOnLaterPage = newRows !== 'newSearch' && list.state === 'more'
    if (mayBeOnLaterPage) return
    selected.value = undefined
    map().removeMarkWave()
  }

  /** `oldSelection`: the selected row before the new rows arrived. It is not in the new list. */
  function centreOnFirstRow(at: MapMarker['lonlat'], oldSelection: Row | undefined) {
    // If the user selected a record while the new list was loading, the map has moved to this record. The record is not
    // in the new list, so move the map in any case.
    const wasSelectedMeanwhile = oldSelection && oldSelection !== atLoadStart.selected
    if (wasSelectedMeanwhile) map().centerTo(at)
    else atLoadStart.centreUnlessMoved(at)
  }

  function createMarkers(rows: Row[]): MapMarker[] {
    return rows.flatMap((row) => {
      const lonlat = positionOfRow(row)
      if (!lonlat) return []
      return [{ icon: layer.value.markerIcon(row), lonlat, name: '', values: { backFun: () => onMarkerTap(row) } }]
    })
  }
  function onMarkerTap(row: Row) {
    map().setMarkWave(positionOfRow(row)!)
    selected.value = row
    if (mode.value === 'map') mode.value = 'list'
    reveal(positionOfRow(row)!)
    rowList()?.scrollTo(list.rows.indexOf(row))
  }

  // ---- numbers of records in each region
  const loadRegionCounts = createRegionCountLoader(requests)
  let regionLevel = '省'
  /** Number of the latest request for counts. Increase it to ignore the responses to earlier requests. */
  let latestCountsRequest = 0
  async function drawCounts() {
    const ownRequest = ++latestCountsRequest
    const bubbles = await loadRegionCounts(layer.value, filterValues, regionLevel)
    if (ownRequest !== latestCountsRequest) return
    if (bubbles) editor().addMarkerCluster(bubbles)
    else reportLoadFailure(layer.value.label)
  }

  // ---- changes by the user
  /** Removes markers and counts from the map, but not the marks at the phone's position and at the selected record. */
  function clearMap() {
    latestCountsRequest++
    layerMarkers.value = []
    loadedArea = undefined
    map().removeMarkers()
    editor().removeClusterMarker()
  }

  /** Called when the map reaches another administrative level, or an area whose points are not loaded yet. */
  const zoomEvent: ZoomEvent = (_zoom, XZJB, view) => {
    const oldContent = mapContent.value
    regionLevel = XZJB
    // '数据' is the zoom level that shows single points.
    requestedArea.value = XZJB === '数据' ? (view as Extent4) : undefined
    if (mapContent.value === 'area') {
      // If the map showed points before, keep the old markers until the new markers are loaded.
      const showsPoints = loadedArea !== undefined
      if (!showsPoints) clearMap()
      void list.reload(showsPoints)
    } else if (mapContent.value === 'counts') {
      clearMap()
      void drawCounts()
      // Until now the list had the points of the visible area.
      if (oldContent === 'area') {
        if (mode.value === 'list') void list.reload()
        else list.clear()
      }
    }
  }

  /**
   * Loads the list, its markers and the counts again. `keepPosition`: the map stays where it is, and the list scrolls to
   * the selected record again.
   */
  function getListData({ keepPosition = false } = {}) {
    const showsRecords = layerMarkers.value.length > 0 || selected.value !== undefined
    if (!keepPosition) isNewSearchPending = true
    // While a new search has not shown any record yet, there is no position to keep.
    else if (showsRecords) isNewSearchPending = false
    rowList()?.scrollToTop()
    loadedArea = undefined
    void list.reload()
    if (mapContent.value === 'counts') void drawCounts()
  }

  function switchLayer(layerNumber: LayerNumber) {
    isActive.value = layerNumber
    isNewSearchPending = true
    selected.value = undefined
    clearMap()
    map().removeMarkLayer()
    warnings.clearForecast()
    list.clear()
    if (mapContent.value === 'counts') void drawCounts()
    else void list.reload()
  }

  return {
    isActive,
    layer,
    mapContent,
    list,
    positionOfRow,
    layerMarkers,
    zoomEvent,
    getListData,
    switchLayer,
  }
}
