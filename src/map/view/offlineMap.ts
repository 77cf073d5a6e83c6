/* Creates a simple map of stored tiles, without the editor. */
import { addMapControls } from '../kit/controls'
import { TianDiTu, WORLD, type TileStore } from '../tiles/layers'
import { OFFLINE_MAPS_FOLDER } from './offlineSets'

export function showOfflineMap(container: HTMLElement, name: string, store: TileStore) {
  container.replaceChildren()
  const root = `${OFFLINE_MAPS_FOLDER}/${name}`
  const map = TianDiTu.NewLocalTilesMap(container, 19, WORLD, store, `${root}/vec`, 'baseLayer', 'png')
  const labels = TianDiTu.newLocalTilesLayer(store, `${root}/cva`, 'zjLayer', 'png')
  labels.setZIndex(30)
  map.addLayer(labels)
  map.getView().setCenter([114.312161, 30.597721])
  addMapControls(map)
  return map
}
