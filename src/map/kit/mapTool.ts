/* The map kit: shows a base map in an element, with markers and drawings on it. */
import type Map from 'ol/Map.js'
import { getLayerCatalogue } from '../view/catalogue'
import { aboutDraw } from './aboutDraw'
import { aboutFeature, type MapMarker, type MarkerKit } from './aboutFeature'
import { aboutLayer } from './aboutLayer'
import { addGisTree, type GisTreeData } from './gisTree'

export { aboutLayer }

/** Shows the first base map of the layer catalogue, with its labels. Call `loadLayerCatalogue` before. */
export function loadMap(element: HTMLElement): Map {
  const { map: base, note } = getLayerCatalogue().maplist[0]!
  const map = aboutLayer.initMap(base, element)
  const labels = aboutLayer.createLayer(note.dataserverkey, note.url, note.tilesize, note.zerolevelsize, note.layerName)
  labels.setZIndex(8)
  map.addLayer(labels)
  map.getView().setZoom(8)
  return map
}

/**
 * Returns the functions of `aboutLayer`, and another function that adds the overlay panel. `mapId` is the id of the
 * element that contains the map.
 */
export const createLayerFunctions = (map: Map) => ({
  ...aboutLayer,
  addGisTree(mapId: string, data?: GisTreeData) {
    const element = document.getElementById(mapId)
    if (element) addGisTree(map, element, data)
  },
})

/** Returns the functions for layers, drawing and markers, for one map. */
export const mapTool = (map: Map) => ({
  aboutLayer: createLayerFunctions(map),
  aboutDraw: aboutDraw(map),
  aboutFeature: aboutFeature(map),
})

/** Replaces all markers on the map with the markers of `list`. */
export function addMark(markers: MarkerKit, list: MapMarker[]) {
  markers.removeAllMarkers()
  markers.addMarkers(list)
}
