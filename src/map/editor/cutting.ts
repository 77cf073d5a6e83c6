/* Cuts drawn shapes to fixed bounds, and limits the visible map to one outline. */
import type Feature from 'ol/Feature.js'
import WKT from 'ol/format/WKT.js'
import Circle from 'ol/geom/Circle.js'
import MultiPolygon from 'ol/geom/MultiPolygon.js'
import Polygon from 'ol/geom/Polygon.js'
import VectorLayer from 'ol/layer/Vector.js'
import type Geometry from 'ol/geom/Geometry.js'
import Stroke from 'ol/style/Stroke.js'
import Style from 'ol/style/Style.js'
import { createCircle } from './drawing'
import { clearSelection, removeInteraction, reSetFromBak } from './selecting'
import { uuid, createVectorSource, type EditorState } from './state'
import { removeShapeLabels } from './tips'

const wkt = new WKT()
const features = (texts: string[]) => texts.map((text) => wkt.readFeature(text) as Feature)

/**
 * Cuts every drawn shape along the polygons of the option `boundWKT`, and removes the parts outside all polygons. A
 * shape whose outline crosses itself can't be cut and stays as it is.
 */
export async function mapCut(e: EditorState): Promise<void> {
  const endEditing = () => {
    removeInteraction(e)
    clearSelection(e)
    reSetFromBak(e)
  }
  endEditing()
  const { boundWKT = [] } = e.options
  if (!boundWKT.length || !e.featuresBak.length) return
  const { cutToBound } = await import('./cutToBound')
  // The user may have drawn or selected shapes while the library was loading: clear the selection again.
  endEditing()

  /** Returns the parts of a shape that are inside a polygon; the shape itself if it is not cut. */
  function partsInside(bound: string, shape: Feature): Feature[] {
    const outline = shape.getGeometry() instanceof Circle ? createCircle(shape) : shape
    const pieces = cutToBound(bound, wkt.writeFeature(outline))
    if (pieces === 'whole') return [shape]
    return features(pieces).map((piece) => {
      piece.setId(uuid())
      piece.setStyle(shape.getStyle())
      return piece
    })
  }
  // A set, because a shape that can't be cut is returned for each polygon.
  const remaining = new Set(boundWKT.flatMap((bound) => e.featuresBak.flatMap((shape) => partsInside(bound, shape))))
  e.featuresBak.filter((shape) => !remaining.has(shape)).forEach((shape) => removeShapeLabels(e, shape))
  e.featuresBak = [...remaining]
  reSetFromBak(e)
}

/** Shows the polygons of the option `boundWKT` on the map. */
export function addCutBoundsToLayer(e: EditorState) {
  const { boundWKT, customZIndex } = e.options
  if (!boundWKT?.length) return
  const source = createVectorSource()
  source.addFeatures(features(boundWKT))
  e.map.addLayer(
    new VectorLayer({
      source,
      zIndex: customZIndex + 95,
      style: new Style({ stroke: new Stroke({ color: 'rgba(200,200,10,1.0)', width: 3 }) }),
      properties: { name: 'cutLayer' },
    }),
  )
}

const outerRings = (shape: Geometry) => {
  if (shape instanceof Polygon) return shape.getCoordinates()
  return shape instanceof MultiPolygon ? shape.getCoordinates().map((part) => part[0]!) : []
}

/**
 * Clips the map image to the outline, despite its name; texts and boxes over the map are not clipped. Call this after
 * every frame, because the outline moves with the map.
 */
export function changeMapData(e: EditorState, boundPolygon: Geometry) {
  const mapImage = e.shell.mapDiv.querySelector<HTMLElement>('.ol-layers')
  if (!mapImage) return
  const path = outerRings(boundPolygon)
    .map((ring) => `M${ring.map((position) => e.map.getPixelFromCoordinate(position).join(' ')).join('L')}Z`)
    .join('')
  mapImage.style.clipPath = `path(nonzero, "${path}")`
}
