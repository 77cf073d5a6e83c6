/*
 * Script of the demo page for the map kit. The HTML of the page must contain the element `mapDiv`, a side menu, links
 * for the three sources of base maps, buttons and a legend. The `onclick` attributes in the HTML call the functions
 * that this script sets on `window`.
 */
import 'ol/ol.css'
import type Map from 'ol/Map.js'
import type MapBrowserEvent from 'ol/MapBrowserEvent.js'
import type Overlay from 'ol/Overlay.js'
import type BaseLayer from 'ol/layer/Base.js'
import { aboutDraw } from '@/map/kit/aboutDraw'
import { aboutFeature, type MapMarker, type PopupElements } from '@/map/kit/aboutFeature'
import { aboutLayer, type StoredTilesRecord, type PublicTilesRecord, type TileServerRecord } from '@/map/kit/aboutLayer'
import { createLayerFunctions } from '@/map/kit/mapTool'
import { loadMapSettings } from '@/map/web/settings'
import { aboutOverlay, pClick } from './aboutOverlay'
import { createDemoData, type DemoData, type WithLabelLayer, type OnlineBaseMapRecord } from './jsData'
import { mapModule } from './mapModule'
import './demo.css'

type Marker = MapMarker & { popupHtml: string }
type ChartKind = 'bar' | 'line' | 'pie'

const byId = (id: string) => document.getElementById(id)!
/**
 * Resolves against the base URL of the document, so `./img/a.png` means a file next to the page.
 */
const absoluteUrl = (path: string) => new URL(path, document.baseURI).href

/** Reads map tiles from folders next to the HTML file of the page. */
const tileFolder = {
  // Gives undefined if the request fails, the status is an error or the reply is no image. The
  // last check catches servers that answer a missing file with an HTML page and status 200.
  async read(path: string) {
    const reply = await fetch(absoluteUrl(path)).catch(() => undefined)
    return reply?.ok && reply.headers.get('content-type')?.startsWith('image/')
      ? ((await reply.blob()) as File)
      : undefined
  },
}

/**
 * The three sources of base maps, in this order: offline, intranet, online. Each has a list of base maps, and functions
 * that create the map and its layers.
 */
const MAP_SOURCES = [
  {
    list: 'baseMapOffline',
    map: (r: StoredTilesRecord, at: HTMLElement) => aboutLayer.initMapOffline(r, at, tileFolder),
    // Splits the nested label record from the base record. The result is always [base, labels],
    // and `loadMap` and `MapClickFn` pick the layers by that position.
    layers: ({ zjlayer, ...base }: WithLabelLayer<StoredTilesRecord>) =>
      [base, zjlayer].map((r) =>
        aboutLayer.createLayerOffline(r.url, r.tilesize, r.zerolevelsize, r.layerName, r.imageType, tileFolder),
      ),
  },
  {
    list: 'baseMapIntranet',
    map: (r: TileServerRecord, at: HTMLElement) => aboutLayer.initMap(r, at),
    layers: ({ zjlayer, ...base }: WithLabelLayer<TileServerRecord>) =>
      [base, zjlayer].map((r) =>
        aboutLayer.createLayer(r.dataserverkey, r.url, r.tilesize, r.zerolevelsize, r.layerName),
      ),
  },
  {
    list: 'baseMapOnline',
    map: (r: PublicTilesRecord, at: HTMLElement) => aboutLayer.initMapOnline(r, at),
    layers: (r: OnlineBaseMapRecord) => [
      aboutLayer.createLayerOnline(r.sourcePackageKey, r.url, r.layerName)!,
      aboutLayer.createLayerOnline(r.zjSourcePackageKey, r.url, r.zjLayerName)!,
    ],
  },
] as const
/**
 * The common shape of the three sources. Entries are `unknown` because each source takes only its
 * own kind of record, so `list` must name the list that fits the functions beside it.
 */
interface MapSource {
  list: 'baseMapOffline' | 'baseMapIntranet' | 'baseMapOnline'
  map(entry: unknown, at: HTMLElement): Map
  layers(entry: unknown): BaseLayer[]
}

/**
 * Each pair is spread into `addChartPopup` as its last two arguments, so position must come before
 * name.
 */
const POPUPS: Record<ChartKind, [position: [number, number], overlay: string]> = {
  bar: [[108.2734, 33.6574], 'barOverlay'],
  line: [[77.2734, 28.6574], 'lineOverlay'],
  pie: [[92.2734, 39.6574], 'pieOverlay'],
}

/**
 * The settings must be loaded before `createDemoData` runs, because the server URLs are built into
 * the data at that moment.
 */
export async function startDemo() {
  await loadMapSettings()
  const jsData: DemoData = createDemoData()
  // Index into `MAP_SOURCES`: 0 offline, 1 intranet, 2 online. The page starts with the intranet.
  let loadType = 1
  // `loadMap` replaces `map`, `draw` and `features` together. Code that outlives one map therefore
  // gets a function such as `() => map` and not the value.
  let map: Map
  let draw: ReturnType<typeof aboutDraw>
  let features: ReturnType<typeof aboutFeature>
  const overlays = aboutOverlay(() => map)
  const mapSource = () => MAP_SOURCES[loadType] as unknown as MapSource

  const addLayer = (layer: BaseLayer, zIndex: number) => {
    layer.setZIndex(zIndex)
    map.addLayer(layer)
  }
  function markLink(chosen: Element, name: string) {
    for (const link of chosen.parentElement!.querySelectorAll('a')) link.classList.toggle(name, link === chosen)
  }

  // Builds a new map for the selected source and ties the drawing, marker and layer functions to
  // it. Runs at the start and after each change of source.
  function loadMap() {
    document.getElementById('Map-Layer-Content')?.remove()
    jsData.baseMap = jsData[mapSource().list]
    // Frees the element `map` for the next map. On the first call there is no map yet, hence the
    // `?.`.
    map?.setTarget(undefined)
    map = mapSource().map(jsData.baseMap[0], byId('map'))
    map.on('singleclick', showMarkerText)
    draw = aboutDraw(map)
    features = aboutFeature(map)
    // Only the labels are added here, at z-index 8; the base record was already handed to the
    // source's `map` function.
    const [, labels] = mapSource().layers(jsData.baseMap[0])
    addLayer(labels!, 8)
    // The later fields override `aboutLayer` of the shared `mapTool` and add the functions of this
    // map, so `window.mapTool` has to be set again at each load.
    const tool = { ...mapTool, aboutLayer: createLayerFunctions(map), aboutDraw: draw, aboutFeature: features }
    tool.aboutLayer.addGisTree('map', jsData.GISData)
    Object.assign(window, { map, mapTool: tool })
  }
  // `loadMap` reads this constant, so its first call must come after this line.
  const mapTool = { aboutLayer, mapModule, aboutOverlay: overlays }

  function MapClickFn(link: HTMLElement) {
    if (link.classList.contains('cRed')) return
    markLink(link, 'cRed')
    // The old layers go first: the new ones bear the same names and would be removed with them.
    for (const name of ['baseLayer', 'zjLayer']) aboutLayer.removeLayerByName(map, name)
    const [base, labels] = mapSource().layers(jsData.baseMap[link.id === 'IndexLeft-Map' ? 0 : 1])
    addLayer(base!, 0)
    addLayer(labels!, 8)
  }
  function changaeLoadType(link: HTMLElement) {
    if (!link.classList.contains('occupied')) {
      markLink(link, 'occupied')
      // An id other than `intranet` or `online` selects the offline source.
      loadType = link.id === 'intranet' ? 1 : link.id === 'online' ? 2 : 0
      loadMap()
    }
    markLink(byId('IndexLeft-Map'), 'cRed')
  }

  // ---- markers
  const popupHtmls: Record<string, string> = {}
  let markerPopup: Overlay | undefined
  // Creates the popup elements only if none are in the document, so they are built again after
  // they were taken out of the page.
  function popup(): PopupElements {
    if (!document.getElementById('popup')) {
      const frame = Object.assign(document.createElement('div'), { id: 'popup', hidden: true })
      const closer = Object.assign(document.createElement('a'), { id: 'popup-closer', href: '#', textContent: '×' })
      frame.append(closer, Object.assign(document.createElement('div'), { id: 'popup-content' }))
      byId('mapDiv').append(frame)
    }
    return { container: byId('popup'), content: byId('popup-content'), closer: byId('popup-closer') }
  }
  // The texts are kept by marker id, outside the features. A later marker with the same id
  // replaces the text.
  function addMarkers(records: Marker[]) {
    for (const { id, popupHtml } of records) popupHtmls[String(id)] = popupHtml
    features.addMarkers(records)
    markerPopup = features.addPopupForMarker(popup())
  }
  /** Shows the text of a sample marker that was tapped. */
  function showMarkerText({ pixel, coordinate }: MapBrowserEvent) {
    // The search ends at the first feature for which the callback returns a truthy value, so
    // features without a text, such as drawn shapes, are passed over.
    const text = map.forEachFeatureAtPixel(pixel, (feature) => popupHtmls[String(feature.get('id'))])
    // After `removeAllPopup` the overlay belongs to no map, and a tap then shows nothing.
    if (!text || !markerPopup?.getMap()) return
    const { container, content } = popup()
    content.innerHTML = text
    container.hidden = false
    markerPopup.setPosition(coordinate)
  }
  // Ids start again at `feature0` with each call, while `toTheLonLat` uses the id `featureDW` and
  // so keeps its own text.
  const changeData = (icon: string, points: [number, number][]) =>
    addMarkers(
      points.map((lonlat, i) => ({
        lonlat,
        icon: absoluteUrl(icon),
        id: `feature${i}`,
        name: '',
        popupHtml: `<p>您点击了灾害点图标${lonlat.join(',')}&nbsp;&nbsp;&nbsp;&nbsp;<a href="#">${i}</a></p>`,
      })),
    )
  function toTheLonLat() {
    const lonlat: [number, number] = [116.4736, 40.2145]
    map.getView().setCenter(lonlat)
    const popupHtml = '<p>您点击了灾害点定位图标</p>'
    addMarkers([{ lonlat, icon: absoluteUrl('./img/ZHD_崩塌_32.png'), id: 'featureDW', name: '', popupHtml }])
  }

  // ---- charts
  function getOption(kind: string, colorList: string[]) {
    const { barData, lineData, pieData } = jsData.chartData
    if (kind === 'bar') void overlays.drawChart('barDiv', overlays.barOption(barData, colorList))
    if (kind === 'line') void overlays.drawChart('lineDiv', overlays.lineOption(lineData, colorList))
    if (kind === 'pie') void overlays.drawChart('pieDiv', overlays.pieOption(pieData, colorList))
  }
  // Creates the popup only if it is not on the map, then draws in either case. The frame must
  // exist first, because `drawChart` finds the chart's element by its id.
  function showChart(kind: ChartKind) {
    const id = `${kind}popup`
    if (!byId('mapDiv').querySelector(`#${id}`)) {
      const frame = Object.assign(document.createElement('div'), { id, hidden: true })
      frame.append(Object.assign(document.createElement('div'), { id: `${kind}Div`, className: 'chartbox' }))
      byId('mapDiv').append(frame)
      overlays.addChartPopup(frame, ...POPUPS[kind])
    }
    getOption(kind, jsData.colorList)
  }

  function showDrawnShape() {
    const found = draw.isCircle && draw.getCoordinateInfo()
    if (!found) return
    // A result with `point` is a circle with centre and radius; otherwise it holds lists of x and
    // y values.
    if ('point' in found) alert(`圆心:${found.point.join(',')}  ,  半径:${found.radius}`)
    else alert(`xlist:${found.xlist}  ,  ylist:${found.ylist}`)
  }

  function resize() {
    const [width, height] = [`${innerWidth - 306}px`, `${innerHeight - 2}px`]
    document.querySelector<HTMLElement>('.tituMenu')!.style.height = height
    for (const id of ['mapDiv', 'map']) Object.assign(byId(id).style, { width, height })
    // OpenLayers has to be told that its element changed size. The first call comes before
    // `loadMap`, when there is no map yet.
    map?.updateSize()
  }

  // Uses the records and colours of the bar chart, so that the legend matches the bars.
  const addTuli = () => overlays.addTuliForChart(jsData.chartData.barData, jsData.colorList)
  // The keys are ids of buttons that must exist in the page. The functions read `draw` and
  // `features` at the click, so they act on the current map.
  const buttons: Record<string, () => void> = {
    clearDraw: () => draw.clearDrawSource(),
    getPoint: showDrawnShape,
    addMarker() {
      features.removeAllMarkers()
      changeData('./img/ZHD_崩塌_16.png', jsData.lonlatArr)
    },
    delMarker: () => features.removeAllMarkers(),
    barBtn() {
      showChart('bar')
      // Assigning `onclick` replaces the earlier handler, so repeated taps on the bar button don't
      // pile up listeners.
      byId('addTuli').onclick = addTuli
    },
    lineBtn: () => showChart('line'),
    pieBtn: () => showChart('pie'),
    delPop: () => overlays.removeAllPopup(),
  }
  for (const [id, run] of Object.entries(buttons)) byId(id).addEventListener('click', run)

  // The order counts: `initMapBox` creates the element `map`, which `resize` and `loadMap` look
  // up, and `resize` gives it a size before the map is created.
  mapModule.initMapBox('mapDiv', 'map')
  mapModule.changeBaseLayerTool('mapDiv', MapClickFn)
  mapModule.surveyTool('mapDiv', 'images/index/', () => draw)
  resize()
  addEventListener('resize', resize)
  loadMap()
  Object.assign(window, {
    loadMap,
    MapClickFn,
    changaeLoadType,
    toTheLonLat,
    changeData,
    getOption,
    resize,
    pClick,
    jsData,
  })
}
