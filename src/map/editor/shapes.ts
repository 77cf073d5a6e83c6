/* What callers hand to the editor and get back, as plain records. */
import type { Pair } from '../web/common'

export interface DrawFeature {
  FeatureName?: string
  /** WKT in degrees; of a circle "radius,x,y". */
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
  location: Pair
  dataCount: string | number
  url?: string
}
/** Zoom band of clustering by administrative level: lower bound included, upper excluded. */
export interface MapRange {
  RangeLow: number
  RangeHigh: number
  RangeName: string
}
