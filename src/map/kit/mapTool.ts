/* The map kit: one base map in an element, with markers and drawing on it. */
import type Map from 'ol/Map.js'
import { getCatalogue } from '../view/catalogue'
import { aboutDraw } from './aboutDraw'
import { aboutFeature, type MapMarker, type Markers } from './aboutFeature'
import { aboutLayer } from './aboutLayer'
import { addGisTree, type GisData } from './gisTree'

export { aboutLayer }

/** The catalogue's first base map with its labels; the catalogue has been loaded before. */
export function loadMap(element: HTMLElement): Map {
  const { map: base, note } = getCatalogue().maplist[0]!
  const map = aboutLayer.initMap(base, element)
  const labels = aboutLayer.createLayer(note.dataserverkey, note.url, note.tilesize, note.zerolevelsize, note.layerName)
  labels.setZIndex(8)
  map.addLayer(labels)
  map.getView().setZoom(8)
  return map
}

/** With the overlays of this map, which lies in the element of that id. */
export const layersOf = (map: Map) => ({
  ...aboutLayer,
  addGisTree(mapId: string, data?: GisData) {
    const element = document.getElementById(mapId)
    if (element) addGisTree(map, element, data)
  },
})

/** The namespaces that work on a map. */
export const mapTool = (map: Map) => ({
  aboutLayer: layersOf(map),
  aboutDraw: aboutDraw(map),
  aboutFeature: aboutFeature(map),
})

/** In place of the markers that are there. */
export function addMark(markers: Markers, list: MapMarker[]) {
  markers.removeAllMarkers()
  markers.addMarkers(list)
}
