/* Lets the user draw and measure on any map, with one tool at a time. */
import Feature from 'ol/Feature.js'
import type Map from 'ol/Map.js'
import type MapBrowserEvent from 'ol/MapBrowserEvent.js'
import { unByKey } from 'ol/Observable.js'
import Overlay from 'ol/Overlay.js'
import type { Coordinate } from 'ol/coordinate.js'
import type { EventsKey } from 'ol/events.js'
import type { Extent } from 'ol/extent.js'
import Circle from 'ol/geom/Circle.js'
import type { Type } from 'ol/geom/Geometry.js'
import LineString from 'ol/geom/LineString.js'
import Point from 'ol/geom/Point.js'
import Polygon, { fromExtent } from 'ol/geom/Polygon.js'
import type SimpleGeometry from 'ol/geom/SimpleGeometry.js'
import Draw, { type GeometryFunction } from 'ol/interaction/Draw.js'
import VectorLayer from 'ol/layer/Vector.js'
import VectorSource from 'ol/source/Vector.js'
import { getDistance } from 'ol/sphere.js'
import CircleStyle from 'ol/style/Circle.js'
import Fill from 'ol/style/Fill.js'
import Stroke from 'ol/style/Stroke.js'
import Style from 'ol/style/Style.js'
import { SECOND_TAP_MS } from '@/platform/stack/tapBlock'
import { EARTH_RADIUS, toLengthText } from '../editor/measure'
import { formatArea } from '../editor/tips'
import './kit.css'

const continuePolygonMsg = '单击地图继续绘制多边形'
const continueLineMsg = '单击地图继续绘制线段，双击结束绘制'

const shapeStyle = (fill: string, stroke: Stroke, dot: string) =>
  new Style({
    fill: new Fill({ color: fill }),
    stroke,
    image: new CircleStyle({
      radius: 5,
      fill: new Fill({ color: dot }),
      stroke: new Stroke({ color: 'rgba(0, 0, 0, 0.7)' }),
    }),
  })
const drawnStyle = () => shapeStyle('rgba(252, 216, 107, 0.35)', new Stroke({ color: '#ffcc33', width: 2 }), '#ffcc33')
const sketchStyle = () =>
  shapeStyle(
    'rgba(255, 255, 255, 0.2)',
    new Stroke({ color: 'rgba(0, 0, 0, 0.5)', width: 2, lineDash: [10, 10] }),
    'rgba(255, 255, 255, 0.2)',
  )

/**
 * Creates a source that keeps its features in the order in which they were added, because `getCoordinateInfo` reads the
 * feature that was added last.
 */
const orderedSource = () => new VectorSource({ useSpatialIndex: false })

/**
 * Returns the rectangle between two clicked corners. The ring begins at the first clicked corner; its third position is
 * the second clicked corner.
 */
const rectangleOf: GeometryFunction = (positions, geometry) => {
  const [start, end] = positions as [Coordinate, Coordinate]
  const ring = [start, [start[0]!, end[1]!], end, [end[0]!, start[1]!], start]
  const rectangle = (geometry as Polygon | undefined) ?? new Polygon([])
  rectangle.setCoordinates([ring])
  return rectangle
}

export function formatLength(line: LineString): string {
  const positions = line.getCoordinates()
  return toLengthText(positions.slice(1).reduce((sum, at, i) => sum + getDistance(positions[i]!, at, EARTH_RADIUS), 0))
}

export interface DrawnExtent {
  /** Longitudes of two opposite corners, joined by ",". */
  xlist: string
  /** Latitudes of the same corners, joined by ",". */
  ylist: string
}
export interface DrawnCircle {
  point: Coordinate
  /** Radius in degrees. */
  radius: number
}

interface Tool {
  /** Geometry type that the map library draws. */
  type: Type
  /** Whether the tool measures. Its shapes stay on the map with their labels when the user draws another shape. */
  measures?: true
  /** Whether the two ends of the line become corners of a rectangle. */
  isRectangle?: true
  /** Value of `isCircle`, which pages read, while the user has this tool. */
  kind: 'circle' | 'box' | ''
}
const TOOLS = {
  distance: { type: 'LineString', measures: true, kind: '' },
  area: { type: 'Polygon', measures: true, kind: '' },
  point: { type: 'Point', kind: 'circle' },
  line: { type: 'LineString', kind: 'circle' },
  circle: { type: 'Circle', kind: 'circle' },
  rectangle: { type: 'LineString', isRectangle: true, kind: 'box' },
  polygon: { type: 'Polygon', kind: 'box' },
} satisfies Record<string, Tool>

/** Returns the functions that draw and measure on one map. */
export function aboutDraw(map: Map) {
  const source = orderedSource()
  const vector = new VectorLayer({ source, style: drawnStyle(), zIndex: 9 })
  map.addLayer(vector)
  const extentSource = new VectorSource()
  const extentLayer = new VectorLayer({ source: extentSource, style: drawnStyle(), zIndex: 9 })

  let tool: Tool | undefined
  /** Called when the user has drawn a shape with the current tool. */
  let onShapeDrawn: (() => void) | undefined
  /** Kind of the latest tool. `addzx` ends the tool, but keeps its kind. */
  let toolKind: Tool['kind'] = ''
  let draw: Draw | undefined
  let sketch: Feature | undefined
  let listeners: EventsKey[] = []

  // ---- tips
  const helpTip = Object.assign(document.createElement('div'), { className: 'tooltip hidden' })
  const helpOverlay = new Overlay({ element: helpTip, offset: [15, 0], positioning: 'center-left', stopEvent: false })
  const labels: Overlay[] = []

  function addLabel(): Overlay {
    const element = Object.assign(document.createElement('div'), {
      id: 'lengthLabel',
      className: 'tooltip tooltip-measure',
    })
    const overlay = new Overlay({ element, offset: [0, -15], positioning: 'bottom-center', stopEvent: false })
    labels.push(overlay)
    map.addOverlay(overlay)
    return overlay
  }
  let currentLabel: Overlay | undefined
  const writeLabel = (text: string) => void (currentLabel!.getElement()!.textContent = text)
  /** Fixes the current label on the map and creates a new label for the next measured value. */
  function fixLabel(at?: Coordinate) {
    const element = currentLabel!.getElement()!
    if (at) currentLabel!.setPosition(at)
    element.removeAttribute('id')
    element.className = 'tooltip tooltip-static'
    currentLabel = addLabel()
  }
  function removeLabels() {
    labels.splice(0).forEach((overlay) => map.removeOverlay(overlay))
    helpTip.classList.add('hidden')
  }

  const helpText = (geometry: unknown) => {
    if (geometry instanceof Polygon) return continuePolygonMsg
    return geometry instanceof LineString ? continueLineMsg : '点击地图开始绘制'
  }
  function pointerMoveHandler(event: MapBrowserEvent) {
    if (event.dragging || !tool) return
    helpTip.textContent = helpText(sketch?.getGeometry())
    helpOverlay.setPosition(event.coordinate)
    helpTip.classList.remove('hidden')
  }
  map.on('pointermove', pointerMoveHandler)
  map.getViewport()?.addEventListener('pointerout', () => helpTip.classList.add('hidden'))

  // ---- drawing
  let lastTap = 0
  /** Whether a tap sets a corner. `false` for the second tap of a double tap. */
  function isCorner({ originalEvent: { timeStamp } }: MapBrowserEvent) {
    const pause = timeStamp - lastTap
    lastTap = timeStamp
    return pause > SECOND_TAP_MS
  }
  const addMark = (at: Coordinate) => source.addFeature(new Feature(new Point(at)))
  const stopListening = () => listeners.splice(0).forEach((key) => unByKey(key))

  function updateLabel(geometry: unknown, { measures }: Tool) {
    if (geometry instanceof Polygon) {
      if (!measures) return
      // An area has a single label in its middle, and no labels at its corners.
      stopListening()
      writeLabel(formatArea(geometry))
      currentLabel!.setPosition(geometry.getInteriorPoint().getCoordinates().slice(0, 2))
    } else if (geometry instanceof LineString) {
      writeLabel(formatLength(geometry))
      currentLabel!.setPosition(geometry.getLastCoordinate())
    }
  }

  function onDrawStart({ feature }: { feature: Feature }) {
    sketch = feature
    const currentTool = tool!
    const first = (feature.getGeometry() as SimpleGeometry).getFirstCoordinate()!
    // A new shape replaces the old shape. A new measurement keeps the earlier measurements.
    if (!currentTool.measures) {
      source.clear()
      removeLabels()
      currentLabel = addLabel()
    } else if (currentTool.type === 'LineString') {
      writeLabel('起点')
      fixLabel(first)
    }
    addMark(first)

    const isFirst = ([x, y]: Coordinate) => x === first[0] && y === first[1]
    listeners = [
      map.on('singleclick', ({ coordinate }) => {
        if (isFirst(coordinate)) return
        addMark(coordinate)
        if (currentTool.measures) fixLabel(coordinate)
      }),
      map.on('dblclick', ({ coordinate }) => addMark(coordinate)),
    ]
    feature.getGeometry()!.on('change', ({ target }) => {
      if (sketch === feature) updateLabel(target, currentTool)
    })
  }

  function onDrawEnd() {
    // If the user ended the line with a single tap, two labels are at its last corner: remove the older label.
    const previousLabel = labels.at(-2)
    if (previousLabel && String(previousLabel.getPosition()) === String(currentLabel!.getPosition())) {
      map.removeOverlay(previousLabel)
      labels.splice(-2, 1)
    }
    currentLabel!.setOffset([0, -7])
    fixLabel()
    sketch = undefined
    stopListening()
    // Call `onShapeDrawn` a moment later, because the library adds the shape to the source only after this event.
    if (onShapeDrawn) setTimeout(onShapeDrawn, 200)
  }

  function stopDrawing() {
    if (draw) map.removeInteraction(draw)
    draw = undefined
    sketch = undefined
    tool = undefined
    stopListening()
    helpTip.classList.add('hidden')
  }

  /** Removes all drawings and gives the user another tool. `undefined`: no tool. */
  function drawToolClickFn(newTool: Tool | undefined, onDrawn?: () => void) {
    stopDrawing()
    toolKind = newTool?.kind ?? ''
    source.clear()
    extentSource.clear()
    removeLabels()
    if (!newTool) return
    tool = newTool
    onShapeDrawn = onDrawn
    draw = new Draw({
      source,
      type: newTool.type,
      style: sketchStyle(),
      ...(newTool.isRectangle && { maxPoints: 2, geometryFunction: rectangleOf, condition: isCorner }),
    })
    currentLabel = addLabel()
    // Add the hint again, because the page may have removed all overlays from the map.
    if (!helpOverlay.getMap()) map.addOverlay(helpOverlay)
    draw.on('drawstart', onDrawStart)
    draw.on('drawend', onDrawEnd)
    map.addInteraction(draw)
  }

  return {
    vector,
    /**
     * The current tool: 'circle' (also for points and lines), 'box' (also for polygons), or '' if the user measures or
     * has no tool.
     */
    get isCircle() {
      return toolKind
    },
    surveyDistance: () => drawToolClickFn(TOOLS.distance),
    surveyArea: () => drawToolClickFn(TOOLS.area),
    surveyClose: () => drawToolClickFn(undefined),
    point: () => drawToolClickFn(TOOLS.point),
    line: () => drawToolClickFn(TOOLS.line),
    circle: () => drawToolClickFn(TOOLS.circle),
    /** `onDrawn`: called when the user has drawn the rectangle. */
    rectangle: (onDrawn?: () => void) => drawToolClickFn(TOOLS.rectangle, onDrawn),
    polygon: () => drawToolClickFn(TOOLS.polygon),

    /** Removes the drawn shape and shows the outline of an extent instead. */
    addzx(extent: Extent, centre: Coordinate) {
      stopDrawing()
      source.clear()
      extentSource.clear()
      extentSource.addFeature(new Feature(fromExtent(extent)))
      map.getView().setCenter(centre)
      map.getView().setZoom(5)
      if (!map.getLayers().getArray().includes(extentLayer)) map.addLayer(extentLayer)
    },
    clearDrawSource() {
      stopDrawing()
      source.clear()
      toolKind = ''
    },
    /** Ends drawing; the drawn shapes stay. */
    endDrawSource() {
      stopDrawing()
      toolKind = ''
    },

    /**
     * Returns two opposite corners of a drawn rectangle, the first and third corner of a polygon, or the centre and
     * radius of a circle. `undefined`: there is no such shape, or `endDrawSource` was called after a circle.
     */
    getCoordinateInfo(): DrawnExtent | DrawnCircle | undefined {
      const geometry = source.getFeatures().slice(1).at(-1)?.getGeometry()
      if (geometry instanceof Circle && toolKind === 'circle')
        return { point: geometry.getCenter(), radius: Number(geometry.getRadius().toFixed(12)) }
      if (!(geometry instanceof Polygon)) return undefined
      const ring = geometry.getCoordinates()[0]!
      const corners = [ring[0]!, ring[2]!]
      return { xlist: corners.map(([x]) => x).join(','), ylist: corners.map(([, y]) => y).join(',') }
    },
  }
}
export type DrawKit = ReturnType<typeof aboutDraw>
