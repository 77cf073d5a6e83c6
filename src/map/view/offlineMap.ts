/* A plain map of stored tiles, shown in place of the editor's map. */
import { addControls } from '../kit/controls'
import { TianDiTu, WORLD, type StoredTiles } from '../tiles/layers'
import { STORE } from './offlineSets'

export function showOfflineMap(place: HTMLElement, name: string, store: StoredTiles) {
  place.replaceChildren()
  const root = `${STORE}/${name}`
  const map = TianDiTu.NewLocalTilesMap(place, 19, WORLD, store, `${root}/vec`, 'baseLayer', 'png')
  const labels = TianDiTu.newLocalTilesLayer(store, `${root}/cva`, 'zjLayer', 'png')
  labels.setZIndex(30)
  map.addLayer(labels)
  map.getView().setCenter([114.312161, 30.597721])
  addControls(map)
  return map
}
