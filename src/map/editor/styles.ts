/* Looks of drawn shapes. */
import type Feature from 'ol/Feature.js'
import type LineString from 'ol/geom/LineString.js'
import Point from 'ol/geom/Point.js'
import CircleStyle from 'ol/style/Circle.js'
import Fill from 'ol/style/Fill.js'
import Icon from 'ol/style/Icon.js'
import Stroke from 'ol/style/Stroke.js'
import Style from 'ol/style/Style.js'
import Text from 'ol/style/Text.js'
import { pageAddress, serverUrl } from '../web/settings'
import type { DrawFeature } from './shapes'
import type { EditorState } from './state'

export const DASH = [10, 10]
const DOT_RIM = 'rgba(0, 0, 0, 0.8)'
const DOT_FILL = 'rgba(255, 255, 0, 0.8)'

export const dot = (radius: number, fill: string, rim: string, width = 1) =>
  new CircleStyle({ radius, fill: new Fill({ color: fill }), stroke: new Stroke({ color: rim, width }) })

type Look = Pick<DrawFeature, 'FillColor' | 'LineColor' | 'LineWidth' | 'lineType'>

export const outline = ({ LineColor, LineWidth, lineType }: Look) =>
  new Stroke({ color: LineColor, width: LineWidth, lineDash: lineType === 'dash' ? DASH : undefined })

/** The line's own style under arrowheads or section labels. */
export const outlineStyle = (look: Look) => new Style({ stroke: outline(look) })

export const drawnStyle = (look: Look & Pick<DrawFeature, 'GeoType'>) =>
  new Style({
    fill: look.FillColor === undefined ? undefined : new Fill({ color: look.FillColor }),
    stroke: outline(look),
    image: look.GeoType === 'Point' ? dot(3, DOT_FILL, DOT_RIM) : undefined,
  })

/** Points set by coordinates or by the attribute dialog: the icon's top left 30 pixels. */
export const pointIcon = (src: string) => new Icon({ src: pageAddress(src), size: [30, 30], scale: 0.8 })

/** Lines keep their own colour, whatever is set for outlines. */
const LINE = { LineColor: 'rgba(251,127,67,1.0)', LineWidth: 3 }

const ARROW = '/Content/map/arrow.png'

const positionsOf = (feature: Feature) => (feature.getGeometry() as LineString).getCoordinates()

/** An arrowhead at the end of every segment, turned along it. */
export function setArrowStyle(feature: Feature, line: Style) {
  const positions = positionsOf(feature)
  const heads = positions.slice(1).map(([x, y], i) => {
    const [fromX, fromY] = positions[i]!
    const image = new Icon({
      src: serverUrl(ARROW),
      anchor: [0.75, 0.5],
      rotateWithView: true,
      rotation: -Math.atan2(y! - fromY!, x! - fromX!),
    })
    return new Style({ geometry: new Point([x!, y!]), image })
  })
  feature.setStyle([line, ...heads])
}

/** "A" and "A″" at the ends of a section line. */
export function setLineStringAStyle(feature: Feature, line: Style) {
  const positions = positionsOf(feature)
  const label = (text: string, at: number[]) =>
    new Style({
      geometry: new Point(at),
      text: new Text({ text, font: '18px sans-serif', fill: new Fill({ color: '#000' }) }),
    })
  feature.setStyle([line, label('A', positions[0]!), label('A″', positions.at(-1)!)])
}

/** After a line has moved: its decorations at their new places. */
export function decorate(feature: Feature) {
  const style = feature.getStyle()
  if (!Array.isArray(style)) return
  const [line, ...rest] = style as Style[]
  if (rest.some((one) => one.getImage())) setArrowStyle(feature, line!)
  else setLineStringAStyle(feature, line!)
}

/** The look of the running tool. */
export function dress(e: EditorState, feature: Feature) {
  feature.set('linetype', 'solid')
  // Smoothing itself waits for the finish step.
  if (!e.isSmooth || e.toolType === 'PolygonB') feature.set('borderNoSmooth', true)
  const FillColor = e.options.featureFillColor || 'rgba(255,255,0,0.8)'
  const LineColor = e.options.featureStrokeColor || 'rgba(0,0,255,1.0)'

  if (e.toolType === 'Arrow') setArrowStyle(feature, outlineStyle({ LineColor: '#ffcc33', LineWidth: 2 }))
  else if (e.toolType === 'LineStringA')
    setLineStringAStyle(feature, outlineStyle({ LineColor: '#ff00ff', LineWidth: 2 }))
  else {
    const look = e.toolType === 'LineString' ? LINE : { LineColor, LineWidth: 2 }
    const style = drawnStyle({ GeoType: e.toolType, FillColor, ...look })
    if (e.toolType === 'Point') style.setImage(dot(3, FillColor, DOT_RIM))
    feature.setStyle(style)
  }
}

/** Gives a finished shape its look and makes it one of the drawn shapes. */
export function addFeature(e: EditorState, feature: Feature) {
  dress(e, feature)
  e.featuresBak.push(feature)
}
