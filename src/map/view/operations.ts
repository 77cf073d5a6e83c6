/* Operations that pages call on the map component, for markers, areas, positions and the view. */
import Feature from 'ol/Feature.js'
import Overlay from 'ol/Overlay.js'
import type { Coordinate } from 'ol/coordinate.js'
import type { Extent } from 'ol/extent.js'
import WKT from 'ol/format/WKT.js'
import Circle from 'ol/geom/Circle.js'
import MultiPolygon from 'ol/geom/MultiPolygon.js'
import Point from 'ol/geom/Point.js'
import type BaseLayer from 'ol/layer/Base.js'
import VectorLayer from 'ol/layer/Vector.js'
import VectorSource from 'ol/source/Vector.js'
import CircleStyle from 'ol/style/Circle.js'
import Fill from 'ol/style/Fill.js'
import Icon from 'ol/style/Icon.js'
import Stroke from 'ol/style/Stroke.js'
import Style from 'ol/style/Style.js'
import { computed, shallowRef } from 'vue'
import { inaccuracyWarning } from '@/core/accuracy'
import type { Device, PositionFix, Messages } from '@/platform/types'
import type { VectorEditor } from '../editor/editor'
import { aboutFeature, type MapMarker } from '../kit/aboutFeature'
import { baiduDecrypt, gcj02towgs84, type LonLat } from '../web/common'
import { toWebFileUrl } from '../web/settings'
import { createViewMoves, toNumbers, type Position } from './viewMoves'

const areaStyle = (fill: string, stroke: string) =>
  new Style({
    fill: new Fill({ color: fill }),
    stroke: new Stroke({ color: stroke, width: 2 }),
    image: new CircleStyle({ radius: 7, fill: new Fill({ color: '#ffcc33' }) }),
  })

/**
 * Parses an extent of four numbers joined by commas. `undefined`: the user has no area, so the text contains "null" or
 * zeros.
 */
export function parseExtent(text: string | undefined): Extent | undefined {
  if (!text || text.includes('null') || text === '0,0,0,0') return undefined
  const extent = text.split(',').map(Number)
  return extent.length === 4 && extent.every(Number.isFinite) ? extent : undefined
}

/**
 * Returns a function that converts "1143005" (degrees, minutes, seconds) to degrees. `digits` is the number of digits
 * for the degrees.
 */
const degreeConvert = (digits: number) => (text: string) => {
  const parts = [text.slice(0, digits), text.slice(digits, digits + 2), text.slice(digits + 2)]
  const [d, m, s] = parts.map((part) => Math.abs(Number(part))) as [number, number, number]
  return (d + m / 60 + s / 3600).toFixed(8)
}
export const degreeConvertLon = degreeConvert(3)
export const degreeConvertLat = degreeConvert(2)

export function createMapOperations(
  ctl: VectorEditor,
  device: Device,
  messages: Messages,
  coveredMargins: () => number[],
) {
  const map = ctl.getMap()
  const view = map.getView()
  const { fit, centerTo, moveTo, zoomBy, centerLater, returnLater } = createViewMoves(map, coveredMargins)
  const markers = aboutFeature(map)

  let iconSource: VectorSource | undefined
  let tagSource: VectorSource | undefined
  let tagLayers: BaseLayer[] = []
  let highlightLayers: BaseLayer[] = []
  let vectorCircle: BaseLayer | undefined

  const removeLayers = (layers: BaseLayer[]) => layers.forEach((layer) => map.removeLayer(layer))
  const addVectorLayer = (source: VectorSource, zIndex?: number) => {
    const layer = new VectorLayer({ source, zIndex })
    map.addLayer(layer)
    return layer
  }

  const pulse = Object.assign(document.createElement('div'), { className: 'css_animation', hidden: true })
  const locationLayer = new Overlay({ element: pulse, positioning: 'center-center', stopEvent: false })
  map.addOverlay(locationLayer)

  /** Adds the location icon. It is invisible until `setIconLocation` sets its position. */
  function addDingWeiIcon() {
    const feature = new Feature()
    const image = new Icon({ src: toWebFileUrl('../../img/location.png'), anchor: [0.5, 1], scale: 0.6 })
    feature.setStyle(new Style({ image }))
    const sourceVector = new VectorSource({ features: [feature] })
    return { feature, sourceVector, layer: addVectorLayer(sourceVector, 33) }
  }
  const locationIcon = addDingWeiIcon()
  const setIconLocation = (at: Position) => locationIcon.feature.setGeometry(new Point(toNumbers(at)))
  const hideLocation = () => locationIcon.feature.setGeometry(undefined)
  /**
   * The latest search for the phone's position, while it is running. Choosing a position ends the search, so that the
   * phone's position does not replace the chosen position later.
   */
  const currentSearch = shallowRef<object>()
  const endSearch = () => void (currentSearch.value = undefined)

  const removeMarkWave = () => void (pulse.hidden = true)
  const clearCircle = () => {
    if (vectorCircle) map.removeLayer(vectorCircle)
    vectorCircle = undefined
  }

  const geometryOf = (type: string, at: Coordinate | Coordinate[]) => {
    if (type === 'MultiPolygon') return new MultiPolygon([[at as Coordinate[]]])
    return type === 'Point' ? new Point(at as Coordinate) : undefined
  }

  return {
    /** Draws the outline of an area and moves the map to `extent`. Ignores an area that can't be read. */
    addRegion(wkt?: string, extent?: string) {
      if (wkt) {
        try {
          ctl.addAreaGeometry([new WKT().readFeature(wkt) as Feature], 3, '#73B2FF')
        } catch (error) {
          console.error('The area is no WKT', error)
        }
      }
      const box = parseExtent(extent)
      if (box) fit(box)
    },

    removeMarkLayer() {
      markers.removeAllMarkers(iconSource)
      hideLocation()
      removeMarkWave()
      tagSource = undefined
      removeLayers([...tagLayers, ...highlightLayers])
      tagLayers = []
      highlightLayers = []
    },
    /** Removes the markers that `addMark` added, and nothing else. */
    removeMarkers: () => markers.removeAllMarkers(iconSource),
    addMark: (list: MapMarker[]) => void (iconSource = markers.addMarkers(list, iconSource)),

    /** Marks a position with a ring. `hasMarker`: whether the ring surrounds a marker. Without one, the ring is small. */
    setMarkWave(at: Position, hasMarker = true) {
      pulse.hidden = false
      pulse.classList.toggle('small', !hasMarker)
      setTimeout(() => locationLayer.setPosition(toNumbers(at)), 50)
    },
    removeMarkWave,

    flyTo(at: Position) {
      endSearch()
      moveTo(at)
    },
    moveTo,
    centerTo,
    centerLater,
    /**
     * Centres the map on a marker if the bottom sheet covers this marker. `top` is the upper edge of the sheet in the
     * window.
     */
    keepAbove(at: Position, top: number) {
      endSearch()
      const [, y = 0] = map.getPixelFromCoordinate(toNumbers(at))
      if (y + map.getViewport()!.getBoundingClientRect().top > top - 20) centerTo(at, { duration: 300 })
    },
    setIconLocation,
    removeIconLocation() {
      endSearch()
      hideLocation()
    },
    toSetZoom: (zoom: number) => view.setZoom(zoom),
    /** Zooms in, despite its name. The button "+" calls this function. */
    zoomOut: () => zoomBy(1),
    zoomIn: () => zoomBy(-1),

    /** Whether the map is waiting for the phone's position. */
    isLocating: computed(() => !!currentSearch.value),
    async toLocation(callback?: (at: LonLat, fix: PositionFix) => void) {
      const ownSearch = (currentSearch.value = {})
      // Request only coordinates, no postal address: no page needs it, and it may take a minute on a slow connection.
      const fix = await device.locate({ datum: 'wgs84' })
      if (currentSearch.value !== ownSearch) return
      endSearch()
      if (!fix) return void messages.dialog({ title: '提示', text: '定位失败', ok: '确定', cancel: false })
      const position: LonLat = [fix.longitude, fix.latitude]
      setIconLocation(position)
      moveTo(position)
      messages.toast(inaccuracyWarning(fix.accuracy))
      callback?.(position, fix)
    },

    /** Draws a circle around a position, and shows it whole. `radius` is in kilometres; one degree counts as 100 km. */
    drawCircle(radius: number, longitude: number | string, latitude: number | string) {
      clearCircle()
      const geometry = new Circle(toNumbers([longitude, latitude]), Number(radius) / 100)
      const circle = new Feature(geometry)
      circle.setStyle(areaStyle('rgba(211, 255, 254, 0.7)', '#0079fe'))
      vectorCircle = addVectorLayer(new VectorSource({ features: [circle] }))
      // A running animation, such as the flight to a tapped row, would move the map away again.
      view.cancelAnimations()
      fit(geometry.getExtent())
    },
    clearCircle,
    returnLater,

    addLayer(layer: BaseLayer, bounds?: Extent) {
      map.addLayer(layer)
      if (bounds?.length === 4) fit(bounds)
    },
    removeLayer: (layer: BaseLayer) => void map.removeLayer(layer),

    /**
     * Marks a point, or an area with these corners. A tap on the mark calls `backFun` in `values`, like a tap on a
     * marker.
     */
    addTagging(type: string, coordinates: Coordinate | Coordinate[], values?: MapMarker['values']) {
      const geometry = geometryOf(type, coordinates)
      if (!geometry) return
      if (!tagSource) tagLayers.push(addVectorLayer((tagSource = new VectorSource())))
      const tag = new Feature({ geometry, name: '拐点坐标标注', values })
      tag.setStyle(areaStyle('rgba(252, 216, 107, 0.35)', '#ffcc33'))
      tagSource.addFeature(tag)
    },
    addTaggingHeightLight(rings: Coordinate[][]) {
      removeLayers(highlightLayers)
      highlightLayers = rings.map((ring) => {
        const feature = new Feature({ geometry: geometryOf('MultiPolygon', ring), name: '拐点坐标标注2' })
        feature.setStyle(areaStyle('rgba(252, 216, 107, 0.35)', 'red'))
        return addVectorLayer(new VectorSource({ features: [feature] }))
      })
    },

    addDingWeiIcon,
    gcj02towgs84,
    baiduDecrypt,
    degreeConvertLon,
    degreeConvertLat,
  }
}
export type MapOperations = ReturnType<typeof createMapOperations>
