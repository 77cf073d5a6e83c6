/* Records that the editor exchanges with the pages that use it. */
import type { LonLat } from '../web/common'

export interface DrawFeature {
  FeatureName?: string
  /** WKT with longitudes and latitudes; for a circle "radius,longitude,latitude", in degrees. */
  Coordinates: string
  GeoType: 'Point' | 'LineString' | 'Polygon' | 'MultiPolygon' | 'Circle' | 'Arrow' | 'LineStringA' | (string & {})
  lineType?: 'solid' | 'dash'
  FillColor?: string
  LineColor?: string
  LineWidth?: number
  PointIcon?: string
  ArrowIcon?: string
}

/** A bubble on the map that shows the number of points in a region. */
export interface ClusterMarker {
  location: LonLat
  dataCount: string | number
  url?: string
}
/** Range of zooms that show the same administrative level, from `RangeLow` to just below `RangeHigh`. */
export interface ZoomRange {
  RangeLow: number
  RangeHigh: number
  RangeName: string
}
