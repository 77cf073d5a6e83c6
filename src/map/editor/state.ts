/* State that all parts of the vector editor share, and small operations on it. */
import type Feature from 'ol/Feature.js'
import type OlMap from 'ol/Map.js'
import Overlay from 'ol/Overlay.js'
import type Interaction from 'ol/interaction/Interaction.js'
import type Draw from 'ol/interaction/Draw.js'
import type Modify from 'ol/interaction/Modify.js'
import VectorImageLayer from 'ol/layer/VectorImage.js'
import VectorLayer from 'ol/layer/Vector.js'
import VectorSource from 'ol/source/Vector.js'
import CircleStyle from 'ol/style/Circle.js'
import Fill from 'ol/style/Fill.js'
import Stroke from 'ol/style/Stroke.js'
import Style from 'ol/style/Style.js'
import type Transform from 'ol-ext/interaction/Transform.js'
import { LevelTracker } from './levels'
import type { Margins } from './margins'
import type { Shell } from './shell'
import type { EditorOptions, ToolType } from './options'

export const vectorSource = () => new VectorSource({ wrapX: false })

/** Style of rectangles and other one-off shapes. */
export const oneOffStyle = () =>
  new Style({
    fill: new Fill({ color: 'rgba(252, 216, 107, 0.35)' }),
    stroke: new Stroke({ color: '#ffcc33', width: 2 }),
    image: new CircleStyle({ radius: 7, fill: new Fill({ color: '#ffcc33' }) }),
  })

export class EditorState {
  readonly map: OlMap

  /** Drawn shapes. `featuresBak` holds the same features as the source; restoring, cutting and deleting work on it. */
  readonly vectorDrawSource = vectorSource()
  readonly vectorDrawLayer: VectorImageLayer
  featuresBak: Feature[] = []
  selectFeatures: Feature[] = []
  /** Cleared shapes that the user can still restore, each with its texts. */
  readonly clearedShapes = new Map<Feature, Overlay[]>()
  clearedTimeout?: ReturnType<typeof setTimeout>

  /** Red dots on the corners of the selected shapes. */
  readonly vectorPointSource = vectorSource()
  readonly vectorPonintLayer: VectorLayer
  /** One-off shapes that are not in the feature list. */
  readonly rectSource = vectorSource()
  readonly rectLayer: VectorLayer

  /** Layer whose outlines the border tool copies. `snapLayer`: layer whose outlines corners snap to. */
  ponintBorderSelectLayer?: VectorLayer
  snapLayer?: VectorLayer
  markerLayer?: VectorLayer
  markerLayerCluster?: VectorLayer
  xzqhVectorLayer?: VectorLayer

  polyDraw?: Draw
  polyModify?: Modify
  boxSelect?: Interaction
  snapTool?: Interaction
  pointBorderSelect?: Interaction
  rectDraw?: Draw
  drawInteraction?: Transform

  /** The shape that the edit box belongs to. */
  onFeatrue?: Feature
  editLayer?: Overlay
  tipLayer?: Overlay
  locationLayer?: Overlay
  /** Pixels that the page covers at the map's edges. `undefined`: only the toolbar covers the map. */
  margins?: Margins
  /** Closes the open attribute dialog. */
  closeDialog?: () => void

  /** Zoom of the view after its last change. */
  zoom = 0
  levels?: LevelTracker
  readonly locationTime = 100
  clusterTimeoutFlag?: ReturnType<typeof setTimeout>

  toolType: ToolType = 'Polygon'
  isSmooth = true
  /** The unfinished shape that the user is drawing. */
  sketch?: Feature
  /** Smooth shapes that are reduced to their corners while the user edits them. */
  unsmoothedShapes: Feature[] = []
  /** Shapes that the finish button finishes; `undefined` while the button is not active. */
  shapesToFinish?: Feature[]

  constructor(
    readonly options: EditorOptions,
    readonly shell: Shell,
    map: OlMap,
  ) {
    this.map = map
    const { mapRanges } = options.dataset
    if (mapRanges) this.levels = new LevelTracker(mapRanges)
    const z = options.customZIndex
    const layer = (source: VectorSource, offset: number, name: string, style?: Style) =>
      new VectorLayer({ source, zIndex: z + offset, properties: { name }, ...(style && { style }) })
    // This layer is drawn once and then moved as an image: hundreds of shapes follow a finger smoothly.
    this.vectorDrawLayer = new VectorImageLayer({
      source: this.vectorDrawSource,
      zIndex: z + 100,
      imageRatio: 1.5,
      visible: false,
      properties: { name: 'drawLayer' },
    })
    // An empty layer would still draw a large blank image in every frame.
    this.vectorDrawSource.on('change', () => this.vectorDrawLayer.setVisible(!this.vectorDrawSource.isEmpty()))
    this.vectorPonintLayer = layer(this.vectorPointSource, 101, 'pointLayer')
    this.rectLayer = layer(this.rectSource, 500, 'rectLayer', oneOffStyle())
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

export const indexOfEx = (features: Feature[], feature: Feature) =>
  features.findIndex((one) => one.getId() === feature.getId())
export function removeEx(features: Feature[], feature: Feature) {
  const index = indexOfEx(features, feature)
  if (index >= 0) features.splice(index, 1)
}

/** Whether a tool is running: taps on the map then belong to that tool alone. */
export const isToolRunning = (e: EditorState) =>
  Boolean(e.polyDraw || e.polyModify || e.boxSelect || e.pointBorderSelect || e.rectDraw?.getMap())

export const clearPointLayer = (e: EditorState) => e.vectorPointSource.clear()

export function layersByName(map: OlMap, name: string) {
  return map
    .getLayers()
    .getArray()
    .filter((layer) => layer.get('name') === name)
}
/** Lists the layers first: removing them while iterating over the map's own list would skip every second one. */
export const removeLayersByName = (map: OlMap, ...names: string[]) =>
  names.flatMap((name) => layersByName(map, name)).forEach((layer) => map.removeLayer(layer))

/** The first shape at a pixel, on any layer. */
export const currentFeature = (e: EditorState, pixel: number[]) => e.map.forEachFeatureAtPixel(pixel, (f) => f)

export function removeMarker(e: EditorState) {
  if (!e.locationLayer) return
  e.shell.pulse.hidden = true
  e.map.removeOverlay(e.locationLayer)
  e.locationLayer = undefined
}

export function clearAndRemove(e: EditorState, layer: VectorLayer | undefined) {
  if (!layer) return
  layer.getSource()?.clear()
  e.map.removeLayer(layer)
}
export const removeCustomMarker = (e: EditorState) => clearAndRemove(e, e.markerLayer)
export const removeClusterMarker = (e: EditorState) => clearAndRemove(e, e.markerLayerCluster)
