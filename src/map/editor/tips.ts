/* Labels of drawn shapes on the map: name, area, and the radius of a circle. */
import type Feature from 'ol/Feature.js'
import Overlay from 'ol/Overlay.js'
import type { Coordinate } from 'ol/coordinate.js'
import { boundingExtent, getCenter, getHeight, getWidth } from 'ol/extent.js'
import Circle from 'ol/geom/Circle.js'
import type Geometry from 'ol/geom/Geometry.js'
import LineString from 'ol/geom/LineString.js'
import MultiPolygon from 'ol/geom/MultiPolygon.js'
import Point from 'ol/geom/Point.js'
import Polygon from 'ol/geom/Polygon.js'
import type { Pixel } from 'ol/pixel.js'
import type { Size } from 'ol/size.js'
import { getDistance } from 'ol/sphere.js'
import { EARTH_RADIUS, toAreaText, toRadiusText } from './measure'
import type { EditorState } from './state'

/** Prefixes of label ids. The id of the shape follows. */
export const AREA_LABEL_ID_PREFIX = 'drawCV-'
export const NAME_LABEL_ID_PREFIX = 'feat'

const createElement = (tag: string, className: string, id = '') =>
  Object.assign(document.createElement(tag), { className, id })

/** A shape smaller than this number of pixels shows no area, because hundreds of labels would slow down every frame. */
const MIN_SHAPE_SIZE = 24

/** A label that is visible only while its position is on the visible map and its shape is large enough. */
class ShapeTip extends Overlay {
  /** The larger side of the shape, in degrees. */
  size = Infinity

  protected override updateRenderedPosition(pixel: Pixel, mapSize?: Size) {
    const [x, y] = pixel as [number, number]
    const [width, height] = (mapSize ?? [0, 0]) as [number, number]
    const resolution = this.getMap()?.getView().getResolution() ?? 1
    const isVisible = x > 0 && y > 0 && x < width && y < height && this.size / resolution >= MIN_SHAPE_SIZE
    if (isVisible) super.updateRenderedPosition(pixel, mapSize)
    else this.setVisible(false)
  }
}

/** Adds an empty label for the area of a shape. `showMeasureTooltip` fills it. */
export function createMeasureTooltip(e: EditorState, id: string) {
  const overlay = new ShapeTip({
    id,
    element: createElement('div', 'tooltip-map tooltip-measure', id),
    positioning: 'bottom-center',
    // Below the handle that moves the shape.
    offset: [0, 42],
    stopEvent: false,
  })
  e.map.addOverlay(overlay)
}

export const getTipLayerById = (e: EditorState, id: string): Overlay | undefined =>
  e.map.getOverlayById(id) ?? undefined

/**
 * Returns the area of a shape as text. The area is measured in the flat map projection, not on the globe, so that it
 * equals the area on the maps in the offices.
 */
export function formatArea(geometry: Polygon | Circle): string {
  const flat = geometry.clone().transform('EPSG:4326', 'EPSG:3857') as Polygon | Circle
  return toAreaText(flat instanceof Circle ? Math.PI * flat.getRadius() ** 2 : flat.getArea())
}

/** Writes the area of a shape into its label, and moves the label to the shape. */
export function showMeasureTooltip(e: EditorState, geometry: Geometry | undefined, id: string) {
  const tip = getTipLayerById(e, id) as ShapeTip | undefined
  if (!tip || !(geometry instanceof Polygon || geometry instanceof Circle)) return
  tip.getElement()!.textContent = formatArea(geometry)
  const extent = geometry.getExtent()
  tip.size = Math.max(getWidth(extent), getHeight(extent))
  tip.setPosition(
    geometry instanceof Circle ? geometry.getCenter() : geometry.getInteriorPoint().getCoordinates().slice(0, 2),
  )
}

export function showCirleRadius(e: EditorState, circle: Circle) {
  const [x, y] = circle.getCenter() as [number, number]
  e.shell.popupContent.textContent = toRadiusText(getDistance([x, y], [x + circle.getRadius(), y], EARTH_RADIUS))
  e.shell.popup.hidden = false
  if (!e.tipLayer) {
    e.tipLayer = new Overlay({
      id: 'tipLayer',
      element: e.shell.popup,
      // Show the radius above the centre, because the label with the circle's area is below the centre.
      positioning: 'bottom-center',
      offset: [0, -8],
      stopEvent: false,
      autoPan: { animation: { duration: 250 } },
    })
    e.map.addOverlay(e.tipLayer)
  }
  e.tipLayer.setPosition([x, y])
}
export const hideRadius = (e: EditorState) => e.tipLayer?.setPosition(undefined)

const centreOf = (positions: Coordinate[]) => getCenter(boundingExtent(positions))

/**
 * Returns the position for a shape's name. Despite its name, this function sets nothing. `isSelectedFeature`: whether
 * the shape still exists. A deleted shape has no position.
 */
export function setCustomLayerPosition(e: EditorState, feature: Feature) {
  const isSelectedFeature = e.vectorDrawSource.hasFeature(feature)
  return { position: isSelectedFeature ? labelPosition(feature.getGeometry()!) : undefined, isSelectedFeature }
}
function labelPosition(geometry: Geometry): Coordinate | undefined {
  if (geometry instanceof Point) return geometry.getCoordinates()
  if (geometry instanceof Circle) return geometry.getCenter()
  if (geometry instanceof LineString) {
    const positions = geometry.getCoordinates()
    return positions[Math.min(Math.round(positions.length / 2), positions.length - 1)]
  }
  if (geometry instanceof MultiPolygon) return centreOf(geometry.getCoordinates()[0]![0]!)
  return geometry instanceof Polygon ? centreOf(geometry.getCoordinates()[0]!) : getCenter(geometry.getExtent())
}

const nameLabel = (e: EditorState, feature: Feature) => getTipLayerById(e, NAME_LABEL_ID_PREFIX + feature.getId())

/** Adds the label for the name of a shape, despite its name no layer. */
export function addFeatureNameLayer(e: EditorState, feature: Feature) {
  if (nameLabel(e, feature)) return
  const id = NAME_LABEL_ID_PREFIX + feature.getId()
  const label = createElement('div', 'feat-name', id)
  label.append(document.createElement('span'))
  const overlay = new Overlay({ id, element: label, positioning: 'bottom-center', offset: [0, -10], stopEvent: false })
  e.map.addOverlay(overlay)
  overlay.setPosition(setCustomLayerPosition(e, feature).position)
}

export function setShapeName(e: EditorState, feature: Feature, name: string) {
  feature.set('featureName', name)
  const span = nameLabel(e, feature)?.getElement()?.querySelector('span')
  if (span) span.textContent = name
}

/** Opens an input in the label of a shape without a name. The name is stored when the input loses the focus. */
export function editFeatureName(e: EditorState, feature: Feature) {
  const label = nameLabel(e, feature)?.getElement()
  if (!label || label.textContent || label.querySelector('input')) return
  const input = document.createElement('input')
  label.append(input)
  input.addEventListener('blur', () => {
    const name = input.value
    input.remove()
    setShapeName(e, feature, name)
  })
  input.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && !event.isComposing) input.blur()
  })
  input.focus()
}

/** Removes one label of a shape. */
export function clearMeasureTooltipLayer(e: EditorState, id: string | number | undefined, prefix: string) {
  const tip = getTipLayerById(e, `${prefix}${id}`)
  if (tip) e.map.removeOverlay(tip)
}
/** Removes the label of a shape whose id begins with `prefix`: its area or its name. */
export const delMeasureTooltip = (e: EditorState, feature: Feature, prefix: string) =>
  clearMeasureTooltipLayer(e, feature.getId(), prefix)
/** Removes the labels of a shape from the map and returns them. */
export function removeShapeLabels(e: EditorState, feature: Feature): Overlay[] {
  const tips = [AREA_LABEL_ID_PREFIX, NAME_LABEL_ID_PREFIX].flatMap(
    (prefix) => getTipLayerById(e, prefix + feature.getId()) ?? [],
  )
  tips.forEach((tip) => e.map.removeOverlay(tip))
  return tips
}

/** Updates the labels of a shape that was moved, rotated or scaled. */
export function updateShapeLabels(e: EditorState, feature: Feature) {
  nameLabel(e, feature)?.setPosition(setCustomLayerPosition(e, feature).position)
  showMeasureTooltip(e, feature.getGeometry(), AREA_LABEL_ID_PREFIX + feature.getId())
}
