/* A map with markers, lines and circles. The pages of the app show it directly, not in a frame. */
import Feature from 'ol/Feature.js'
import Map from 'ol/Map.js'
import Overlay from 'ol/Overlay.js'
import View from 'ol/View.js'
import { boundingExtent } from 'ol/extent.js'
import LineString from 'ol/geom/LineString.js'
import Point from 'ol/geom/Point.js'
import { circular } from 'ol/geom/Polygon.js'
import { defaults } from 'ol/interaction/defaults.js'
import VectorImageLayer from 'ol/layer/VectorImage.js'
import VectorSource from 'ol/source/Vector.js'
import CircleStyle from 'ol/style/Circle.js'
import Fill from 'ol/style/Fill.js'
import Icon from 'ol/style/Icon.js'
import Stroke from 'ol/style/Stroke.js'
import Style from 'ol/style/Style.js'
import { files } from '@/platform/files'
import { fallBackToStoredTiles, Vorandel } from '../tiles/layers'
import { createStoredTileLayers } from '../tiles/storedTiles'
import { getLayerCatalogue, loadLayerCatalogue } from '../view/catalogue'
import { listOfflineMapSets, OFFLINE_MAPS_FOLDER } from '../view/offlineSets'
import 'ol/ol.css'
import './nativeMap.css'

/** Position in degrees, as numbers or strings, because records contain both. */
export interface MapPosition {
  longitude: number | string
  latitude: number | string
}
export interface MapCentre extends MapPosition {
  /**
   * Zoom level; at level 0 the world is 256 pixels wide. Missing: a new map starts at level 12, and an existing map
   * keeps its level.
   */
  scale?: number
  /** Pixels that the page covers at the top, right, bottom and left. The centre is in the middle of the rest. */
  coveredMargins?: number[]
}
export interface Marker extends MapPosition {
  id: number | string
  iconPath: string
  /** Size on the screen in pixels. */
  width: number
  height: number
  title?: string
  callout?: { content: string; borderRadius: number }
}
export interface Line {
  points: MapPosition[]
  color: string
  width: number
}
export interface Circle extends MapPosition {
  /** Radius on the ground in metres. */
  radius: number
  fillColor: string
  color: string
  strokeWidth: number
}
export interface MapContent {
  markers: Marker[]
  polyline: Line[]
  circles: Circle[]
  satellite: boolean
  /** Position of the phone. */
  own: MapPosition | undefined
}

const degrees = ({ longitude, latitude }: MapPosition) => [Number(longitude), Number(latitude)]
const resolutionOf = (scale: number) => 360 / 256 / 2 ** scale
const [MIN_ZOOM, MAX_ZOOM] = [3, 18]
/** A tap selects a marker up to this distance in pixels, because a thumb is wider than a marker. */
const TAP_TOLERANCE = 12

function layer(zIndex: number) {
  const source = new VectorSource()
  // Draw the layer as one image that moves with the map. The image is larger than the map, so that no edge is empty
  // while the user moves the map.
  return { source, layer: new VectorImageLayer({ source, zIndex, imageRatio: 1.6 }) }
}

/** Despite its name, drawn by the same map library as the other maps, not by the phone. */
export interface NativeMap {
  show<K extends keyof MapContent>(what: K, value: MapContent[K]): void
  moveTo(centre: MapCentre): void
  dispose(): void
}

/** Creates the map in an element. `undefined`: the list of base maps could not be loaded. */
export async function createNativeMap(
  element: HTMLElement,
  centre: MapCentre,
  onTap: (marker: string | undefined) => void,
): Promise<NativeMap | undefined> {
  if (!(await loadLayerCatalogue())) return undefined

  const [circles, lines, own, markers] = [layer(30), layer(31), layer(32), layer(33)]
  const view = new View({
    projection: 'EPSG:4326',
    center: degrees(centre),
    resolution: resolutionOf(centre.scale ?? 12),
    maxResolution: resolutionOf(MIN_ZOOM),
    minResolution: resolutionOf(MAX_ZOOM),
  })
  const map = new Map({
    target: element,
    controls: [],
    pixelRatio: Math.min(devicePixelRatio, 2),
    interactions: defaults({ pinchRotate: false, altShiftDragRotate: false }),
    layers: [circles, lines, markers, own].map((l) => l.layer),
    view,
  })
  const watcher = new ResizeObserver(() => map.updateSize())
  watcher.observe(element)

  // ---- base maps (vector map or satellite images) with their labels
  let tiles: ReturnType<typeof Vorandel.newVorandelLayer>[] = []
  function showBaseMap(satellite: boolean) {
    const { maplist } = getLayerCatalogue()
    const chosen = maplist[satellite ? 1 : 0] ?? maplist[0]!
    tiles.forEach((old) => map.removeLayer(old))
    tiles = [chosen.map, chosen.note].map(({ dataserverkey, url, tilesize, zerolevelsize, layerName, zIndex }) => {
      const tileLayer = Vorandel.newVorandelLayer(dataserverkey, url, tilesize, zerolevelsize, layerName)
      tileLayer.setZIndex(zIndex)
      return tileLayer
    })
    tiles.forEach((made) => map.addLayer(made))
    fallBackToStoredTiles(showStored, tiles)
  }
  /**
   * Layers of the tiles that are stored on the phone. They are shown under all other layers when online tiles fail to
   * load.
   */
  let storedTileLayers: ReturnType<typeof createStoredTileLayers> = []
  async function showStored() {
    const sets = await listOfflineMapSets(files)
    if (!sets.length) return false
    storedTileLayers.forEach((old) => map.removeLayer(old))
    storedTileLayers = createStoredTileLayers(
      files,
      sets.map((set) => `${OFFLINE_MAPS_FOLDER}/${set}`),
    )
    storedTileLayers.forEach((made) => map.addLayer(made))
    return true
  }
  showBaseMap(false)

  // ---- markers
  const styles: Record<string, Style> = {}
  const styleOf = ({ iconPath, width, height }: Marker) =>
    (styles[`${iconPath} ${width} ${height}`] ??= new Style({
      image: new Icon({ src: iconPath, width, height }),
      // Draw the selected marker on top of the others. The file name of its icon contains "_1".
      zIndex: iconPath.includes('_1') ? 1 : 0,
    }))
  let shownMarkers: Record<string, { marker: Marker; feature: Feature }> = {}
  function showMarkers(given: Marker[]) {
    const oldMarkers = shownMarkers
    shownMarkers = {}
    const added: Feature[] = []
    for (const marker of given) {
      const old = oldMarkers[marker.id]
      const feature = old?.feature ?? new Feature()
      if (old?.marker !== marker) {
        feature.setGeometry(new Point(degrees(marker)))
        feature.setStyle(styleOf(marker))
        feature.set('marker', marker)
      }
      if (!old) added.push(feature)
      delete oldMarkers[marker.id]
      shownMarkers[marker.id] = { marker, feature }
    }
    const removed = Object.values(oldMarkers).map(({ feature }) => feature)
    if (removed.length > 100) {
      markers.source.clear()
      markers.source.addFeatures(Object.values(shownMarkers).map(({ feature }) => feature))
    } else {
      markers.source.removeFeatures(removed)
      markers.source.addFeatures(added)
    }
    if (labelledMarker && !shownMarkers[labelledMarker]) showLabel()
  }

  // ---- label over a tapped marker
  const label = document.createElement('div')
  label.className = 'native-callout'
  const bubble = new Overlay({ element: label, positioning: 'bottom-center', offset: [0, -14], stopEvent: false })
  map.addOverlay(bubble)
  let labelledMarker = ''
  function showLabel(marker?: Marker) {
    labelledMarker = marker ? String(marker.id) : ''
    label.textContent = marker?.callout?.content ?? ''
    label.style.borderRadius = `${marker?.callout?.borderRadius ?? 0}px`
    bubble.setPosition(marker?.callout?.content ? degrees(marker) : undefined)
  }

  // Use `click`, not `singleclick`, which waits for a possible double tap before it reacts.
  map.on('click', ({ pixel }) => {
    const hit = map.forEachFeatureAtPixel(pixel, (feature) => feature.get('marker') as Marker, {
      layerFilter: (l) => l === markers.layer,
      hitTolerance: TAP_TOLERANCE,
    })
    showLabel(hit)
    onTap(hit && String(hit.id))
  })

  const show: { [K in keyof MapContent]: (value: MapContent[K]) => void } = {
    markers: showMarkers,
    polyline(given) {
      lines.source.clear()
      lines.source.addFeatures(
        given.map(({ points, color, width }) => {
          const line = new Feature(new LineString(points.map(degrees)))
          line.setStyle(new Style({ stroke: new Stroke({ color, width }) }))
          return line
        }),
      )
    },
    circles(given) {
      circles.source.clear()
      circles.source.addFeatures(
        given.map((circle) => {
          const area = new Feature(circular(degrees(circle), circle.radius, 96))
          const stroke = new Stroke({ color: circle.color, width: circle.strokeWidth })
          area.setStyle(new Style({ fill: new Fill({ color: circle.fillColor }), stroke }))
          return area
        }),
      )
    },
    satellite: showBaseMap,
    own(place) {
      own.source.clear()
      if (!place) return
      const dot = new Feature(new Point(degrees(place)))
      const [fill, stroke] = [new Fill({ color: '#0078ff' }), new Stroke({ color: '#fff', width: 3 })]
      dot.setStyle(new Style({ image: new CircleStyle({ radius: 8, fill, stroke }) }))
      own.source.addFeature(dot)
    },
  }

  return {
    show: (what, value) => show[what](value),
    moveTo(to) {
      view.cancelAnimations()
      view.fit(boundingExtent([degrees(to)]), {
        minResolution: to.scale === undefined ? view.getResolution() : resolutionOf(to.scale),
        size: map.getSize(),
        padding: to.coveredMargins,
        duration: 300,
      })
    },
    dispose() {
      watcher.disconnect()
      map.dispose()
    },
  }
}
