/* Creates maps and layers from the deployment's own tile server, from the public map service, or from stored tiles. */
import type Map from 'ol/Map.js'
import type BaseLayer from 'ol/layer/Base.js'
import { removeLayersByName } from '../editor/state'
import type { PublicLayerKey } from '../tiles/address'
import { TianDiTu, Vorandel, WORLD, type TileStore } from '../tiles/layers'
import { addMapControls } from './controls'
import { markClickHandler } from './aboutFeature'

export interface TileServerRecord {
  dataserverkey: string
  url: string
  tilesize: number
  zerolevelsize: number
  layerName: string
}
export interface PublicTilesRecord {
  sourcePackageKey: PublicLayerKey
  /** URL of the tiles. If empty, the URL in the settings of the deployment is used. */
  url: string
  tilesize: number
  zerolevelsize: number
  layerName: string
}
/** Describes stored tiles. Their folders have the same structure as the offline map sets on the phone. */
export interface StoredTilesRecord {
  url: string
  /** Not used, like `zerolevelsize`: the sizes of stored tiles are fixed. */
  tilesize: number
  zerolevelsize: number
  layerName: string
  imageType: string
}

function withDefaults(map: Map): Map {
  map.getView().setCenter([94, 30])
  addMapControls(map)
  map.on('singleclick', markClickHandler)
  return map
}
const cleared = (element: HTMLElement) => {
  element.replaceChildren()
  return element
}

const PUBLIC_LAYERS: Record<PublicLayerKey, (url: string, layerName: string) => BaseLayer> = {
  vec_c: TianDiTu.newWebVectorLayer,
  cva_c: TianDiTu.newWebVectorLabelLayer,
  img_c: TianDiTu.newWebImageLayer,
  cia_c: TianDiTu.newWebImageLabelLayer,
}

/** Functions that create maps and layers. */
export const aboutLayer = {
  initMap: (r: TileServerRecord, element: HTMLElement): Map =>
    withDefaults(
      Vorandel.NewWebTilesMap(
        cleared(element),
        20,
        WORLD,
        r.dataserverkey,
        r.url,
        r.tilesize,
        r.zerolevelsize,
        r.layerName,
      ),
    ),
  initMapOnline: (r: PublicTilesRecord, element: HTMLElement): Map =>
    withDefaults(
      TianDiTu.NewWebTilesMap(
        cleared(element),
        20,
        WORLD,
        r.sourcePackageKey,
        r.url,
        r.tilesize,
        r.zerolevelsize,
        r.layerName,
      ),
    ),
  initMapOffline: (r: StoredTilesRecord, element: HTMLElement, store: TileStore): Map =>
    withDefaults(TianDiTu.NewLocalTilesMap(cleared(element), 19, WORLD, store, r.url, r.layerName, r.imageType)),

  createLayer: (dataserverkey: string, url: string, tilesize: number, zerolevelsize: number, layerName: string) =>
    Vorandel.newVorandelLayer(dataserverkey, url, tilesize, zerolevelsize, layerName),
  /** Creates a layer of the public tile service. `undefined`: the service has no layer of this type. */
  createLayerOnline: (kind: string, url: string, layerName: string): BaseLayer | undefined =>
    PUBLIC_LAYERS[kind as PublicLayerKey]?.(url, layerName),
  /** Creates a layer of stored tiles. Ignores both sizes, because the sizes of stored tiles are fixed. */
  createLayerOffline: (
    folder: string,
    _tileSize: number,
    _zeroLevelSize: number,
    layerName: string,
    imageType: string,
    store: TileStore,
  ) => TianDiTu.newLocalTilesLayer(store, folder, layerName, imageType),

  removeLayerByName: (map: Map, name: string) => removeLayersByName(map, name),
}
