/* State that all modules of the vector editor share, with small functions that read or change it. */
import type Feature from 'ol/Feature.js'
import type OlMap from 'ol/Map.js'
import Overlay from 'ol/Overlay.js'
import type Interaction from 'ol/interaction/Interaction.js'
import Draw from 'ol/interaction/Draw.js'
import VectorImageLayer from 'ol/layer/VectorImage.js'
import VectorLayer from 'ol/layer/Vector.js'
import VectorSource from 'ol/source/Vector.js'
import CircleStyle from 'ol/style/Circle.js'
import Fill from 'ol/style/Fill.js'
import Stroke from 'ol/style/Stroke.js'
import Style from 'ol/style/Style.js'
import type Transform from 'ol-ext/interaction/Transform.js'
import { MapDataRequestPlanner } from './levels'
import type { Margins } from './margins'
import type { Shell } from './shell'
import type { EditorOptions, ToolType } from './options'

export const createVectorSource = () => new VectorSource({ wrapX: false })

/** Style of temporary shapes, such as the rectangle that selects an area. */
export const createTemporaryShapeStyle = () =>
  new Style({
    fill: new Fill({ color: 'rgba(252, 216, 107, 0.35)' }),
    stroke: new Stroke({ color: '#ffcc33', width: 2 }),
    image: new CircleStyle({ radius: 7, fill: new Fill({ color: '#ffcc33' }) }),
  })

/** State of one editor. Functions of this folder get it as the parameter `e`. */
export class EditorState {
  readonly map: OlMap

  /**
   * Source of the drawn shapes. `featuresBak` is a list of the same shapes, from which the source can be filled again.
   */
  readonly vectorDrawSource = createVectorSource()
  readonly vectorDrawLayer: VectorImageLayer
  featuresBak: Feature[] = []
  selectFeatures: Feature[] = []
  /** Cleared shapes that the user can still restore, each with its labels. */
  readonly clearedShapes = new Map<Feature, Overlay[]>()
  clearedTimeout?: ReturnType<typeof setTimeout>

  /** Red dots on the corners of the selected shapes. */
  readonly vectorPointSource = createVectorSource()
  readonly vectorPonintLayer: VectorLayer
  /** Temporary shapes, which are never exported or saved. */
  readonly rectSource = createVectorSource()
  readonly rectLayer: VectorLayer

  /** Layer whose outlines the user can copy to the drawn shapes. */
  ponintBorderSelectLayer?: VectorLayer
  /** Layer to whose outlines new and moved corners snap. */
  snapLayer?: VectorLayer
  markerLayer?: VectorLayer
  markerLayerCluster?: VectorLayer
  xzqhVectorLayer?: VectorLayer

  /** The tool that the user has chosen: draws shapes, moves corners, selects shapes with a box, or copies outlines. */
  runningTool?: Interaction
  /** Makes the corners of the running tool snap to the outlines of `snapLayer`. */
  snapTool?: Interaction
  /** Draws temporary shapes for a page. This does not end when the user chooses a tool. */
  rectDraw?: Draw
  /** Moves, rotates and scales shapes while no tool is running. */
  drawInteraction?: Transform

  /** The shape that the edit box belongs to. */
  onFeatrue?: Feature
  editLayer?: Overlay
  tipLayer?: Overlay
  locationLayer?: Overlay
  /** Pixels that the page covers at the map's edges. `undefined`: only the toolbar covers the map. */
  margins?: Margins
  /** Closes the attribute dialog. `undefined`: the dialog is not open. */
  closeDialog?: () => void

  /** Zoom of the view after its last change. */
  zoom = 0
  levels?: MapDataRequestPlanner
  readonly locationTime = 100
  clusterTimeoutFlag?: ReturnType<typeof setTimeout>

  toolType: ToolType = 'Polygon'
  isSmooth = true
  /** The unfinished shape that the user is drawing. */
  sketch?: Feature
  /** Smooth shapes that show only their corners while the user edits them. They are smoothed again afterwards. */
  unsmoothedShapes: Feature[] = []
  /** Shapes for whose names `finishEditing` asks. `undefined`: the user has not drawn or edited anything yet. */
  shapesToFinish?: Feature[]

  constructor(
    readonly options: EditorOptions,
    readonly shell: Shell,
    map: OlMap,
  ) {
    this.map = map
    const { mapRanges } = options.dataset
    if (mapRanges) this.levels = new MapDataRequestPlanner(mapRanges)
    const z = options.customZIndex
    const layer = (source: VectorSource, offset: number, name: string, style?: Style) =>
      new VectorLayer({ source, zIndex: z + offset, properties: { name }, ...(style && { style }) })
    // Draw all shapes as one image that moves with the map: drawing hundreds of shapes in each frame would be too slow.
    this.vectorDrawLayer = new VectorImageLayer({
      source: this.vectorDrawSource,
      zIndex: z + 100,
      imageRatio: 1.5,
      visible: false,
      properties: { name: 'drawLayer' },
    })
    // Hide the layer while it is empty. Otherwise it would draw a large blank image in every frame.
    this.vectorDrawSource.on('change', () => this.vectorDrawLayer.setVisible(!this.vectorDrawSource.isEmpty()))
    this.vectorPonintLayer = layer(this.vectorPointSource, 101, 'pointLayer')
    this.rectLayer = layer(this.rectSource, 500, 'rectLayer', createTemporaryShapeStyle())
  }
}

const random = (digits: string) => digits[crypto.getRandomValues(new Uint32Array(1))[0]! % digits.length]!

export function uuid(): string {
  const digits = Array.from({ length: 36 }, () => random('0123456789abcdef'))
  digits[14] = '4'
  digits[19] = random('89ab')
  for (const index of [8, 13, 18, 23]) digits[index] = '-'
  return `${digits.join('')}-Quorvath`
}

/** Like `indexOf`, but compares shapes by their ids. `removeEx` also does. */
export const indexOfEx = (features: Feature[], feature: Feature) =>
  features.findIndex((one) => one.getId() === feature.getId())
export function removeEx(features: Feature[], feature: Feature) {
  const index = indexOfEx(features, feature)
  if (index >= 0) features.splice(index, 1)
}

/** Whether the user draws, edits or selects with a tool. Only this tool then reacts to taps on the map. */
export const isToolRunning = (e: EditorState) => Boolean(e.runningTool || e.rectDraw?.getMap())

/** Returns the running tool if it draws shapes. */
export const runningDrawingTool = (e: EditorState) => (e.runningTool instanceof Draw ? e.runningTool : undefined)

/** End the previous tool with `removeInteraction` first. */
export function startTool(e: EditorState, tool: Interaction) {
  e.runningTool = tool
  e.map.addInteraction(tool)
}

/** Removes the red dots from the corners of the selected shapes. */
export const clearPointLayer = (e: EditorState) => e.vectorPointSource.clear()

export function findLayersByName(map: OlMap, name: string) {
  return map
    .getLayers()
    .getArray()
    .filter((layer) => layer.get('name') === name)
}
/**
 * Removes layers by name. Copies the list first, because removing entries from the map's own list in a loop skips
 * layers.
 */
export const removeLayersByName = (map: OlMap, ...names: string[]) =>
  names.flatMap((name) => findLayersByName(map, name)).forEach((layer) => map.removeLayer(layer))

/** Returns the topmost shape at a pixel, from any layer. */
export const currentFeature = (e: EditorState, pixel: number[]) => e.map.forEachFeatureAtPixel(pixel, (f) => f)

/** Removes the pulsing circle, despite its name. `removeCustomMarker` removes the markers. */
export function removeMarker(e: EditorState) {
  if (!e.locationLayer) return
  e.shell.pulse.hidden = true
  e.map.removeOverlay(e.locationLayer)
  e.locationLayer = undefined
}

export function clearAndRemoveLayer(e: EditorState, layer: VectorLayer | undefined) {
  if (!layer) return
  layer.getSource()?.clear()
  e.map.removeLayer(layer)
}
/** Removes all markers from the map. */
export const removeCustomMarker = (e: EditorState) => clearAndRemoveLayer(e, e.markerLayer)
/** Removes the bubbles with the number of points in each region. */
export const removeClusterMarker = (e: EditorState) => clearAndRemoveLayer(e, e.markerLayerCluster)
