/* Searches for hazard points, rescue teams, experts and supplies near a disaster. */
import { computed, ref } from 'vue'
import { readNonZeroPosition } from '@/core/mapSymbols'
import type { Row } from '@/platform/types'
import type { MapMarker } from '../kit/aboutFeature'
import { createPagedRows, type RowsPage } from '../list/rows'
import { DISASTERS_LAYER, PAGE_SIZE, createSurroundingsRequest, surroundingsCategories, mapLayers } from './layers'
import { createRowLoader, type HazardMapContext } from './mapContext'

export function useSurroundings({ map, rowList, reveal, mode, selected, around, requests }: HazardMapContext) {
  const loadRows = createRowLoader(requests)
  /** Number of the shown category in `surroundingsCategories`. */
  const isAround = ref(1)
  const radius = ref(10)
  const aroundKind = computed(() => surroundingsCategories[isAround.value]!)
  const aroundList = createPagedRows(
    PAGE_SIZE,
    (page) =>
      loadRows(
        createSurroundingsRequest(aroundKind.value, radius.value, around.value!.at, page),
        aroundKind.value.isComplete,
      ),
    showResults,
  )

  function showResults(_: RowsPage, from: number) {
    const { removeMarkLayer, addMark } = map()
    if (!from) removeMarkLayer()
    const { name, icon } = aroundKind.value
    const markers = aroundList.rows.slice(from).flatMap((row): MapMarker[] => {
      const lonlat = readNonZeroPosition(row.LONGITUDE, row.LATITUDE)
      return lonlat
        ? [{ icon, scale: 0.3, lonlat, name: row[name], values: { backFun: () => onMarkerTap(row, lonlat) } }]
        : []
    })
    const centre = around.value!
    addMark([
      ...markers,
      { icon: mapLayers[DISASTERS_LAYER].markerIcon(centre.row), lonlat: centre.at, name: centre.row.DANGECASETITLE },
    ])
  }
  function onMarkerTap(row: Row, at: [number, number]) {
    selected.value = row
    map().setMarkWave(at)
    reveal(at)
    rowList()?.scrollTo(aroundList.rows.indexOf(row))
  }

  let returnToOldView: () => void
  function showSurroundings(row: Row, at: [number, number]) {
    around.value = { row, at }
    isAround.value = 1
    mode.value = 'around'
    returnToOldView = map().returnLater(at)
    searchSurroundings(radius.value)
  }
  /** The map moves only for a `newRadius`, to show the whole circle. */
  function searchSurroundings(newRadius?: number) {
    selected.value = undefined
    if (newRadius) map().drawCircle((radius.value = newRadius), ...around.value!.at)
    rowList()?.scrollToTop()
    void aroundList.reload()
  }
  /** Removes the results of the search from the map, so that the layer can show its markers again. */
  function leaveSurroundings() {
    around.value = undefined
    aroundList.clear()
    map().clearCircle()
    map().removeMarkLayer()
    returnToOldView()
  }

  return { isAround, radius, aroundKind, aroundList, showSurroundings, searchSurroundings, leaveSurroundings }
}
