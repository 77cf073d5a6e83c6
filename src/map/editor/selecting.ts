/*
 * Selects drawn shapes, moves their corners, finishes and deletes them. These functions end the running tool:
 *
 * | function                   | an unfinished shape                   | the corner marks | the selection |
 * | -------------------------- | ------------------------------------- | ---------------- | ------------- |
 * | `removeInteraction`        | is discarded                          | stay             | stays         |
 * | `endTool`                  | is discarded                          | are removed      | stays         |
 * | `cancelTool` (`editor.ts`) | is discarded                          | are removed      | is cleared    |
 * | `finishEditing`            | is completed if it has enough corners | are removed      | is cleared    |
 *
 * All of them smooth the shapes again whose corners `editShape` has shown (`unsmoothedShapes`). `finishEditing` clears
 * the selection only if the user has drawn or edited something since the map was opened (`shapesToFinish`).
 *
 * Whoever adds or removes a drawn shape changes both `vectorDrawSource`, which the map shows, and the list
 * `featuresBak`.
 */
import Collection from 'ol/Collection.js'
import type Feature from 'ol/Feature.js'
import type { Coordinate } from 'ol/coordinate.js'
import { click } from 'ol/events/condition.js'
import WKT from 'ol/format/WKT.js'
import Circle from 'ol/geom/Circle.js'
import type Geometry from 'ol/geom/Geometry.js'
import LineString from 'ol/geom/LineString.js'
import MultiPolygon from 'ol/geom/MultiPolygon.js'
import Point from 'ol/geom/Point.js'
import Polygon from 'ol/geom/Polygon.js'
import DragBox from 'ol/interaction/DragBox.js'
import Modify from 'ol/interaction/Modify.js'
import Select from 'ol/interaction/Select.js'
import Snap from 'ol/interaction/Snap.js'
import { addPointToPointLayer } from './markers'
import { undoSmoothCorners, smoothCorners } from './measure'
import {
  clearPointLayer,
  currentFeature,
  removeEx,
  runningDrawingTool,
  startTool,
  uuid,
  type EditorState,
} from './state'
import { addFeature, updateArrowsAndSectionLabels } from './styles'
import { addFeatureNameLayer, removeShapeLabels, editFeatureName, hideRadius } from './tips'
import { deselectShape, hideEditBox } from './transform'

// ---- smooth corners

const isSmoothable = (feature: Feature) =>
  !feature.get('borderNoSmooth') &&
  !Array.isArray(feature.getStyle()) &&
  (feature.getGeometry() instanceof Polygon || feature.getGeometry() instanceof LineString)

function reshape(feature: Feature, change: (positions: Coordinate[]) => Coordinate[]) {
  const geometry = feature.getGeometry()
  if (geometry instanceof Polygon) geometry.setCoordinates([change(geometry.getCoordinates()[0]!)])
  else if (geometry instanceof LineString) geometry.setCoordinates(change(geometry.getCoordinates()))
}
const smoothen = (feature: Feature) => reshape(feature, (positions) => smoothCorners(undoSmoothCorners(positions)))

// ---- tools in general

/** Ends the running tool. The transform mode and the drawing of temporary shapes stay active. */
export function removeInteraction(e: EditorState) {
  if (e.runningTool) e.map.removeInteraction(e.runningTool)
  if (e.snapTool) e.map.removeInteraction(e.snapTool)
  e.runningTool = e.snapTool = e.sketch = undefined
  e.unsmoothedShapes.splice(0).forEach(smoothen)
  e.shell.mouseTip.hidden = true
  hideRadius(e)
  e.shell.mapDiv.style.cursor = ''
}

/** Ends the running tool and removes the corner marks. */
export function endTool(e: EditorState) {
  removeInteraction(e)
  clearPointLayer(e)
}

/** Makes new and moved corners snap to the outlines of the GeoJSON layer that `addVectorLayer` added last. */
export function addSnapTool(e: EditorState) {
  const source = e.snapLayer?.getSource()
  if (!source) return
  if (e.snapTool) e.map.removeInteraction(e.snapTool)
  e.snapTool = new Snap({ source })
  e.map.addInteraction(e.snapTool)
}

/** Draws the shapes of `featuresBak` again, in place of all shapes on the map. */
export function reSetFromBak(e: EditorState) {
  e.vectorDrawSource.clear()
  e.vectorDrawSource.addFeatures(e.featuresBak)
}

/** Hides the button "结束画图", despite its name. */
export const hideTip = (e: EditorState) => void (e.shell.successTip.hidden = true)

// ---- selection

function corners(geometry: Geometry): Coordinate[] {
  if (geometry instanceof Polygon) return geometry.getCoordinates()[0]!
  if (geometry instanceof LineString) return geometry.getCoordinates()
  if (geometry instanceof Point) return [geometry.getCoordinates()]
  if (geometry instanceof Circle) return [geometry.getCenter()]
  return geometry instanceof MultiPolygon ? geometry.getCoordinates().flatMap((part) => part[0]!) : []
}
const markCorners = (e: EditorState, features: Feature[]) =>
  addPointToPointLayer(
    e,
    features.flatMap((feature) => corners(feature.getGeometry()!)),
    true,
  )

/** Selects shapes and marks their corners, in place of the earlier selection. */
export function selectShapes(e: EditorState, shapes: Feature[]) {
  e.selectFeatures = shapes
  markCorners(e, shapes)
}
export const clearSelection = (e: EditorState) => selectShapes(e, [])
/** Marks the corners of the selected shapes. Despite its name, selects nothing. */
export const selectFeature = (e: EditorState) => markCorners(e, e.selectFeatures)

/**
 * Lets the user drag boxes, and selects the shapes that a box touches. Calls `onBoxDrawn` after each box, even if the
 * box touches no shape.
 */
export function mapBoxSelect(e: EditorState, onBoxDrawn: () => void) {
  hideTip(e)
  removeInteraction(e)
  e.shell.mapDiv.style.cursor = 'crosshair'
  const box = new DragBox()
  startTool(e, box)
  box.on('boxend', () => {
    const extent = box.getGeometry().getExtent()
    const isTouched = (shape: Feature) => shape.getGeometry()!.intersectsExtent(extent)
    selectShapes(e, e.vectorDrawSource.getFeatures().filter(isTouched))
    e.shell.mapDiv.style.cursor = ''
    onBoxDrawn()
  })
}

const wkt = new WKT()

/**
 * Lets the user tap an outline of `ponintBorderSelectLayer`. Copies this outline to the drawn shapes and ends the tool.
 */
export function mapBorderSelect(e: EditorState) {
  removeInteraction(e)
  e.toolType = 'PolygonB'
  if (!e.ponintBorderSelectLayer) return
  const pick = new Select({ layers: [e.ponintBorderSelectLayer], condition: click, toggleCondition: click })
  startTool(e, pick)
  pick.on('select', ({ selected }) => {
    for (const outline of selected) {
      const geometry = outline.getGeometry()
      // Skip circles: WKT, which makes the copy, can't describe them.
      if (!geometry || geometry instanceof Circle) continue
      const copy = wkt.readFeature(wkt.writeGeometry(geometry)) as Feature
      copy.setId(uuid())
      addFeature(e, copy)
      e.vectorDrawSource.addFeature(copy)
    }
    e.map.removeInteraction(pick)
    e.runningTool = undefined
  })
}

// ---- corners

/** Lets the user move the corners of the selected shapes. `shapeToName`: see `editorEnd`. */
export function editShape(e: EditorState, shapeToName?: Feature) {
  removeInteraction(e)
  if (!e.selectFeatures.length) return
  // Hide the handles for moving and scaling, because they would cover the corners.
  deselectShape(e)
  e.unsmoothedShapes = e.selectFeatures.filter(isSmoothable)
  e.unsmoothedShapes.forEach((one) => reshape(one, undoSmoothCorners))
  selectFeature(e)

  const features = new Collection(e.selectFeatures)
  const modify = new Modify({ features, pixelTolerance: 16 })
  startTool(e, modify)
  addSnapTool(e)
  modify.on('modifyend', () => {
    hideRadius(e)
    features.forEach(updateArrowsAndSectionLabels)
    markCorners(e, features.getArray())
    e.shell.successTip.hidden = false
    editorEnd(e, shapeToName)
  })
}

// ---- finishing

/**
 * Tells `finishEditing` that the user has drawn or edited something. Despite its name, ends nothing. `shapeToName`: the
 * shape for whose name `finishEditing` asks.
 */
export function editorEnd(e: EditorState, shapeToName?: Feature) {
  e.shapesToFinish ??= []
  if (shapeToName && !e.shapesToFinish.includes(shapeToName)) e.shapesToFinish.push(shapeToName)
}

/**
 * Whether the unfinished shape has enough corners to be completed. The last corner does not count, because it only
 * follows the finger.
 */
export function canCompleteUnfinishedShape(e: EditorState): boolean {
  const geometry = e.sketch?.getGeometry()
  if (geometry instanceof LineString) return geometry.getCoordinates().length > 2
  if (geometry instanceof Polygon && e.toolType !== 'Box') return (geometry.getCoordinates()[0]?.length ?? 0) > 4
  return false
}

/** Whether the unfinished shape has too few corners to be completed. */
export const hasUnfinishedShapeTooFewCorners = (e: EditorState) => Boolean(e.sketch) && !canCompleteUnfinishedShape(e)

/** Completes an unfinished shape that has enough corners, because users often forget the final tap. */
export function completeUnfinishedShape(e: EditorState) {
  if (canCompleteUnfinishedShape(e)) runningDrawingTool(e)?.finishDrawing()
}

/**
 * Handles the buttons "结束绘画" and "结束画图": completes the unfinished shape, ends the tool and smooths the edited
 * shapes. If the map shows names, also asks for the names of new shapes.
 */
export function finishEditing(e: EditorState) {
  // First complete the unfinished shape, because `endTool` would discard it.
  completeUnfinishedShape(e)
  endTool(e)
  hideTip(e)
  if (!e.shapesToFinish) return

  const { featureChanged, isShowFeatureName, editEndCallback } = e.options
  const edited = e.selectFeatures
  edited.filter(isSmoothable).forEach(smoothen)
  featureChanged?.(edited, e.toolType, 'Edit')
  clearSelection(e)
  reSetFromBak(e)
  if (!isShowFeatureName) return
  // The shapes stay in this list, so the next call asks again for each name that is still missing.
  for (const feature of e.shapesToFinish) {
    if (!e.featuresBak.includes(feature)) continue
    addFeatureNameLayer(e, feature)
    editFeatureName(e, feature)
  }
  editEndCallback?.()
}

// ---- removing

export function removeShape(e: EditorState, feature: Feature) {
  if (e.vectorDrawSource.hasFeature(feature)) e.vectorDrawSource.removeFeature(feature)
  removeEx(e.featuresBak, feature)
  removeShapeLabels(e, feature)
}

/** Deletes all selected shapes. */
export function delFeature(e: EditorState) {
  endTool(e)
  const deleted = e.selectFeatures
  if (!deleted.length) return
  deleted.forEach((feature) => removeShape(e, feature))
  e.options.featureChanged?.(deleted, e.toolType, 'Remove')
  clearSelection(e)
}

/** Time during which the user can restore cleared shapes. */
const RESTORE_TIME_MS = 20_000

/**
 * Handles the button "清除全部": removes all shapes. The tool stays active, and the user can restore the shapes for a
 * while.
 */
export function clearAllShapes(e: EditorState) {
  completeUnfinishedShape(e)
  runningDrawingTool(e)?.abortDrawing()
  hideTip(e)
  e.vectorDrawSource.clear()
  e.featuresBak.splice(0).forEach((feature) => e.clearedShapes.set(feature, removeShapeLabels(e, feature)))
  if (!e.clearedShapes.size) return
  const { restoreButton } = e.shell
  restoreButton.querySelector('span')!.textContent = `已清除 ${e.clearedShapes.size} 个图形，`
  restoreButton.hidden = false
  clearTimeout(e.clearedTimeout)
  e.clearedTimeout = setTimeout(() => discardClearedShapes(e), RESTORE_TIME_MS)
}

export function restoreClearedShapes(e: EditorState) {
  e.featuresBak.push(...e.clearedShapes.keys())
  e.vectorDrawSource.addFeatures([...e.clearedShapes.keys()])
  for (const tips of e.clearedShapes.values()) tips.forEach((tip) => e.map.addOverlay(tip))
  discardClearedShapes(e)
}

export function discardClearedShapes(e: EditorState) {
  e.clearedShapes.clear()
  e.shell.restoreButton.hidden = true
}

/**
 * Handles a tap on the map. A tap that hits no shape hides the edit box and stores the name that the user is typing.
 */
export function onMapTap(e: EditorState, pixel: number[]) {
  // A tap a few pixels beside a shape also selects the shape: keep its edit box open then.
  if (currentFeature(e, pixel) || e.drawInteraction?.getFeatures().getLength()) return
  hideEditBox(e)
  e.shell.me.querySelectorAll<HTMLInputElement>('.feat-name input').forEach((input) => input.blur())
}
