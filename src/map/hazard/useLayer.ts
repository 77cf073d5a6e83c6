/* One layer of the hazard map at a time: its rows, their markers, and bubbles while the map is seen from afar. */
import { computed, ref, shallowRef, watch } from 'vue'
import { positionOf } from '@/core/fieldMap'
import type { Row } from '@/platform/types'
import { stateOf } from '../editor/editor'
import { viewExtent } from '../editor/markers'
import type { ZoomEvent } from '../editor/options'
import type { MapMarker } from '../kit/aboutFeature'
import { mapRows, type Answer } from '../list/rows'
import type { MapOperations } from '../view/operations'
import { regionCounts } from './clusters'
import { PAGE, layerKinds, type Active, type Extent, type LayerKind, type State } from './layers'
import { rowsFrom, type MapPage } from './shown'
import { weatherForecast, type Forecast, type Tab } from './weather'

/** `first`: the layer at the start. `state`: what the filters say. */
export function useLayer(page: MapPage, { first, state, user }: { first: Active; state: State; user: Row }) {
  const { map, rowList, reveal, mode, selected, around, messages, requests } = page
  const rowsOf = rowsFrom(requests)

  /** Number of the layer on the map: 1 points, 2 cases, 3 weather warnings, 4 devices. */
  const isActive = ref<Active>(first in layerKinds ? first : 1)
  const layer = computed((): Omit<LayerKind, 'list'> => layerKinds[isActive.value])
  const notLoaded = (label: string) => messages.toast(`${label}没有加载出来，请再点一次图层`)
  const editor = () => map().mapCtlExt
  const levels = () => stateOf(editor()).levels!

  /** The view whose records are listed; without one the list goes by pages. */
  const extent = shallowRef<Extent>()
  /** The one whose points stand on the map. */
  let shown: Extent | undefined
  const forecast = weatherForecast(requests, user)
  const currentTab = ref<Tab>('a')
  const xzqhWord = ref('')
  /** The day of the latest forecast, while that is shown. */
  const newest = ref('')

  let toFirst: MapOperations['centerTo']
  /** What was chosen as the rows were asked for. */
  let held: Row | undefined
  function ask(page: number): Promise<Answer | Forecast | undefined> {
    if (page === 1) [toFirst, held] = [map().centerLater(), selected.value]
    if (isActive.value === 3) return forecast(currentTab.value, state, page)
    const { list, counts } = layerKinds[isActive.value]
    return extent.value && counts ? inView() : rowsOf(list(state, page))
  }
  async function inView(): Promise<Answer | undefined> {
    const { counts, sift } = layerKinds[isActive.value] as LayerKind
    // After a failure the map may have gone on, or back.
    extent.value = levels().area(viewExtent(stateOf(editor())))
    const found = await rowsOf(counts!.view(state, extent.value), true)
    return found && sift ? { ...found, rows: sift(found.rows, state) } : found
  }
  const list = mapRows(PAGE, ask, show)
  // When the list is in sight, it shows by itself that it failed.
  watch(
    () => list.state,
    (now) => {
      if (now !== 'failed') return
      // The map asks again when it leaves what is shown.
      levels().shows(shown)
      if (mode.value === 'map') notLoaded(layer.value.label)
    },
  )

  // ---- the map

  const at = (row: Row) => positionOf(row[layer.value.fields.longitude], row[layer.value.fields.latitude])
  /** The markers of the rows in the list, kept to be drawn again when others have taken their place on the map. */
  const args = shallowRef<MapMarker[]>([])

  function show(answer: Answer & Partial<Forecast>, from: number) {
    const { removeMarkers, addMark } = map()
    const rows = list.rows.slice(from)
    if (isActive.value === 3) {
      const failed = () => notLoaded(layer.value.label)
      // More rows have the same areas.
      if (!from)
        editor().loadGeoJsonFile(
          answer.areas && [{ geoJsonUrl: answer.areas.url, geoJsonStyle: answer.areas.style, failed }],
        )
      if (answer.summary) xzqhWord.value = answer.summary
      newest.value = answer.newest ?? ''
      return
    }
    keepSelection(from)
    // Seen from afar, points are bubbles.
    if (isActive.value !== 2 && !extent.value) return
    if (!from) {
      args.value = []
      if (!around.value) removeMarkers()
      editor().removeClusterMarker()
      shown = extent.value
      levels().shows(shown)
    }
    const markers = rows.flatMap((row): MapMarker[] => {
      const lonlat = at(row)
      return lonlat
        ? [{ icon: layer.value.markerIcon(row), lonlat, name: '', values: { backFun: () => tapped(row) } }]
        : []
    })
    args.value = args.value.concat(markers)
    // While the map shows what lies around a case, these markers wait.
    if (around.value) return
    if (isActive.value === 2 && markers[0] && !from && !selected.value) toFirst(markers[0].lonlat)
    addMark(markers)
  }

  /** Whoever filters or sorts wants to see the first rows. */
  let isAnew = false
  /** Moving the map changes the list; what was chosen stays chosen, wherever it stands now. */
  function keepSelection(from: number) {
    const wasAnew = isAnew
    isAnew = false
    const { key } = layer.value.fields
    const before = selected.value
    if (!before) return
    const index = list.rows.findIndex((row) => row[key] === before[key])
    // It stands on a later page.
    if (index < 0 && !wasAnew && list.state === 'more') return
    selected.value = list.rows[index]
    if (index < 0) {
      map().removeMarkWave()
      // Tapped since then, it has led the map away from those that have come.
      if (before !== held) toFirst = map().centerTo
    } else if (!from && !wasAnew) requestAnimationFrame(() => rowList()?.scrollTo(index))
  }

  function tapped(row: Row) {
    map().setMarkWave(at(row)!)
    selected.value = row
    if (mode.value === 'map') mode.value = 'list'
    reveal(at(row)!)
    rowList()?.scrollTo(list.rows.indexOf(row))
  }

  const countsOf = regionCounts(requests)
  let level = '省'
  /** Changes with every question, and when the map turns to something else: earlier answers are dropped. */
  let counting = 0
  async function drawCounts() {
    const mine = ++counting
    const bubbles = await countsOf(layer.value as LayerKind, state, level)
    if (mine !== counting) return
    if (bubbles) editor().addMarkerCluster(bubbles)
    else notLoaded(layer.value.label)
  }

  /** Where the phone is, and a row that was tapped, stay marked. */
  function clearData() {
    counting++
    args.value = []
    shown = undefined
    map().removeMarkers()
    editor().removeClusterMarker()
  }

  /** The map shows another level, or at the nearest one a part that is not loaded. */
  const zoomEvent: ZoomEvent = (_zoom, XZJB, view) => {
    const wasView = extent.value
    level = XZJB
    extent.value = XZJB === '数据' ? (view as Extent) : undefined
    if (!layer.value.counts) return
    // From points to points: the old ones stay until the others are there.
    const pans = !!extent.value && !!shown
    if (!pans) clearData()
    if (extent.value) return void list.reload(pans)
    void drawCounts()
    if (!wasView) return
    if (mode.value === 'list') void list.reload()
    else list.clear()
  }

  /** Loads list, markers and bubbles again, after a filter has changed or for the `same` ones. */
  function getListData(same = false) {
    isAnew = !same
    rowList()?.toTop()
    shown = undefined
    void list.reload()
    if (layer.value.counts && !extent.value) void drawCounts()
  }

  function choose(kind: Active) {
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

  return { isActive, layer, extent, currentTab, xzqhWord, newest, list, at, args, zoomEvent, getListData, choose }
}
