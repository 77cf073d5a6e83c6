/* Reads the values of the attribute dialog from drawn shapes, and applies them to the shapes. */
import type Feature from 'ol/Feature.js'
import { asArray } from 'ol/color.js'
import Circle from 'ol/geom/Circle.js'
import LineString from 'ol/geom/LineString.js'
import Point from 'ol/geom/Point.js'
import Polygon from 'ol/geom/Polygon.js'
import Fill from 'ol/style/Fill.js'
import Stroke from 'ol/style/Stroke.js'
import Style from 'ol/style/Style.js'
import { iconUrlOf, hasArrowsOrSectionLabels, stylesOf } from './drawFeature'
import { DASH_PATTERN, updateArrowsAndSectionLabels, createDotImage, pointIcon } from './styles'

export interface ShapeAttributes {
  kind: string
  name: string
  longitude: string
  latitude: string
  /** URL of a point's icon. */
  icon: string
  /** `undefined`: `applyAttributes` keeps the line type of the shape. */
  lineType?: 'solid' | 'dash'
  /** Fill colour as "#rrggbb". */
  fill: string
  noFill: boolean
  opacity: number | ''
  /** Colour of the outline as "#rrggbb". */
  side: string
  sideAlpha: number
  width: number | string
}
/** Which rows of fields the dialog for the attributes of a shape has. */
export type DialogRows = Partial<Record<'name' | 'point' | 'outline' | 'lineType' | 'fill', boolean>>

const BLUE = 'rgba(0,0,255,1.0)'
const YELLOW = 'rgba(255,255,0,0.8)'

const channels = (colour: string) => asArray(colour) as [number, number, number, number]
const hex = (colour: string) =>
  `#${channels(colour)
    .slice(0, 3)
    .map((n) => Math.round(n).toString(16).padStart(2, '0'))
    .join('')}`

/** Returns a colour in the notation of browsers: "rgb(1, 2, 3)", or "rgba(1, 2, 3, 0.5)" if its opacity is below 1. */
export function withAlpha(colour: string, alpha: number): string {
  const rgb = channels(colour).slice(0, 3).join(', ')
  return alpha === 1 ? `rgb(${rgb})` : `rgba(${rgb}, ${alpha})`
}

export function fillColour({ fill, noFill, opacity }: Pick<ShapeAttributes, 'fill' | 'noFill' | 'opacity'>): string {
  const rgb = channels(fill).slice(0, 3).join(',')
  return noFill ? `rgba(${rgb}, 0)` : `rgba(${rgb},${opacity})`
}

export function shapeTypeNameOf(feature: Feature): string {
  const geometry = feature.getGeometry()
  if (geometry instanceof Point) return '点'
  if (geometry instanceof LineString) return hasArrowsOrSectionLabels(feature) ? '箭头' : '线'
  if (geometry instanceof Circle) return '圆'
  return geometry instanceof Polygon && geometry.getCoordinates()[0]?.length === 5 ? '矩形' : '多边形'
}

export function dialogRowsFor(feature: Feature): DialogRows {
  const geometry = feature.getGeometry()
  const point = geometry instanceof Point
  return { name: true, point, outline: !point, lineType: !point, fill: !point && !(geometry instanceof LineString) }
}

export function readAttributes(feature: Feature): ShapeAttributes {
  const styles = stylesOf(feature)
  const stroke = styles.findLast((style) => style.getStroke())?.getStroke()
  const fill = channels(String(styles[0]?.getFill()?.getColor() ?? YELLOW))
  const side = String(stroke?.getColor() ?? BLUE)
  const geometry = feature.getGeometry()
  const [x, y] = geometry instanceof Point ? geometry.getCoordinates() : []
  return {
    kind: shapeTypeNameOf(feature),
    name: feature.get('featureName') ?? '',
    longitude: String(x ?? ''),
    latitude: String(y ?? ''),
    icon: feature.get('pointIcon') ?? iconUrlOf(styles[0]?.getImage()),
    lineType: feature.get('linetype') === 'dash' ? 'dash' : 'solid',
    fill: hex(`rgb(${fill.slice(0, 3).join(',')})`),
    noFill: fill[3] === 0,
    opacity: fill[3],
    side: hex(side),
    sideAlpha: channels(side)[3],
    width: stroke?.getWidth() ?? 1,
  }
}

export const createAttributesForSelection = (features: Feature[]): ShapeAttributes => ({
  kind: features.map((feature, i) => shapeTypeNameOf(feature) + i).join(','),
  name: '',
  longitude: '',
  latitude: '',
  icon: '',
  lineType: 'solid',
  fill: '#ffff00',
  noFill: false,
  opacity: 1,
  side: '#0000ff',
  sideAlpha: 1,
  width: 1,
})

const isNumber = (value: unknown) => value !== '' && Number.isFinite(Number(value))

/** Returns the line width in whole pixels, at least 0. If the input is no number, returns `oldWidth`. */
const widthOf = (width: ShapeAttributes['width'], oldWidth: number) =>
  isNumber(width) ? Math.max(0, Math.trunc(Number(width))) : oldWidth

/**
 * Applies the dialog's values to a shape. A line keeps its arrowheads and section labels. A point without an icon
 * becomes a dot with the fill `dotFill`, because the dialog for a single point has no field for the fill.
 */
export function applyAttributes(feature: Feature, values: ShapeAttributes, dotFill = YELLOW) {
  const oldValues = readAttributes(feature)
  const width = widthOf(values.width, Number(oldValues.width))
  const color = withAlpha(values.side, values.sideAlpha)
  const fill = fillColour({ ...values, opacity: isNumber(values.opacity) ? Number(values.opacity) : oldValues.opacity })
  const geometry = feature.getGeometry()

  if (geometry instanceof Point) {
    const image = values.icon ? pointIcon(values.icon) : createDotImage(3, dotFill, color, width)
    const stroke = values.icon ? 'rgba(0, 0, 0, 0.8)' : BLUE
    feature.setStyle(
      new Style({ image, fill: new Fill({ color: YELLOW }), stroke: new Stroke({ color: stroke, width: 1 }) }),
    )
    feature.set('pointIcon', values.icon)
    return
  }
  if (values.lineType) feature.set('linetype', values.lineType)
  const lineDash = feature.get('linetype') === 'dash' ? DASH_PATTERN : undefined
  const [oldStyle, ...decorations] = stylesOf(feature)
  const style = new Style({
    stroke: new Stroke({ color, width, lineDash }),
    // A line shows no fill, but its stored record may have one: keep it.
    fill: geometry instanceof LineString ? (oldStyle?.getFill() ?? undefined) : new Fill({ color: fill }),
  })
  feature.setStyle(hasArrowsOrSectionLabels(feature) ? [style, ...decorations] : style)
  updateArrowsAndSectionLabels(feature)
}

export interface ScreenArea {
  top: number
  left: number
  width: number
  height: number
}

/** Returns a position for the dialog: beside the pointer, but always inside the map, even on a narrow phone. */
export function setLayerPosition(x: number, y: number, map: ScreenArea, dialog: { width: number; height: number }) {
  const beside = x + 400 > map.left + map.width ? x - 400 : x + 150
  const clamp = (at: number, from: number, space: number) => Math.max(from, Math.min(at, from + space))
  return {
    top: clamp(y - 300, map.top, map.height - dialog.height),
    left: clamp(beside, map.left, map.width - dialog.width),
  }
}
