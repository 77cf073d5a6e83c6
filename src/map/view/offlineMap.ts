/* A plain map of stored tiles, shown in place of the editor's map. */
import { toStringXY } from 'ol/coordinate.js'
import FullScreen from 'ol/control/FullScreen.js'
import MousePosition from 'ol/control/MousePosition.js'
import ScaleLine from 'ol/control/ScaleLine.js'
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
  map.addControl(
    new MousePosition({ projection: 'EPSG:4326', coordinateFormat: (at) => toStringXY(at!, 4), placeholder: '' }),
  )
  map.addControl(new FullScreen())
  map.addControl(new ScaleLine())
  return map
}
