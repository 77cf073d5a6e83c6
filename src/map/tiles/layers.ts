/* Creates layers and maps of tiles, from the GIS tile server, the public service or the phone. */
import Map from 'ol/Map.js'
import View from 'ol/View.js'
import { defaults as defaultInteractions } from 'ol/interaction/defaults.js'
import TileLayer from 'ol/layer/Tile.js'
import TileImage from 'ol/source/TileImage.js'
import TileGrid from 'ol/tilegrid/TileGrid.js'
import type ImageTile from 'ol/ImageTile.js'
import type { Files } from '@/platform/types'
import { mapSettings } from '../web/settings'
import {
  DEFAULT_LEVEL_COUNT,
  PUBLIC_GRID,
  fillTileTemplate,
  addTilePlaceholders,
  publicTileUrl,
  resolutionsOf,
  storedTilePathTemplate,
  tileServerUrl,
  type GridSpec,
  type PublicLayerKey,
} from './address'

/** Reads stored tiles. `read` returns `undefined` if a tile is not stored. */
export type TileStore = Pick<Files, 'read'>
/** Edges of a rectangle in degrees. */
export interface Bounds {
  east: number
  west: number
  south: number
  north: number
}
export const WORLD: Bounds = { east: 180, west: -180, south: -90, north: 90 }
type Layer = TileLayer<TileImage>

interface LayerSpec {
  grid: GridSpec
  template: string
  numbers: 'padded' | 'plain'
  name: string
  store?: TileStore
}

const EMPTY_IMAGE = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='

function loadStored(store: TileStore) {
  return async (tile: unknown, path: string) => {
    const blob = await store.read(path).catch(() => undefined)
    const image = (tile as ImageTile).getImage() as HTMLImageElement
    if (!blob) {
      image.src = EMPTY_IMAGE
      return
    }
    const url = URL.createObjectURL(blob)
    const release = () => URL.revokeObjectURL(url)
    image.addEventListener('load', release, { once: true })
    image.addEventListener('error', release, { once: true })
    image.src = url
  }
}

/**
 * Shows nothing in place of a tile that fails to load, so that the stored tile in the layer below is visible. By
 * default the map library would cover the gap with an enlarged tile of a lower zoom level.
 */
function leaveGapsForStored(layer: Layer): void {
  const source = layer.getSource()!
  source.setTileLoadFunction((tile, url) => {
    const image = (tile as ImageTile).getImage() as HTMLImageElement
    const probe = new Image()
    probe.onload = () => (image.src = url)
    probe.onerror = () => (image.src = EMPTY_IMAGE)
    probe.src = url
  })
  // Set a new key, which makes the library request the failed tiles again.
  source.setTileUrlFunction(source.getTileUrlFunction(), 'stored beneath')
}

/**
 * Shows the tiles that are stored on the phone, in layers below `layers`, when a tile fails to load. `show` adds these
 * layers and returns whether the phone has stored tiles. If it has none, the next failed tile calls `show` again.
 * Returns a function that the page calls after a download, to show the new tiles.
 */
export function fallBackToStoredTiles(show: () => Promise<boolean>, layers: Layer[]): () => void {
  let state: 'whole' | 'failed' | 'asking' | 'done' = 'whole'
  async function tryStored() {
    if (state !== 'failed') return
    state = 'asking'
    state = (await show()) ? 'done' : 'failed'
    if (state === 'done') layers.forEach(leaveGapsForStored)
  }
  layers[0]?.getSource()?.on('tileloaderror', () => {
    if (state === 'whole') state = 'failed'
    void tryStored()
  })
  return tryStored
}

function tileLayer({ grid, template, numbers, name, store }: LayerSpec): Layer {
  const fromSouth = grid.origin === 'south-west'
  const source = new TileImage({
    projection: 'EPSG:4326',
    // Don't fade in new tiles. Otherwise the library redraws the whole map for a quarter of a second after each tile.
    transition: 0,
    tileGrid: new TileGrid({
      origin: [-180, fromSouth ? -90 : 90],
      extent: [-180, -90, 180, 90],
      resolutions: resolutionsOf(grid),
      tileSize: grid.tilesize,
    }),
    // The library counts rows downwards from the origin, so rows north of a southern origin are negative: convert them.
    tileUrlFunction: ([z, x, y]) => fillTileTemplate(template, { z: z!, x: x!, y: fromSouth ? -y! - 1 : y! }, numbers),
    ...(store && { tileLoadFunction: loadStored(store) }),
  })
  const resolutions = resolutionsOf(grid)
  const limits = fromSouth && { maxResolution: resolutions[0]! * 2, minResolution: resolutions.at(-1)! / 2 }
  return new TileLayer({ source, properties: { name }, ...limits })
}

interface MapSpec {
  levels: number
  bounds: Bounds
  maxResolution: number
  /**
   * Whether the user can zoom out to the whole world. If `false`, the library does not allow zoom level 0 on a tall
   * screen.
   */
  wholeWorld: boolean
}

function tileMap(element: string | HTMLElement, layer: Layer, spec: MapSpec) {
  const { east, west, north, south } = spec.bounds
  return new Map({
    target: element,
    controls: [],
    // Limit the resolution: tiles have no more detail than this, and more pixels make every frame slower.
    pixelRatio: Math.min(devicePixelRatio, 1.5),
    interactions: defaultInteractions({ pinchRotate: false, altShiftDragRotate: false }),
    layers: [layer],
    view: new View({
      projection: 'EPSG:4326',
      center: [(east + west) / 2, (north + south) / 2],
      zoom: 0,
      minZoom: 0,
      maxZoom: spec.levels,
      maxResolution: spec.maxResolution,
      multiWorld: spec.wholeWorld,
    }),
  })
}

const serverGrid = (tilesize: number, zerolevelsize: number, levels = DEFAULT_LEVEL_COUNT): GridSpec => ({
  origin: 'south-west',
  tilesize,
  zerolevelsize,
  levels,
})

/** Creates layers and maps from the GIS tile server, or from local folders with the same structure. */
export const Vorandel = {
  newTilesUrlLayer: (template: string, tilesize: number, zerolevelsize: number, name: string, levels?: number) =>
    tileLayer({ grid: serverGrid(tilesize, zerolevelsize, levels), template, numbers: 'padded', name }),

  newWebTilesLayer: (url: string, tilesize: number, zerolevelsize: number, name: string, levels?: number) =>
    Vorandel.newTilesUrlLayer(addTilePlaceholders(url), tilesize, zerolevelsize, name, levels),

  newVorandelLayer: (
    dataserverkey: string,
    url: string,
    tilesize: number,
    zerolevelsize: number,
    name: string,
    levels?: number,
  ) => Vorandel.newTilesUrlLayer(tileServerUrl(url, dataserverkey), tilesize, zerolevelsize, name, levels),

  newLocalTilesLayer: (
    store: TileStore,
    root: string,
    tilesize: number,
    zerolevelsize: number,
    name: string,
    imageType: string,
    levels?: number,
  ) =>
    tileLayer({
      grid: serverGrid(tilesize, zerolevelsize, levels),
      template: storedTilePathTemplate(root, imageType),
      numbers: 'padded',
      name,
      store,
    }),

  NewWebTilesMap: (
    element: string | HTMLElement,
    levels: number,
    bounds: Bounds,
    dataserverkey: string,
    url: string,
    tilesize: number,
    zerolevelsize: number,
    name: string,
  ) =>
    tileMap(element, Vorandel.newVorandelLayer(dataserverkey, url, tilesize, zerolevelsize, name), {
      levels,
      bounds,
      maxResolution: zerolevelsize / tilesize,
      wholeWorld: false,
    }),

  NewLocalTilesMap: (
    element: string | HTMLElement,
    levels: number,
    bounds: Bounds,
    store: TileStore,
    root: string,
    tilesize: number,
    zerolevelsize: number,
    name: string,
    imageType: string,
  ) =>
    tileMap(element, Vorandel.newLocalTilesLayer(store, root, tilesize, zerolevelsize, name, imageType, levels), {
      levels,
      bounds,
      maxResolution: zerolevelsize / tilesize,
      wholeWorld: false,
    }),
}

const publicLayer = (kind: PublicLayerKey) => (url: string, name: string) => TianDiTu.newWebLayer(url, kind, name)

/**
 * Creates layers and maps from the public national tile service, or from stored tiles, which have the same structure.
 */
export const TianDiTu = {
  newLayer: (template: string, name: string, store?: TileStore) =>
    tileLayer({ grid: PUBLIC_GRID, template, numbers: store ? 'padded' : 'plain', name, store }),

  newWebLayer: (url: string, kind: PublicLayerKey | '', name: string) =>
    TianDiTu.newLayer(publicTileUrl(url || mapSettings.publicTileServer, kind, mapSettings.tileKey), name),

  newWebVectorLayer: publicLayer('vec_c'),
  newWebVectorLabelLayer: publicLayer('cva_c'),
  newWebImageLayer: publicLayer('img_c'),
  newWebImageLabelLayer: publicLayer('cia_c'),

  newLocalTilesLayer: (store: TileStore, root: string, name: string, imageType: string) =>
    TianDiTu.newLayer(storedTilePathTemplate(root, imageType), name, store),

  NewWebTilesMap: (
    element: string | HTMLElement,
    levels: number,
    bounds: Bounds,
    kind: PublicLayerKey,
    url: string,
    tilesize: number,
    zerolevelsize: number,
    name: string,
  ) =>
    tileMap(element, TianDiTu.newWebLayer(url, kind, name), {
      levels,
      bounds,
      maxResolution: zerolevelsize / tilesize,
      wholeWorld: true,
    }),

  NewLocalTilesMap: (
    element: string | HTMLElement,
    levels: number,
    bounds: Bounds,
    store: TileStore,
    root: string,
    name: string,
    imageType: string,
  ) =>
    tileMap(element, TianDiTu.newLocalTilesLayer(store, root, name, imageType), {
      levels,
      bounds,
      maxResolution: PUBLIC_GRID.zerolevelsize / PUBLIC_GRID.tilesize,
      wholeWorld: true,
    }),
}
