/* Options of the vector editor. */
import type { Extent } from 'ol/extent.js'
import type Feature from 'ol/Feature.js'
import type { StyleLike } from 'ol/style/Style.js'
import type { LonLat } from '../web/common'
import type { ClusterMarker, DrawFeature, ZoomRange } from './shapes'

export interface TileSpec {
  dataserverkey: string
  url: string
  tilesize: number
  zerolevelsize: number
}
export interface ZIndexAndOpacity {
  zIndex?: number
  opacity?: number
}
export interface WmsSpec extends ZIndexAndOpacity {
  url: string
  format?: string
  dataserverkey: string
  layerName: string
}
export interface WmtsSpec extends ZIndexAndOpacity {
  url: string
  dataserverkey: string
  tileMatrixSet: string
  tileMatrix: string
  format: string
  zoomlevel: number
  tileSize: number
  layerName: string
  extent?: Extent
}
export interface GeoJsonSpec {
  layerName: string
  geoJsonUrl: string
  layerStyle?: StyleLike
}

export type ToolType = 'Point' | 'LineString' | 'Polygon' | 'Box' | 'Circle' | 'Arrow' | 'LineStringA' | 'PolygonB'
export type ShapeChange = 'Add' | 'Edit' | 'Remove'

/**
 * Called when the page has to load data for the view. Without `extent`, the page loads the number of points in each
 * region of the administrative level `XZJB`, and passes the numbers to `addMarkerCluster`. With `extent`, the page
 * loads the points in this area.
 */
export type ZoomEvent = (
  zoom: number,
  XZJB: string,
  extent: Extent | undefined,
  addMarkerCluster: (markers?: ClusterMarker[]) => void,
) => void

export interface EditorOptions {
  /** Zoom ranges. The last range shows single points, the others show the number of points in each region. */
  dataset: { mapRanges?: ZoomRange[] }
  /** Base map and its labels. */
  baseLayerList?: TileSpec[]
  VorandelLayerList?: (TileSpec & ZIndexAndOpacity)[]
  vectorDataList?: DrawFeature[]
  vectorLayerList?: GeoJsonSpec[]
  wmsLayerList?: WmsSpec[]
  wmtsLayerList?: WmtsSpec[]
  /** Height of the map in pixels. */
  mapHeight: number
  /** WKT polygons to which the cut tool trims drawn shapes. */
  boundWKT?: string[]
  /** WKT shape. The map is visible only inside this shape. */
  mapBoundCutWKT?: string
  center?: LonLat
  zoom: number
  extent?: Extent
  featureChanged?: (features: Feature[], toolType: ToolType, change: ShapeChange) => void
  /** HTML that replaces the built-in layout. */
  customHtml?: string
  /** Added to the z-index of the drawn shapes and of most layers that the editor adds, but not of markers. */
  customZIndex: number
  isHideTreeLayer: boolean
  pointSelectData?: Omit<GeoJsonSpec, 'layerName'>
  featureFillColor?: string
  featureStrokeColor?: string
  isAbleEditFeature: boolean
  isShowFeatureName: boolean
  editEndCallback?: () => void
  isShowEditTool: boolean
  zoomEvent?: ZoomEvent
  /** Whether markers that are close together are shown as one cluster. Applies to the markers of `addMarker`. */
  isCluster: boolean
  /** Whether the editor calls `zoomEvent` when the page has to load data. */
  isAreaCluster: boolean
  highClusterZoom?: number
  distance?: number
}

/** Returns the default options of the editor. */
export const defaluts = (): EditorOptions => ({
  dataset: {
    mapRanges: [
      { RangeLow: 0, RangeHigh: 2, RangeName: '省' },
      { RangeLow: 2, RangeHigh: 5, RangeName: '市' },
      { RangeLow: 5, RangeHigh: 8, RangeName: '区' },
      { RangeLow: 8, RangeHigh: 30, RangeName: '数据' },
    ],
  },
  mapHeight: 400,
  zoom: 3,
  customZIndex: 10000,
  isHideTreeLayer: false,
  isAbleEditFeature: true,
  isShowFeatureName: false,
  isShowEditTool: false,
  isCluster: false,
  isAreaCluster: true,
})
