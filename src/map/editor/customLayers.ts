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

const tileServerLayer = ({ dataserverkey, url, tilesize, zerolevelsize }: TileSpec, name: string) =>
  Vorandel.newVorandelLayer(dataserverkey, url, tilesize, zerolevelsize, name)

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

function wmtsLayer(spec: WmtsSpec) {
  const extent = spec.extent ?? WORLD
  const levels = Array.from({ length: spec.zoomlevel }, (_, z) => z)
  return new TileLayer({
    properties: { name: spec.layerName },
    source: new WMTS({
      url: spec.url,
      layer: spec.dataserverkey,
      matrixSet: spec.tileMatrixSet,
      format: spec.format,
      style: 'default',
      projection: 'EPSG:4326',
      tileGrid: new WMTSTileGrid({
        extent,
        origin: [extent[0]!, extent[3]!],
        tileSize: spec.tileSize,
        resolutions: levels.map((z) => getWidth(extent) / spec.tileSize / 2 ** z),
        // Some services name their levels "EPSG:4326:0", others only "0".
        matrixIds: levels.map((z) => (spec.tileMatrix ? `${spec.tileMatrix}:${z}` : String(z))),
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
  layers.forEach((spec) => addToMap(e, tileServerLayer(spec, spec.dataserverkey), spec, e.options.customZIndex + 10))
export const addWMSCustomLayers = (e: EditorState, layers: WmsSpec[] = []) =>
  layers.forEach((spec) => addToMap(e, wmsLayer(spec), spec, e.options.customZIndex + 10))
export const addWMTSCustomLayer = (e: EditorState, layers: WmtsSpec[] = []) =>
  layers.forEach((spec) => addToMap(e, wmtsLayer(spec), spec, e.options.customZIndex + 10))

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
// Pages outside this repository pass these objects, so the names of the fields can't change. Some differ from the names
// in the editor's options only in their capitals, such as `dataServerKey`.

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

interface LayerSource<T> {
  createLayer(spec: T): BaseLayer
  /** Whether the map zooms out to the whole world when such a layer is added. */
  zoomsOut: boolean
}
const tileServer: LayerSource<TileServerLayerToLoad> = {
  createLayer: ({ dataServerKey, url, tileSize, zeroLevelSize, layerName }) =>
    Vorandel.newVorandelLayer(dataServerKey, url, tileSize, zeroLevelSize, layerName),
  zoomsOut: true,
}
const wmts: LayerSource<WmtsLayerToLoad> = {
  createLayer: (spec) => wmtsLayer({ ...spec, dataserverkey: spec.dataServerKey, tileMatrix: spec.tileMatrixid }),
  zoomsOut: false,
}
const wms: LayerSource<WmsLayerToLoad> = {
  createLayer: (spec) => wmsLayer({ ...spec, dataserverkey: spec.dataServerKey }),
  zoomsOut: true,
}

function load<T>(e: EditorState, source: LayerSource<T>, spec: Loadable<T>, defaultZIndex: number): BaseLayer {
  if (spec.layer) {
    spec.layer.setVisible(true)
    return spec.layer
  }
  if (source.zoomsOut) e.map.getView().setZoom(0)
  return addToMap(e, source.createLayer(spec), spec, defaultZIndex)
}

const LOADED_Z_INDEX = 22
const loadOne = <T>(e: EditorState, source: LayerSource<T>, spec: Loadable<T>) =>
  load(e, source, spec, e.options.customZIndex + LOADED_Z_INDEX)
/** Unlike `loadOne`, does not add the option `customZIndex` to the default z-index. */
const loadList = <T>(e: EditorState, source: LayerSource<T>, specs: Loadable<T>[]) =>
  specs.map((spec) => load(e, source, spec, LOADED_Z_INDEX))

export const loadCustomLayerByVorandel = (e: EditorState, spec: Loadable<TileServerLayerToLoad>) =>
  loadOne(e, tileServer, spec)
export const loadCustomLayerByVorandelEx = (e: EditorState, specs: Loadable<TileServerLayerToLoad>[]) =>
  loadList(e, tileServer, specs)
export const loadCustomLayerByWMTS = (e: EditorState, spec: Loadable<WmtsLayerToLoad>) => loadOne(e, wmts, spec)
export const loadCustomLayerByWMTSEx = (e: EditorState, specs: Loadable<WmtsLayerToLoad>[]) => loadList(e, wmts, specs)
export const loadCustomLayerByWMS = (e: EditorState, spec: Loadable<WmsLayerToLoad>) => loadOne(e, wms, spec)
export const loadCustomLayerByWMSEx = (e: EditorState, specs: Loadable<WmsLayerToLoad>[]) => loadList(e, wms, specs)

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
