/* Drawn shapes out of the editor and back, as a plain list. */
import Feature from 'ol/Feature.js'
import WKT from 'ol/format/WKT.js'
import GeometryCollection from 'ol/geom/GeometryCollection.js'
import { fromDrawFeature, toDrawFeature } from './drawFeature'
import type { DrawFeature } from './shapes'
import { completeSketch } from './selecting'
import { clearPointLayer, uuid, type EditorState } from './state'
import { AREA, addFeatureNameLayer, createMeasureTooltip, dropTips, showMeasureTooltip, writeName } from './tips'
import { dropTransform } from './transform'

/** Where an exported shape came from, as its import said; nothing for a newly drawn one. */
const origins = new WeakMap<DrawFeature, unknown>()
export const originOf = (record: DrawFeature) => origins.get(record)

/** The drawn shapes as they are now, one just being drawn included; the tips stay. */
export function listFeatures(e: EditorState): DrawFeature[] {
  completeSketch(e)
  return e.vectorDrawSource.getFeatures().map((feature) => {
    const record = toDrawFeature(feature)
    origins.set(record, feature.get('origin'))
    return record
  })
}

/** The same, with the map tidied: marks, handles and tips go, the shapes stay. */
export function getFeatrues(e: EditorState): DrawFeature[] {
  const list = listFeatures(e)
  clearPointLayer(e)
  dropTransform(e)
  e.vectorDrawSource.getFeatures().forEach((feature) => dropTips(e, feature))
  return list
}

/** Draws a list beside what is there, or instead of it. Entries that cannot be read are skipped and handed back. */
export function addDrawDataFeatrues(
  e: EditorState,
  featrues: DrawFeature[] | undefined,
  isClear = false,
  origin?: unknown,
): DrawFeature[] {
  if (isClear) {
    e.polyDraw?.abortDrawing()
    dropTransform(e)
    clearPointLayer(e)
    e.featuresBak.splice(0).forEach((feature) => dropTips(e, feature))
    e.vectorDrawSource.clear()
    e.selectFeatures = []
  }
  const unreadable: DrawFeature[] = []
  const drawn: Feature[] = []
  for (const record of featrues ?? []) {
    const feature = fromDrawFeature(record)
    if (!feature) {
      unreadable.push(record)
      continue
    }
    feature.setId(uuid())
    feature.set('origin', origin)
    drawn.push(feature)
  }
  e.vectorDrawSource.addFeatures(drawn)
  e.featuresBak.push(...drawn)
  for (const feature of drawn) {
    const id = AREA + feature.getId()
    if (e.options.isShowFeatureName) {
      addFeatureNameLayer(e, feature)
      writeName(e, feature, feature.get('featureName') ?? '')
    }
    createMeasureTooltip(e, id)
    const show = () => showMeasureTooltip(e, feature.getGeometry(), id)
    show()
    feature.on('change', show)
  }
  return unreadable
}

/** Shows one shape outside the feature list. */
export function drawCustomPolygon(e: EditorState, polyWkt: string) {
  e.rectSource.clear()
  const geometry = new WKT().readGeometry(polyWkt)
  const shape = geometry instanceof GeometryCollection ? geometry.getGeometries()[0] : geometry
  e.rectSource.addFeature(new Feature(shape))
}
