/* The base map: an online map of the deployment, or a map set that the phone has stored. Where tiles of an online map
   fail to load, the map shows the tiles of all stored map sets instead. */
import type Map from 'ol/Map.js'
import type TileLayer from 'ol/layer/Tile.js'
import type TileImage from 'ol/source/TileImage.js'
import { computed, reactive } from 'vue'
import type { Files } from '@/platform/types'
import { findLayersByName, removeLayersByName } from '../editor/state'
import { fallBackToStoredTiles, Vorandel } from '../tiles/layers'
import { createStoredTileLayers } from '../tiles/storedTiles'
import { getLayerCatalogue, type BaseMap, type LayerRecord } from './catalogue'
import { OFFLINE_MAPS_FOLDER, listOfflineMapSets } from './offlineSets'

interface OfflineSet {
  name: string
  /** Whether the map shows this map set. */
  layerShadow: boolean
}
const folderOf = ({ name }: OfflineSet) => `${OFFLINE_MAPS_FOLDER}/${name}`

/** `map` already shows the first online map of the catalogue. */
export function useBaseMaps(map: Map, files: Files) {
  const onlineMaps = reactive(getLayerCatalogue().maplist.map((entry, i) => ({ ...entry, layerShadow: i === 0 })))
  /** Map sets that the phone has stored. */
  const offMaplist = reactive<OfflineSet[]>([])
  const shownSet = computed(() => offMaplist.find((set) => set.layerShadow))
  function markAsShown(shown: { layerShadow?: boolean }) {
    for (const entry of [...onlineMaps, ...offMaplist]) entry.layerShadow = entry === shown
  }

  // ---- stored tiles in place of online tiles
  /** `undefined`: no online tile has failed since the phone has map sets. */
  let layersBelowOnlineMap: TileLayer[] | undefined
  function drawStoredSetsBelow() {
    layersBelowOnlineMap?.forEach((layer) => map.removeLayer(layer))
    layersBelowOnlineMap = createStoredTileLayers(files, offMaplist.map(folderOf))
    layersBelowOnlineMap.forEach((layer) => map.addLayer(layer))
  }
  /** If online tiles have failed to load, shows stored tiles instead. */
  let replaceFailedTiles = () => {}
  function watchOnlineTiles() {
    const layers = ['baseLayer', 'zjLayer'].flatMap((name) => findLayersByName(map, name) as TileLayer<TileImage>[])
    replaceFailedTiles = fallBackToStoredTiles(async () => {
      await getOffMap()
      if (!layersBelowOnlineMap && offMaplist.length) drawStoredSetsBelow()
      return offMaplist.length > 0
    }, layers)
  }
  watchOnlineTiles()

  // ---- choosing a base map
  function addTiles({ dataserverkey, url, tilesize, zerolevelsize, layerName, zIndex }: LayerRecord) {
    const layer = Vorandel.newVorandelLayer(dataserverkey, url, tilesize, zerolevelsize, layerName)
    layer.setZIndex(zIndex)
    map.addLayer(layer)
  }
  /** Shows an online map. */
  function mapLayerChange(entry: BaseMap) {
    markAsShown(entry)
    removeLayersByName(map, entry.map.layerName, entry.note.layerName)
    addTiles(entry.map)
    addTiles(entry.note)
    watchOnlineTiles()
  }
  /** Shows a stored map set. Its layers replace those of the online map, and get the same names. */
  function offMapLayerChange(set: OfflineSet) {
    markAsShown(set)
    const { map: base, note } = onlineMaps[0]!
    removeLayersByName(map, base.layerName, note.layerName)
    createStoredTileLayers(files, [folderOf(set)]).forEach((layer, i) => {
      const { layerName, zIndex } = [base, note][i]!
      layer.set('name', layerName)
      layer.setZIndex(zIndex)
      map.addLayer(layer)
    })
  }

  /**
   * Reads again which map sets the phone has stored, and updates the map. If the map shows a map set that was deleted,
   * the first online map replaces it.
   */
  async function getOffMap() {
    const names = await listOfflineMapSets(files)
    const shownName = shownSet.value?.name
    offMaplist.splice(0, Infinity, ...names.map((name) => ({ name, layerShadow: name === shownName })))
    if (layersBelowOnlineMap) drawStoredSetsBelow()
    const isShownSetDeleted = shownName && !shownSet.value
    if (isShownSetDeleted) mapLayerChange(onlineMaps[0]!)
  }
  /** Call this after the user has downloaded tiles. */
  async function showDownloadedTiles() {
    await getOffMap()
    if (shownSet.value) offMapLayerChange(shownSet.value)
    replaceFailedTiles()
  }

  return { onlineMaps, offMaplist, shownSet, mapLayerChange, offMapLayerChange, getOffMap, showDownloadedTiles }
}
