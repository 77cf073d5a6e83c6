/* Adds controls to a map that has no editor: position of the pointer, full screen and scale. */
import type Map from 'ol/Map.js'
import { toStringXY } from 'ol/coordinate.js'
import FullScreen from 'ol/control/FullScreen.js'
import MousePosition from 'ol/control/MousePosition.js'
import ScaleLine from 'ol/control/ScaleLine.js'
import { iconSvg } from '../editor/icons'

/** Returns an icon for a button. The library's own label is a character that phones can't display. */
function iconLabel(name: string) {
  const label = document.createElement('span')
  label.innerHTML = iconSvg(name)
  return label
}

export function addMapControls(map: Map) {
  map.addControl(
    new MousePosition({ projection: 'EPSG:4326', coordinateFormat: (at) => toStringXY(at!, 4), placeholder: '' }),
  )
  map.addControl(new FullScreen({ label: iconLabel('scale'), labelActive: iconLabel('cross'), tipLabel: '全屏' }))
  map.addControl(new ScaleLine())
}
