/* Adds layers to the map on request of a page: tiles, WMS, WMTS and GeoJSON. */
import type { Extent } from 'ol/extent.js'
import { getWidth } from 'ol/extent.js'
import GeoJSON from 'ol/format/GeoJSON.js'
import type BaseLayer from 'ol/layer/Base.js'
import TileLayer from 'ol/layer/Tile.js'
import VectorLayer from 'ol/layer/Vector.js'
import TileWMS from 'ol/source/TileWMS.js'
import VectorSource from 'ol/source/Vector.js'
import WMTS from 'ol/source/WMTS.js'
import Fill from 'ol/style/Fill.js'
import Stroke from 'ol/style/Stroke.js'
import Style, { type StyleFunction, type StyleLike } from 'ol/style/Style.js'
import Text from 'ol/style/Text.js'
import WMTSTileGrid from 'ol/tilegrid/WMTS.js'
import { Vorandel } from '../tiles/layers'
import type { GeoJsonSpec, ZIndexAndOpacity, TileSpec, WmsSpec, WmtsSpec } from './options'
import { uuid, type EditorState } from './state'

/** Adds a layer to the map. A `zIndex` or `opacity` of 0 has no effect: the default applies. */
function addToMap<T extends BaseLayer>(
  e: EditorState,
  layer: T,
  { zIndex, opacity }: ZIndexAndOpacity,
  defaultZIndex: number,
): T {
  layer.setZIndex(zIndex || defaultZIndex)
  if (opacity) layer.setOpacity(opacity)
  e.map.addLayer(layer)
  return layer
}

// ---- creating layers

const tileServerLayer = (s: TileSpec, name: string) =>
  Vorandel.newVorandelLayer(s.dataserverkey, s.url, s.tilesize, s.zerolevelsize, name)

function wmsLayer({ url, format, dataserverkey, layerName, sld }: WmsSpec & { sld?: string }) {
  return new TileLayer({
    properties: { name: layerName },
    source: new TileWMS({
      url,
      projection: 'EPSG:4326',
      params: { LAYERS: dataserverkey, FORMAT: format || 'image/png', ...(sld && { SLD: sld }) },
    }),
  })
}

const WORLD: Extent = [-180, -90, 180, 90]

function wmtsLayer(s: WmtsSpec) {
  const extent = s.extent ?? WORLD
  const levels = Array.from({ length: s.zoomlevel }, (_, z) => z)
  return new TileLayer({
    properties: { name: s.layerName },
    source: new WMTS({
      url: s.url,
      layer: s.dataserverkey,
      matrixSet: s.tileMatrixSet,
      format: s.format,
      style: 'default',
      projection: 'EPSG:4326',
      tileGrid: new WMTSTileGrid({
        extent,
        origin: [extent[0]!, extent[3]!],
        tileSize: s.tileSize,
        resolutions: levels.map((z) => getWidth(extent) / s.tileSize / 2 ** z),
        // Some services name their levels "EPSG:4326:0", others only "0".
        matrixIds: levels.map((z) => (s.tileMatrix ? `${s.tileMatrix}:${z}` : String(z))),
      }),
    }),
  })
}

const geoJsonLayer = (url: string, name: string, style: StyleLike) =>
  new VectorLayer({
    properties: { name },
    style,
    source: new VectorSource({ url, format: new GeoJSON(), wrapX: false }),
  })

const BLUE = 'rgba(0,0,255,1.0)'
const outlined = (fill?: string) =>
  new Style({ stroke: new Stroke({ color: BLUE, width: 2 }), ...(fill && { fill: new Fill({ color: fill }) }) })

// ---- layers from the editor's options

export const addVorandelLayer = (e: EditorState, layers: (TileSpec & ZIndexAndOpacity)[] = []) =>
  layers.forEach((s) => addToMap(e, tileServerLayer(s, s.dataserverkey), s, e.options.customZIndex + 10))
export const addWMSCustomLayers = (e: EditorState, layers: WmsSpec[] = []) =>
  layers.forEach((s) => addToMap(e, wmsLayer(s), s, e.options.customZIndex + 10))
export const addWMTSCustomLayer = (e: EditorState, layers: WmtsSpec[] = []) =>
  layers.forEach((s) => addToMap(e, wmtsLayer(s), s, e.options.customZIndex + 10))

/** Adds GeoJSON layers. A layer without a style gets the style of the previous layer in the list. */
export function addVectorLayer(e: EditorState, layers: GeoJsonSpec[] = []) {
  let look: StyleLike = outlined()
  for (const { layerName, geoJsonUrl, layerStyle } of layers) {
    look = layerStyle ?? look
    e.snapLayer = addToMap(e, geoJsonLayer(geoJsonUrl, layerName, look), {}, e.options.customZIndex + 95)
  }
}

/** Adds the layer whose outlines the user can copy with `mapBorderSelect`. */
export function addPointSelectLayer(e: EditorState, { geoJsonUrl, layerStyle }: Omit<GeoJsonSpec, 'layerName'>) {
  const layer = geoJsonLayer(geoJsonUrl, 'pointSelectLayer', layerStyle ?? outlined('rgba(0,0,255,0.2)'))
  e.ponintBorderSelectLayer = addToMap(e, layer, {}, e.options.customZIndex + 99)
}

// ---- layers that a page loads later

/** Description of a layer to load. If `layer` is given, the layer was loaded before and is only made visible again. */
type Loadable<T> = T & ZIndexAndOpacity & { layer?: BaseLayer }

export interface TileServerLayerToLoad {
  dataServerKey: string
  url: string
  tileSize: number
  zeroLevelSize: number
  layerName: string
}
export interface WmtsLayerToLoad {
  dataServerKey: string
  url: string
  tileMatrixSet: string
  tileMatrixid: string
  format: string
  zoomlevel: number
  tileSize: number
  layerName: string
  extent?: Extent
}
export interface WmsLayerToLoad {
  url: string
  sld?: string
  format?: string
  dataServerKey: string
  layerName: string
}

function load<T>(e: EditorState, spec: Loadable<T>, make: () => BaseLayer, defaultZIndex: number, fromLevel0: boolean) {
  if (spec.layer) {
    spec.layer.setVisible(true)
    return spec.layer
  }
  if (fromLevel0) e.map.getView().setZoom(0)
  return addToMap(e, make(), spec, defaultZIndex)
}

const fromServer = (s: TileServerLayerToLoad) => () =>
  Vorandel.newVorandelLayer(s.dataServerKey, s.url, s.tileSize, s.zeroLevelSize, s.layerName)
const fromWmts = (s: WmtsLayerToLoad) => () =>
  wmtsLayer({ ...s, dataserverkey: s.dataServerKey, tileMatrix: s.tileMatrixid })
const fromWms = (s: WmsLayerToLoad) => () => wmsLayer({ ...s, dataserverkey: s.dataServerKey })

/** Default z-index of loaded layers. For a single layer, the option `customZIndex` is added; for a list it is not. */
const LOADED_Z_INDEX = 22
/** The functions with the ending `Ex` load a list of layers, the others one layer. */
export const loadCustomLayerByVorandel = (e: EditorState, s: Loadable<TileServerLayerToLoad>) =>
  load(e, s, fromServer(s), e.options.customZIndex + LOADED_Z_INDEX, true)
export const loadCustomLayerByVorandelEx = (e: EditorState, list: Loadable<TileServerLayerToLoad>[]) =>
  list.map((s) => load(e, s, fromServer(s), LOADED_Z_INDEX, true))
export const loadCustomLayerByWMTS = (e: EditorState, s: Loadable<WmtsLayerToLoad>) =>
  load(e, s, fromWmts(s), e.options.customZIndex + LOADED_Z_INDEX, false)
export const loadCustomLayerByWMTSEx = (e: EditorState, list: Loadable<WmtsLayerToLoad>[]) =>
  list.map((s) => load(e, s, fromWmts(s), LOADED_Z_INDEX, false))
export const loadCustomLayerByWMS = (e: EditorState, s: Loadable<WmsLayerToLoad>) =>
  load(e, s, fromWms(s), e.options.customZIndex + LOADED_Z_INDEX, true)
export const loadCustomLayerByWMSEx = (e: EditorState, list: Loadable<WmsLayerToLoad>[]) =>
  list.map((s) => load(e, s, fromWms(s), LOADED_Z_INDEX, true))

// ---- GeoJSON files

const FILE_LAYER = 'GeoJsonLayer_'

const defualtJsonStyle: StyleFunction = (feature) =>
  new Style({
    stroke: new Stroke({ color: [0, 0, 255, 1], width: 1.5 }),
    text: new Text({ text: String(feature.get('CLValue') ?? ''), fill: new Fill({ color: '#000' }) }),
  })

/**
 * Removes the layers whose names are in the list `name`, or are a part of the text `name`. Without `name`, removes all
 * layers that `loadGeoJsonFile` added.
 */
export function removeGeoJsonLayers(e: EditorState, name?: string | string[]) {
  const matches = (layerName: string) => (name?.length ? name.includes(layerName) : layerName.includes(FILE_LAYER))
  for (const layer of [...e.map.getLayers().getArray()]) {
    const layerName = layer.get('name')
    if (layerName && matches(layerName)) e.map.removeLayer(layer)
  }
}

/**
 * Shows GeoJSON files as layers, in place of the files of the previous call. `failed` is called if a file can't be
 * loaded and its layer is still on the map.
 */
export function loadGeoJsonFile(
  e: EditorState,
  files?: { geoJsonUrl: string; geoJsonStyle?: StyleLike; failed?: () => void }[],
) {
  removeGeoJsonLayers(e)
  for (const { geoJsonUrl, geoJsonStyle, failed } of files ?? []) {
    const layer = geoJsonLayer(geoJsonUrl, FILE_LAYER + uuid(), geoJsonStyle ?? defualtJsonStyle)
    layer.getSource()!.on('featuresloaderror', () => e.map.getAllLayers().includes(layer) && failed?.())
    e.map.addLayer(layer)
  }
}
