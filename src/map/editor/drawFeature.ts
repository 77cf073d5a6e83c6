/*
 * Converts drawn shapes to records and back. Don't change the names or the order of the fields, because saved records
 * have the same fields in the same order.
 */
import Feature from 'ol/Feature.js'
import WKT from 'ol/format/WKT.js'
import Circle from 'ol/geom/Circle.js'
import type Geometry from 'ol/geom/Geometry.js'
import type Icon from 'ol/style/Icon.js'
import type ImageStyle from 'ol/style/Image.js'
import Style from 'ol/style/Style.js'
import type { DrawFeature } from './shapes'
import { createShapeStyle, createOutlineStyle, setArrowStyle, setLineStringAStyle } from './styles'

const wkt = new WKT()

export const stylesOf = (feature: Feature): Style[] => {
  const style = feature.getStyle()
  if (Array.isArray(style)) return style
  return style instanceof Style ? [style] : []
}
/** Whether a shape is a line with arrowheads or section labels. Only such a line has a list of styles. */
export const hasArrowsOrSectionLabels = (feature: Feature) => Array.isArray(feature.getStyle())

/** Returns the URL of a point's icon; '' for a point that is shown as a dot. */
export const iconUrlOf = (image: ImageStyle | null | undefined): string =>
  image && 'getSrc' in image ? ((image as Icon).getSrc() ?? '') : ''

const colour = (value: unknown) => (typeof value === 'string' ? value : undefined)
const withoutEmptyFields = (record: DrawFeature): DrawFeature =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined && value !== null)) as never

function coordinatesOf(geometry: Geometry): string {
  // The map library computes the radius from a point on the circle: remove the rounding error.
  if (geometry instanceof Circle) return [Number(geometry.getRadius().toFixed(12)), ...geometry.getCenter()].join(',')
  return wkt.writeGeometry(geometry)
}

export function toDrawFeature(feature: Feature): DrawFeature {
  const geometry = feature.getGeometry()!
  const styles = stylesOf(feature)
  const stroke = styles.findLast((style) => style.getStroke())?.getStroke()
  const common = {
    FeatureName: feature.get('featureName'),
    Coordinates: coordinatesOf(geometry),
    GeoType: geometry.getType() as string,
  }
  const look = {
    FillColor: colour(
      styles
        .findLast((style) => style.getFill())
        ?.getFill()
        ?.getColor(),
    ),
    LineColor: colour(stroke?.getColor()),
    LineWidth: stroke?.getWidth(),
  }
  const lineType = feature.get('linetype')
  if (common.GeoType === 'Point') {
    const PointIcon = feature.get('pointIcon') ?? iconUrlOf(styles[0]?.getImage())
    return withoutEmptyFields({ ...common, ...look, PointIcon })
  }
  if (common.GeoType === 'LineString' && hasArrowsOrSectionLabels(feature)) {
    const ArrowIcon = styles.map((style) => iconUrlOf(style.getImage())).find(Boolean) ?? ''
    return withoutEmptyFields({ ...common, GeoType: ArrowIcon ? 'Arrow' : 'LineStringA', lineType, ...look, ArrowIcon })
  }
  return withoutEmptyFields({ ...common, lineType, ...look })
}

function readGeometry({ GeoType, Coordinates }: DrawFeature): Geometry {
  if (GeoType !== 'Circle') return wkt.readGeometry(Coordinates)
  const [radius, x, y] = String(Coordinates).split(',').map(Number)
  return new Circle([x!, y!], radius)
}

/** Converts a stored record to a shape. `undefined`: the record can't be read. */
export function fromDrawFeature(record: DrawFeature): Feature | undefined {
  let geometry: Geometry
  try {
    geometry = readGeometry(record)
  } catch {
    return undefined
  }
  // Reject an empty shape and a shape with a missing coordinate: both have an extent that is not finite.
  if (!geometry.getExtent().every(Number.isFinite)) return undefined

  const feature = new Feature(geometry)
  feature.setProperties({ featureName: record.FeatureName, linetype: record.lineType, pointIcon: record.PointIcon })
  if (record.GeoType === 'Arrow') setArrowStyle(feature, createOutlineStyle(record))
  else if (record.GeoType === 'LineStringA') setLineStringAStyle(feature, createOutlineStyle(record))
  else feature.setStyle(createShapeStyle(record))
  return feature
}
