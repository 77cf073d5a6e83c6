/* Icon markers of the web pages. A tap on a marker calls its `backFun`. */
import Feature from 'ol/Feature.js'
import type Map from 'ol/Map.js'
import type MapBrowserEvent from 'ol/MapBrowserEvent.js'
import Overlay from 'ol/Overlay.js'
import Point from 'ol/geom/Point.js'
import VectorImageLayer from 'ol/layer/VectorImage.js'
import VectorSource from 'ol/source/Vector.js'
import CircleStyle from 'ol/style/Circle.js'
import Fill from 'ol/style/Fill.js'
import Icon from 'ol/style/Icon.js'
import Stroke from 'ol/style/Stroke.js'
import Style from 'ol/style/Style.js'
import { toWebFileUrl } from '../web/settings'

export interface MapMarker {
  /** Without an icon the marker is a yellow dot. */
  icon?: string
  scale?: number
  lonlat: [longitude: number | string, latitude: number | string]
  name: string
  id?: unknown
  values?: {
    /** Index of the marker, which the page sets and gets back in `backFun`. */
    i?: number
    backFun?: (i: number | undefined, at: unknown, proName?: string) => void
    proName?: string
    /** If `type` is "MultiPolygon", `backFun` gets the corners in `GDZB` instead of a position. */
    type?: string
    GDZB?: unknown
  }
}

/** Styles by icon and scale. Thousands of markers share a few styles. */
const styles = new globalThis.Map<string, Style>()
function styleOf(marker: MapMarker): Style {
  const key = `${marker.icon} ${marker.scale}`
  const known = styles.get(key) ?? makeStyle(marker)
  styles.set(key, known)
  return known
}
function makeStyle({ icon, scale }: MapMarker): Style {
  const image = icon
    ? new Icon({ src: toWebFileUrl(icon), scale: scale || 0.2 })
    : new CircleStyle({
        radius: 7,
        fill: new Fill({ color: 'yellow' }),
        stroke: new Stroke({ color: 'blue', width: 1 }),
      })
  return new Style({ image })
}

export interface PopupElements {
  container: HTMLElement
  content: HTMLElement
  closer?: HTMLElement
}

/** Returns the functions for the markers of one map. */
export function aboutFeature(map: Map) {
  /**
   * The source of the markers that were added or removed last. `removeMarkerById`, and `removeAllMarkers` without a
   * `source`, remove markers from this source.
   */
  let lastSource: VectorSource | undefined
  let popup: Overlay | undefined

  return {
    addMarkers(markers: MapMarker[], source?: VectorSource): VectorSource {
      const features = markers.map((marker) => {
        const { lonlat, name, id, values } = marker
        const feature = new Feature({ geometry: new Point(lonlat.map(Number)), name, values, id })
        feature.setStyle(styleOf(marker))
        return feature
      })
      const targetSource = source ?? new VectorSource()
      targetSource.addFeatures(features)
      // Draw all markers as one image that moves with the map: drawing thousands of icons in each frame would be too
      // slow.
      if (!source) map.addLayer(new VectorImageLayer({ source: targetSource, zIndex: 28, imageRatio: 1.5 }))
      return (lastSource = targetSource)
    },

    removeAllMarkers(source?: VectorSource) {
      lastSource = source ?? lastSource
      lastSource?.clear()
      popup?.setPosition(undefined)
    },

    removeMarkerById(id: unknown) {
      for (const feature of lastSource?.getFeatures() ?? [])
        if (String(feature.get('id')) === String(id)) lastSource!.removeFeature(feature)
    },

    addPopupForMarker({ container, closer }: PopupElements) {
      popup = new Overlay({ element: container, autoPan: { animation: { duration: 250 } } })
      map.addOverlay(popup)
      closer?.addEventListener('click', (event) => {
        event.preventDefault()
        popup?.setPosition(undefined)
        closer.blur()
      })
      return popup
    },
  }
}
export type MarkerKit = ReturnType<typeof aboutFeature>

/** Calls `backFun` of the tapped marker, unless another feature covers the marker. */
export function markClickHandler(event: MapBrowserEvent) {
  const feature = event.map.forEachFeatureAtPixel(event.pixel, (found) => found as Feature)
  const values = feature?.get('values') as MapMarker['values']
  if (!values?.backFun) return
  // eslint-disable-next-line house/field-names -- the type above defines this field
  const position = values.type === 'MultiPolygon' ? values.GDZB : (feature!.getGeometry() as Point).getCoordinates()
  values.backFun(values.i, position, values.proName)
}
