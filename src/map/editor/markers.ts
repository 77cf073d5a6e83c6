/* Shows the data of pages on the editor's map: markers, numbers of points per region, outlines of areas, and tracks. */
import Feature from 'ol/Feature.js'
import Overlay from 'ol/Overlay.js'
import type { Coordinate } from 'ol/coordinate.js'
import type { Extent } from 'ol/extent.js'
import LineString from 'ol/geom/LineString.js'
import Point from 'ol/geom/Point.js'
import type BaseLayer from 'ol/layer/Base.js'
import VectorLayer from 'ol/layer/Vector.js'
import Cluster from 'ol/source/Cluster.js'
import { getDistance } from 'ol/sphere.js'
import CircleStyle from 'ol/style/Circle.js'
import Fill from 'ol/style/Fill.js'
import Icon from 'ol/style/Icon.js'
import Stroke from 'ol/style/Stroke.js'
import Style, { type StyleLike } from 'ol/style/Style.js'
import Text from 'ol/style/Text.js'
import { readPosition } from '@/core/degrees'
import { readNonZeroPosition } from '@/core/mapSymbols'
import type { Bounds } from '../tiles/layers'
import type { LonLat } from '../web/common'
import { toWebFileUrl } from '../web/settings'
import type { ClusterMarker } from './shapes'
import { EARTH_RADIUS, calculateMoveDurationMs, doRectanglesOverlap } from './measure'
import { roundZoom, type Extent4 } from './levels'
import {
  removeClusterMarker,
  removeCustomMarker,
  removeMarker,
  clearAndRemoveLayer,
  uuid,
  createVectorSource,
  type EditorState,
} from './state'
import { createDotImage, createShapeStyle, pointIcon } from './styles'

export interface Marker {
  location: LonLat
  url: string
  scale?: number
}

const pointAt = (location: Coordinate) => new Feature(new Point(location.map(Number)))

function addVectorLayer(e: EditorState, zIndex: number, features: Feature[], style?: StyleLike, name?: string) {
  const source = createVectorSource()
  source.addFeatures(features)
  const layer = new VectorLayer({ source, zIndex, style, properties: { name } })
  e.map.addLayer(layer)
  return layer
}

// ---- clustering by administrative level

export const getViewExtent = (e: EditorState) => e.map.getView().calculateExtent(e.map.getSize()) as Extent4

/**
 * Calls the page's `zoomEvent` when the page has to load data. Unless the request is marked `atOnce`, waits until the
 * map has stopped moving, so that an animation causes only one call. Call `showCluster` first: it updates `e.zoom`.
 */
export function changeCluster(e: EditorState, by: 'zoom' | 'pan') {
  const { isAreaCluster, zoomEvent } = e.options
  if (!isAreaCluster || !zoomEvent || !e.levels) return
  const dataRequest = e.levels.viewChanged(by, e.zoom, getViewExtent(e))
  if (!dataRequest) return
  const extent = dataRequest.extent ?? e.levels.largeExtent
  const report = () => zoomEvent(e.zoom, dataRequest.XZJB, extent, (markers) => addMarkerCluster(e, markers))
  clearTimeout(e.clusterTimeoutFlag)
  if (dataRequest.atOnce) report()
  else e.clusterTimeoutFlag = setTimeout(report, e.locationTime)
}

/** Updates `e.zoom`, and the distance in pixels within which markers form a cluster. */
export function showCluster(e: EditorState) {
  e.zoom = roundZoom(e.map.getView().getZoom() ?? 0)
  const { isCluster, highClusterZoom, distance } = e.options
  const source = e.markerLayer?.getSource()
  if (isCluster && highClusterZoom && source instanceof Cluster)
    source.setDistance(e.zoom > highClusterZoom ? 0 : (distance ?? 0))
}

/** Shows the number of points in each region as bubbles, in place of the old bubbles. */
export function addMarkerCluster(e: EditorState, markers?: ClusterMarker[]) {
  removeMarker(e)
  removeClusterMarker(e)
  if (!markers) return
  const features = markers.map(({ location, dataCount, url }) => {
    const feature = pointAt(location)
    feature.setStyle(
      new Style({
        image: new Icon({ src: toWebFileUrl(url || '../../js/ico/bubble-1.png'), anchor: [0.5, 0.25] }),
        text: new Text({ text: String(dataCount), offsetY: 7, fill: new Fill({ color: '#ffffff' }) }),
      }),
    )
    return feature
  })
  e.markerLayerCluster = addVectorLayer(e, 70000, features)
}

// ---- markers and points

/** Returns a style function for clusters. The function creates the style for each number of markers only once. */
function clusterLook(): StyleLike {
  const looks = new Map<number, Style>()
  return (cluster) => {
    const members = cluster.get('features') as Feature[]
    if (members.length === 1) return members[0]!.getStyle() as Style
    const knownStyle = looks.get(members.length)
    if (knownStyle) return knownStyle
    const look = new Style({
      image: new CircleStyle({
        radius: 10,
        fill: new Fill({ color: '#3399CC' }),
        stroke: new Stroke({ color: '#fff' }),
      }),
      text: new Text({ text: String(members.length), fill: new Fill({ color: '#fff' }) }),
    })
    looks.set(members.length, look)
    return look
  }
}

/** Replaces all markers on the map. */
export function addMarker(e: EditorState, markers: Marker[]) {
  removeMarker(e)
  removeCustomMarker(e)
  const features = markers.map(({ location, url, scale }) => {
    const feature = pointAt(location)
    feature.setStyle(new Style({ image: new Icon({ src: toWebFileUrl(url), scale: scale || 0.2 }) }))
    return feature
  })
  if (!e.options.isCluster) {
    e.markerLayer = addVectorLayer(e, 30, features)
    return
  }
  const source = createVectorSource()
  source.addFeatures(features)
  const cluster = new Cluster({ source, distance: Math.trunc(e.options.distance ?? 0) })
  e.markerLayer = new VectorLayer({ source: cluster, zIndex: 30, style: clusterLook() }) as unknown as VectorLayer
  e.map.addLayer(e.markerLayer)
}

/**
 * Draws a point at typed coordinates and moves the map there. Returns the point, or false if the coordinates are
 * invalid.
 */
export function showPoint(
  e: EditorState,
  id: string | number | undefined,
  longitude: unknown,
  latitude: unknown,
  icon: string,
): Feature | false {
  const location = readPosition(longitude, latitude)
  if (!location) return false
  e.map.getView().animate({ center: location, duration: 1500 })
  const feature = pointAt(location)
  const style = createShapeStyle({
    GeoType: 'Point',
    FillColor: 'rgba(255,255,0,0.8)',
    LineColor: 'rgba(0,0,255,1.0)',
    LineWidth: 1,
  })
  if (icon) style.setImage(pointIcon(icon))
  feature.setStyle(style)
  feature.set('pointIcon', icon)
  feature.setId(id ?? uuid())
  e.featuresBak.push(feature)
  e.vectorDrawSource.addFeature(feature)
  return feature
}

/** Marks the corners of shapes with red dots. */
export function addPointToPointLayer(e: EditorState, positions: Coordinate[], isClear = false) {
  if (isClear) e.vectorPointSource.clear()
  const style = new Style({ image: createDotImage(4, 'rgba(255, 0, 0, 1.0)', 'rgba(0, 0, 0, 0.8)') })
  const marks = positions.map((position) => pointAt(position.slice(0, 2)))
  marks.forEach((mark) => mark.setStyle(style))
  e.vectorPointSource.addFeatures(marks)
}

// ---- moving the view

/** Shows a pulsing circle at a position. */
export function flashCss(e: EditorState, location: Coordinate) {
  removeMarker(e)
  e.shell.pulse.hidden = false
  e.locationLayer = new Overlay({
    element: e.shell.pulse,
    positioning: 'center-center',
    stopEvent: false,
    position: location,
  })
  e.map.addOverlay(e.locationLayer)
}

export function flyTo(e: EditorState, location: LonLat, zoom?: number) {
  const view = e.map.getView()
  const distance = getDistance(view.getCenter() ?? location, location, EARTH_RADIUS)
  view.animate({ center: location, duration: calculateMoveDurationMs(distance), ...(zoom !== undefined && { zoom }) })
}

/** Moves the map to the first position. `isAmEnable`: also shows a pulsing circle there. */
export function addLocation(
  e: EditorState,
  locations: { longitude: number | string; latitude: number | string }[],
  isAmEnable?: boolean,
  zoomLevel?: number,
) {
  const location = readNonZeroPosition(locations[0]?.longitude, locations[0]?.latitude)
  if (!location) return
  const view = e.map.getView()
  if (zoomLevel !== undefined) view.setZoom(zoomLevel)
  else if ((view.getZoom() ?? 0) < 8) view.setZoom(8)
  flyTo(e, location, zoomLevel)
  if (isAmEnable) flashCss(e, location)
}

export const moveToAreaAtCenter = (e: EditorState, { west, south, east, north }: Bounds) =>
  e.map.getView().animate({ center: [(west + east) / 2, (north + south) / 2], duration: 1500 })

/** Hides and shows the layer three times, so that it blinks; it ends visible. */
export function flickerLayer(layer: BaseLayer) {
  for (let i = 1; i <= 6; i++) setTimeout(() => layer.setVisible(i % 2 === 0), i * 800)
}

// ---- outlines and tracks

/** Shows the outlines of areas, in place of the old outlines. */
export function addAreaGeometry(e: EditorState, geometry: Feature[] | undefined, lineWidth = 4, lineColor = '#32CD32') {
  if (!geometry?.length) return
  clearAndRemoveLayer(e, e.xzqhVectorLayer)
  const style = new Style({ stroke: new Stroke({ color: lineColor, width: lineWidth }) })
  geometry.forEach((feature) => feature.setStyle(style))
  e.xzqhVectorLayer = addVectorLayer(e, 30, geometry)
}

export const TRACK_LAYER_NAME = 'guijilineLayer'
/** Draws a recorded track. */
export function addLineforPoint(e: EditorState, points: LonLat[]) {
  const line = new Feature({ geometry: new LineString(points), type: 'route' })
  addVectorLayer(e, 9999, [line], new Style({ stroke: new Stroke({ color: '#ff0000', width: 3 }) }), TRACK_LAYER_NAME)
}

export const IsBIntersectRect = doRectanglesOverlap
/** Whether the rectangle overlaps or touches a rectangle of the list. */
export const IsBIntersectRects = (list: Bounds[], rectangle: Bounds) =>
  list.some((one) => doRectanglesOverlap(one, rectangle))

export const zoomToExtent = (e: EditorState, extent: Extent) => e.map.getView().fit(extent, { size: e.map.getSize() })
