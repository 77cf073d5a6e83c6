/* Plain records that the editor exchanges with its callers. */
import type { LonLat } from '../web/common'

export interface DrawFeature {
  FeatureName?: string
  /** WKT in degrees; for a circle "radius,x,y". */
  Coordinates: string
  GeoType: 'Point' | 'LineString' | 'Polygon' | 'MultiPolygon' | 'Circle' | 'Arrow' | 'LineStringA' | (string & {})
  lineType?: 'solid' | 'dash'
  FillColor?: string
  LineColor?: string
  LineWidth?: number
  PointIcon?: string
  ArrowIcon?: string
}

/** A bubble that stands for `dataCount` points. */
export interface ClusterMarker {
  location: LonLat
  dataCount: string | number
  url?: string
}
/** Zoom band of clustering by administrative level; the lower bound is included, the upper one excluded. */
export interface MapRange {
  RangeLow: number
  RangeHigh: number
  RangeName: string
}
