/* The tools that draw new shapes. */
import Feature from 'ol/Feature.js'
import type MapBrowserEvent from 'ol/MapBrowserEvent.js'
import { noModifierKeys } from 'ol/events/condition.js'
import Circle from 'ol/geom/Circle.js'
import Polygon from 'ol/geom/Polygon.js'
import Draw, { createBox } from 'ol/interaction/Draw.js'
import type { Type } from 'ol/geom/Geometry.js'
import { SECOND_TAP_MS } from '@/platform/stack/tapBlock'
import type { ToolType } from './options'
import { addSnapTool, canCompleteUnfinishedShape, editorEnd, endTool, hideTip } from './selecting'
import { startTool, uuid, type EditorState } from './state'
import { addFeature } from './styles'
import {
  AREA_LABEL_ID_PREFIX,
  createMeasureTooltip,
  delMeasureTooltip,
  hideRadius,
  showCirleRadius,
  showMeasureTooltip,
} from './tips'
import { deselectShape } from './transform'

interface Tool {
  type: Type
  hint: string
  /** Additional hint that says how to end the shape on a touch screen. */
  touchHint: string
}
const TOUCH_HINT = '也可以点“结束画图”完成'
const LINE_TOOL: Tool = { type: 'LineString', hint: '单击确定下一个点位置，双击完成', touchHint: TOUCH_HINT }

const DRAWING_TOOLS: Record<Exclude<ToolType, 'PolygonB'>, Tool> = {
  Point: { type: 'Point', hint: '', touchHint: '' },
  LineString: LINE_TOOL,
  Polygon: { type: 'Polygon', hint: '单击确定至少三个点，双击完成或移到开始点单击完成', touchHint: TOUCH_HINT },
  Box: { type: 'Circle', hint: '拖拽确定长宽，单击完成', touchHint: '手指操作：再点一下对角' },
  Circle: { type: 'Circle', hint: '拖拽确定半径，单击完成画图', touchHint: '手指操作：再点一下圆边' },
  Arrow: LINE_TOOL,
  LineStringA: LINE_TOOL,
}

/** If a tap is this close to the last corner, the map library completes the shape. */
const SNAP_TOLERANCE_PX = 12

/**
 * Returns a condition for taps of a drawing tool. Many users tap everything twice, so it ignores their second taps. For
 * other users, a double tap at the last corner completes a line or polygon.
 */
function createTapCondition(e: EditorState) {
  /** The last tap that was not ignored. */
  let last = { x: 0, y: 0, time: -Infinity }
  /** The unfinished shape of which the user has tapped an earlier corner twice. */
  let shapeTappedTwice: Feature | undefined
  return (event: MapBrowserEvent) => {
    const [x, y] = event.pixel as [number, number]
    const time = event.originalEvent.timeStamp
    const isSecondTap = time - last.time < SECOND_TAP_MS && Math.hypot(x - last.x, y - last.y) <= SNAP_TOLERANCE_PX
    const tapsEverythingTwice = shapeTappedTwice === e.sketch
    if (isSecondTap && (!canCompleteUnfinishedShape(e) || tapsEverythingTwice)) {
      shapeTappedTwice = e.sketch
      return false
    }
    last = { x, y, time }
    return noModifierKeys(event)
  }
}

/** Starts the drawing tool for `e.toolType`. */
export function drawShapes(e: EditorState) {
  endTool(e)
  deselectShape(e)
  if (e.toolType === 'PolygonB') return
  const tool = DRAWING_TOOLS[e.toolType]
  const draw = new Draw({
    source: e.vectorDrawSource,
    type: tool.type,
    condition: createTapCondition(e),
    snapTolerance: SNAP_TOLERANCE_PX,
    ...(e.toolType === 'Box' && { geometryFunction: createBox() }),
  })

  draw.on('drawstart', ({ feature }) => {
    const id = uuid()
    createMeasureTooltip(e, AREA_LABEL_ID_PREFIX + id)
    feature.setId(id)
    e.sketch = feature
    // This event also fires when the user edits the finished shape later, so the area in its label stays correct.
    feature.on('change', () => {
      const geometry = feature.getGeometry()
      showMeasureTooltip(e, geometry, AREA_LABEL_ID_PREFIX + id)
      if (e.sketch !== feature) return
      if (geometry instanceof Circle) showCirleRadius(e, geometry)
      e.shell.successTip.hidden = !canCompleteUnfinishedShape(e)
    })
    const { mouseTip } = e.shell
    mouseTip.textContent = tool.hint
    mouseTip.dataset.touch = tool.touchHint
    mouseTip.hidden = !tool.hint
    hideTip(e)
  })

  draw.on('drawabort', ({ feature }) => {
    e.sketch = undefined
    e.shell.mouseTip.hidden = true
    hideRadius(e)
    delMeasureTooltip(e, feature, AREA_LABEL_ID_PREFIX)
  })

  draw.on('drawend', ({ feature }) => {
    e.sketch = undefined
    feature.set('featureName', '')
    addFeature(e, feature)
    hideRadius(e)
    e.shell.mouseTip.hidden = true
    e.shell.successTip.hidden = false
    editorEnd(e, feature)
    e.options.featureChanged?.([feature], e.toolType, 'Add')
  })

  startTool(e, draw)
  addSnapTool(e)
}

/** Chooses a drawing tool and starts it. */
export function drawingType(e: EditorState, type: ToolType) {
  e.toolType = type
  drawShapes(e)
  e.shell.mapDiv.style.cursor = 'crosshair'
}

/** Keeps the hint beside the mouse pointer. On touch screens the style sheet shows the hint at the top of the map. */
export function keepHintAtPointer(e: EditorState) {
  const { mapDiv, mouseTip } = e.shell
  const moveHint = (event: PointerEvent) => {
    mouseTip.classList.toggle('by-touch', event.pointerType !== 'mouse')
    const area = mapDiv.getBoundingClientRect()
    mouseTip.style.left = `${event.clientX - area.left + 20}px`
    mouseTip.style.top = `${event.clientY - area.top + 20}px`
  }
  mapDiv.addEventListener('pointermove', moveHint)
  mapDiv.addEventListener('pointerdown', moveHint)
}

/** Converts a circle to a ring of 360 positions, clockwise from the north. */
export function createCircle(feature: Feature): Feature {
  const circle = feature.getGeometry() as Circle
  const [x, y] = circle.getCenter() as [number, number]
  const radius = circle.getRadius()
  const ring = Array.from({ length: 360 }, (_, degree) => {
    const angle = (degree * Math.PI) / 180
    return [x + radius * Math.sin(angle), y + radius * Math.cos(angle)]
  })
  const polygon = new Feature(new Polygon([[...ring, ring[0]!]]))
  polygon.setStyle(feature.getStyle())
  return polygon
}

/** Lets the user draw temporary shapes until `callBack` ends the interaction. `callBack` is called for each shape. */
export function customDraw(
  e: EditorState,
  toolType: 'Box' | Type,
  callBack: (feature: Feature, interaction: Draw) => void,
) {
  e.rectSource.clear()
  const isBox = toolType === 'Box'
  const draw = new Draw({
    source: e.rectSource,
    type: isBox ? 'Circle' : toolType,
    ...(isBox && { geometryFunction: createBox() }),
  })
  e.rectDraw = draw
  draw.on('drawend', ({ feature }) => callBack(feature, draw))
  e.map.addInteraction(draw)
}
