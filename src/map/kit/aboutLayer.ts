/* Maps on any base, and layers by name. */
import type Map from 'ol/Map.js'
import type BaseLayer from 'ol/layer/Base.js'
import { removeLayersByName } from '../editor/state'
import type { PublicKind } from '../tiles/address'
import { TianDiTu, Vorandel, WORLD, type StoredTiles } from '../tiles/layers'
import { addControls } from './controls'
import { markClickHandler } from './aboutFeature'

export interface TileServerRecord {
  dataserverkey: string
  url: string
  tilesize: number
  zerolevelsize: number
  layerName: string
}
export interface PublicRecord {
  sourcePackageKey: PublicKind
  /** Empty: the deployment's own address of the service. */
  url: string
  tilesize: number
  zerolevelsize: number
  layerName: string
}
/** Stored tiles in the layout of the phone's offline sets. */
export interface LocalRecord {
  url: string
  /** As its layout has them. */
  tilesize: number
  zerolevelsize: number
  layerName: string
  imageType: string
}

function started(map: Map): Map {
  map.getView().setCenter([94, 30])
  addControls(map)
  map.on('singleclick', markClickHandler)
  return map
}
const emptied = (element: HTMLElement) => {
  element.replaceChildren()
  return element
}

const PUBLIC_LAYERS: Record<PublicKind, (url: string, layerName: string) => BaseLayer> = {
  vec_c: TianDiTu.newWebVectorLayer,
  cva_c: TianDiTu.newWebVectorLabelLayer,
  img_c: TianDiTu.newWebImageLayer,
  cia_c: TianDiTu.newWebImageLabelLayer,
}

export const aboutLayer = {
  initMap: (r: TileServerRecord, element: HTMLElement): Map =>
    started(
      Vorandel.NewWebTilesMap(
        emptied(element),
        20,
        WORLD,
        r.dataserverkey,
        r.url,
        r.tilesize,
        r.zerolevelsize,
        r.layerName,
      ),
    ),
  initMapOnline: (r: PublicRecord, element: HTMLElement): Map =>
    started(
      TianDiTu.NewWebTilesMap(
        emptied(element),
        20,
        WORLD,
        r.sourcePackageKey,
        r.url,
        r.tilesize,
        r.zerolevelsize,
        r.layerName,
      ),
    ),
  initMapOffline: (r: LocalRecord, element: HTMLElement, store: StoredTiles): Map =>
    started(TianDiTu.NewLocalTilesMap(emptied(element), 19, WORLD, store, r.url, r.layerName, r.imageType)),

  createLayer: (dataserverkey: string, url: string, tilesize: number, zerolevelsize: number, layerName: string) =>
    Vorandel.newVorandelLayer(dataserverkey, url, tilesize, zerolevelsize, layerName),
  /** Undefined for a kind that the service does not have. */
  createLayerOnline: (kind: string, url: string, layerName: string): BaseLayer | undefined =>
    PUBLIC_LAYERS[kind as PublicKind]?.(url, layerName),
  /** The sizes are fixed by the layout of the store. */
  createLayerOffline: (
    folder: string,
    _tileSize: number,
    _zeroLevelSize: number,
    layerName: string,
    imageType: string,
    store: StoredTiles,
  ) => TianDiTu.newLocalTilesLayer(store, folder, layerName, imageType),

  removeLayerByName: (map: Map, name: string) => removeLayersByName(map, name),
}
