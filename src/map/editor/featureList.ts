/* Exports the drawn shapes as a plain list, and draws the shapes of such a list. */
import Feature from 'ol/Feature.js'
import WKT from 'ol/format/WKT.js'
import GeometryCollection from 'ol/geom/GeometryCollection.js'
import LineString from 'ol/geom/LineString.js'
import Polygon from 'ol/geom/Polygon.js'
import { fromDrawFeature, toDrawFeature } from './drawFeature'
import type { DrawFeature } from './shapes'
import { canCompleteUnfinishedShape, clearSelection, completeUnfinishedShape, discardClearedShapes } from './selecting'
import { clearPointLayer, runningDrawingTool, uuid, type EditorState } from './state'
import { applyToolStyle } from './styles'
import {
  AREA_LABEL_ID_PREFIX,
  addFeatureNameLayer,
  createMeasureTooltip,
  removeShapeLabels,
  showMeasureTooltip,
  setShapeName,
} from './tips'
import { deselectShape } from './transform'

/**
 * For each exported shape, the `origin` that the page passed to `addDrawDataFeatrues`, for example the record that
 * contains the shape. `undefined`: the user has drawn the shape, or the page passed no `origin`.
 */
const origins = new WeakMap<DrawFeature, unknown>()
export const sourceRecordOf = (record: DrawFeature) => origins.get(record)

/** Returns the unfinished shape without the corner that follows the finger; no shape if it has too few corners. */
function unfinishedShape(e: EditorState): Feature[] {
  const geometry = canCompleteUnfinishedShape(e) && e.sketch!.getGeometry()!.clone()
  if (geometry instanceof LineString) geometry.setCoordinates(geometry.getCoordinates().slice(0, -1))
  else if (geometry instanceof Polygon) {
    const [ring = []] = geometry.getCoordinates()
    geometry.setCoordinates([[...ring.slice(0, -2), ring[0]!]])
  } else return []
  const feature = new Feature({ geometry, featureName: '' })
  applyToolStyle(e, feature)
  return [feature]
}

/** Lists the drawn shapes, and the unfinished shape if it has enough corners. Changes nothing on the map. */
export function listDrawnShapes(e: EditorState): DrawFeature[] {
  return [...e.vectorDrawSource.getFeatures(), ...unfinishedShape(e)].map((feature) => {
    const record = toDrawFeature(feature)
    origins.set(record, feature.get('origin'))
    return record
  })
}

/**
 * Completes the unfinished shape if it has enough corners, and lists the drawn shapes. Removes corner marks, handles
 * and labels from the map.
 */
export function getFeatrues(e: EditorState): DrawFeature[] {
  completeUnfinishedShape(e)
  const list = listDrawnShapes(e)
  clearPointLayer(e)
  deselectShape(e)
  e.vectorDrawSource.getFeatures().forEach((feature) => removeShapeLabels(e, feature))
  return list
}

/** Removes all shapes and their labels, also those that the user has cleared and could still restore. */
function removeAllShapes(e: EditorState) {
  runningDrawingTool(e)?.abortDrawing()
  deselectShape(e)
  clearSelection(e)
  e.featuresBak.splice(0).forEach((feature) => removeShapeLabels(e, feature))
  e.vectorDrawSource.clear()
  discardClearedShapes(e)
}

function addLabels(e: EditorState, feature: Feature) {
  const areaLabelId = AREA_LABEL_ID_PREFIX + feature.getId()
  if (e.options.isShowFeatureName) {
    addFeatureNameLayer(e, feature)
    setShapeName(e, feature, feature.get('featureName') ?? '')
  }
  createMeasureTooltip(e, areaLabelId)
  const updateArea = () => showMeasureTooltip(e, feature.getGeometry(), areaLabelId)
  updateArea()
  feature.on('change', updateArea)
}

/**
 * Draws the shapes of a list, in addition to the existing shapes or instead of them. Returns the unreadable entries.
 */
export function addDrawDataFeatrues(
  e: EditorState,
  featrues: DrawFeature[] | undefined,
  isClear = false,
  origin?: unknown,
): DrawFeature[] {
  if (isClear) removeAllShapes(e)
  const unreadable: DrawFeature[] = []
  const drawn: Feature[] = []
  for (const record of featrues ?? []) {
    const feature = fromDrawFeature(record)
    if (!feature) {
      unreadable.push(record)
      continue
    }
    feature.setId(uuid())
    feature.set('origin', origin)
    drawn.push(feature)
  }
  e.vectorDrawSource.addFeatures(drawn)
  e.featuresBak.push(...drawn)
  drawn.forEach((feature) => addLabels(e, feature))
  return unreadable
}

/** Shows one temporary shape, which is not exported with the drawn shapes. */
export function drawCustomPolygon(e: EditorState, polyWkt: string) {
  e.rectSource.clear()
  const geometry = new WKT().readGeometry(polyWkt)
  const shape = geometry instanceof GeometryCollection ? geometry.getGeometries()[0] : geometry
  e.rectSource.addFeature(new Feature(shape))
}
