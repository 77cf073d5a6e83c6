/* Styles of drawn shapes. */
import type Feature from 'ol/Feature.js'
import type LineString from 'ol/geom/LineString.js'
import Point from 'ol/geom/Point.js'
import CircleStyle from 'ol/style/Circle.js'
import Fill from 'ol/style/Fill.js'
import Icon from 'ol/style/Icon.js'
import Stroke from 'ol/style/Stroke.js'
import Style from 'ol/style/Style.js'
import Text from 'ol/style/Text.js'
import { toWebFileUrl, toServerUrl } from '../web/settings'
import type { DrawFeature } from './shapes'
import type { EditorState } from './state'

export const DASH_PATTERN = [10, 10]
const DOT_RIM = 'rgba(0, 0, 0, 0.8)'
const DOT_FILL = 'rgba(255, 255, 0, 0.8)'

export const createDotImage = (radius: number, fill: string, rim: string, width = 1) =>
  new CircleStyle({ radius, fill: new Fill({ color: fill }), stroke: new Stroke({ color: rim, width }) })

type Look = Pick<DrawFeature, 'FillColor' | 'LineColor' | 'LineWidth' | 'lineType'>

export const createStroke = ({ LineColor, LineWidth, lineType }: Look) =>
  new Stroke({ color: LineColor, width: LineWidth, lineDash: lineType === 'dash' ? DASH_PATTERN : undefined })

/** Returns the style of a line or an outline, without arrowheads and section labels. */
export const createOutlineStyle = (look: Look) => new Style({ stroke: createStroke(look) })

export const createShapeStyle = (look: Look & Pick<DrawFeature, 'GeoType'>) =>
  new Style({
    fill: look.FillColor === undefined ? undefined : new Fill({ color: look.FillColor }),
    stroke: createStroke(look),
    image: look.GeoType === 'Point' ? createDotImage(3, DOT_FILL, DOT_RIM) : undefined,
  })

/** Returns the icon of a point, cut out of the top left 30 × 30 pixels of the image. */
export const pointIcon = (src: string) => new Icon({ src: toWebFileUrl(src), size: [30, 30], scale: 0.8 })

/** Style of new lines. The stroke colour that a page sets applies only to outlines of areas. */
const LINE = { LineColor: 'rgba(251,127,67,1.0)', LineWidth: 3 }

const ARROW = '/Content/map/arrow.png'

const positionsOf = (feature: Feature) => (feature.getGeometry() as LineString).getCoordinates()

/** Adds an arrowhead at the end of every segment, rotated along the segment. */
export function setArrowStyle(feature: Feature, line: Style) {
  const positions = positionsOf(feature)
  const heads = positions.slice(1).map(([x, y], i) => {
    const [fromX, fromY] = positions[i]!
    const image = new Icon({
      src: toServerUrl(ARROW),
      anchor: [0.75, 0.5],
      rotateWithView: true,
      rotation: -Math.atan2(y! - fromY!, x! - fromX!),
    })
    return new Style({ geometry: new Point([x!, y!]), image })
  })
  feature.setStyle([line, ...heads])
}

/** Adds the labels "A" and "A″" at the ends of a section line. */
export function setLineStringAStyle(feature: Feature, line: Style) {
  const positions = positionsOf(feature)
  const label = (text: string, at: number[]) =>
    new Style({
      geometry: new Point(at),
      text: new Text({ text, font: '18px sans-serif', fill: new Fill({ color: '#000' }) }),
    })
  feature.setStyle([line, label('A', positions[0]!), label('A″', positions.at(-1)!)])
}

/** Moves the arrowheads or section labels of a line after the line has changed. */
export function updateArrowsAndSectionLabels(feature: Feature) {
  const style = feature.getStyle()
  if (!Array.isArray(style)) return
  const [line, ...decorations] = style as Style[]
  if (decorations.some((one) => one.getImage())) setArrowStyle(feature, line!)
  else setLineStringAStyle(feature, line!)
}

/** Gives a new shape the style of the running tool. */
export function applyToolStyle(e: EditorState, feature: Feature) {
  feature.set('linetype', 'solid')
  // Mark a shape that must not be smoothed. Other lines and areas become smooth when the user edits them.
  if (!e.isSmooth || e.toolType === 'PolygonB') feature.set('borderNoSmooth', true)
  const FillColor = e.options.featureFillColor || 'rgba(255,255,0,0.8)'
  const LineColor = e.options.featureStrokeColor || 'rgba(0,0,255,1.0)'

  if (e.toolType === 'Arrow') setArrowStyle(feature, createOutlineStyle({ LineColor: '#ffcc33', LineWidth: 2 }))
  else if (e.toolType === 'LineStringA')
    setLineStringAStyle(feature, createOutlineStyle({ LineColor: '#ff00ff', LineWidth: 2 }))
  else {
    const look = e.toolType === 'LineString' ? LINE : { LineColor, LineWidth: 2 }
    const style = createShapeStyle({ GeoType: e.toolType, FillColor, ...look })
    if (e.toolType === 'Point') style.setImage(createDotImage(3, FillColor, DOT_RIM))
    feature.setStyle(style)
  }
}

/**
 * Styles a finished shape and adds it to `featuresBak`, but not to the map: the drawing tool or the caller does that.
 */
export function addFeature(e: EditorState, feature: Feature) {
  applyToolStyle(e, feature)
  e.featuresBak.push(feature)
}
