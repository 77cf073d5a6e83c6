/* Lets the user tap a shape and move, rotate or scale it with handles, while no tool is running. */
import type Feature from 'ol/Feature.js'
import Circle from 'ol/geom/Circle.js'
import type { Coordinate } from 'ol/coordinate.js'
import Overlay from 'ol/Overlay.js'
import Icon from 'ol/style/Icon.js'
import Fill from 'ol/style/Fill.js'
import Stroke from 'ol/style/Stroke.js'
import Style from 'ol/style/Style.js'
import Transform, { type TransformEvent } from 'ol-ext/interaction/Transform.js'
import { dragHandleImageUrl } from './icons'
import { coveredMargins } from './margins'
import { isToolRunning, type EditorState } from './state'
import { updateArrowsAndSectionLabels } from './styles'
import { updateShapeLabels, hideRadius, showCirleRadius } from './tips'

const isTouch = () => matchMedia('(pointer: coarse)').matches

/**
 * Sets the icons of the handles. Writes to the `style` table directly, because the library's setter needs the size of
 * images that are not loaded yet.
 */
function setHandleStyle({ style }: Transform) {
  const handleStyle = (name: string, displacement: [number, number] = [0, 0]) => [
    new Style({ image: new Icon({ src: dragHandleImageUrl(name), displacement }) }),
  ]
  const corner = handleStyle('scale')
  Object.assign(style, {
    default: [
      new Style({
        stroke: new Stroke({ color: 'rgba(217, 58, 58, 0.9)', width: 1.5, lineDash: [4, 4] }),
        fill: new Fill({ color: 'rgba(255, 0, 0, 0.01)' }),
      }),
    ],
    scale: corner,
    scale1: corner,
    scale2: corner,
    scale3: corner,
    // Show the handle for rotating beside the corner, because the handle for scaling is on the corner.
    rotate: handleStyle('rotate', [38, 14]),
    rotate0: handleStyle('rotate'),
    translate: handleStyle('move'),
  })
}

/** Pixels between the shape and the edit box below it. */
const EDIT_BOX_GAP = 14

/** Places the edit box below the shape, aligned to its right edge, but always in the uncovered part of the map. */
function setEditLayerPosition(e: EditorState, feature: Feature) {
  const [, south, east] = feature.getGeometry()!.getExtent() as [number, number, number]
  const [x, y] = e.map.getPixelFromCoordinate([east, south]) as [number, number]
  const [width, height] = e.map.getSize() as [number, number]
  const clamp = (at: number, from: number, to: number) => Math.max(from, Math.min(at, to))
  // Show the box first: a hidden box has no size.
  showEditBox(e, [east, south])
  const { offsetWidth, offsetHeight } = e.shell.editBox
  const { top, right, bottom, left } = coveredMargins(e)
  const reachable = [
    clamp(x, left + offsetWidth, width - right - 4),
    clamp(y, top, height - bottom - offsetHeight - EDIT_BOX_GAP - 4),
  ]
  showEditBox(e, e.map.getCoordinateFromPixel(reachable))
}
function showEditBox(e: EditorState, at: Coordinate) {
  e.shell.editBox.hidden = false
  e.editLayer?.setPosition(at)
}
export const hideEditBox = (e: EditorState) => {
  e.shell.editBox.hidden = true
  e.editLayer?.setPosition(undefined)
}

/** Deselects the shape and hides its handles. The transform mode stays active. */
export function deselectShape(e: EditorState) {
  e.drawInteraction?.select(null)
  hideEditBox(e)
}

export function addTransformTool(e: EditorState) {
  e.editLayer = new Overlay({
    element: e.shell.editBox,
    positioning: 'top-right',
    offset: [0, EDIT_BOX_GAP],
    stopEvent: true,
  })
  e.map.addOverlay(e.editLayer)

  const transform = new Transform({
    layers: [e.vectorDrawLayer],
    // While a tool is running, a tap sets a corner of a new shape and must not select the shape under it.
    condition: () => !isToolRunning(e),
    addCondition: (event) => (event.originalEvent as PointerEvent).shiftKey,
    hitTolerance: isTouch() ? 12 : 2,
    translate: true,
    translateFeature: false,
    rotate: true,
    scale: true,
    stretch: false,
    keepAspectRatio: () => true,
  })
  e.drawInteraction = transform
  e.map.addInteraction(transform)
  setHandleStyle(transform)
  transform.setActive(e.options.isShowEditTool)

  const on = (types: string[], act: (event: TransformEvent) => void) =>
    types.forEach((type) => transform.on(type as never, act as never))

  on(['select'], ({ feature }) => {
    if (!feature) return hideEditBox(e)
    e.onFeatrue = feature
    // Clear an older selection: the delete button would delete it instead of this shape.
    if (!e.selectFeatures.includes(feature)) e.selectFeatures = []
    setEditLayerPosition(e, feature)
  })
  on(['rotatestart', 'translatestart', 'scalestart'], () => hideEditBox(e))
  on(['rotating', 'translating', 'scaling'], ({ features }) =>
    features.forEach((feature) => {
      updateShapeLabels(e, feature)
      const geometry = feature.getGeometry()
      if (geometry instanceof Circle) showCirleRadius(e, geometry)
      updateArrowsAndSectionLabels(feature)
    }),
  )
  on(['rotateend', 'translateend', 'scaleend'], ({ feature }) => {
    hideRadius(e)
    if (feature) setEditLayerPosition(e, feature)
  })
}
