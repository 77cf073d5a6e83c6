/* Cuts geometries. This module loads a large library, so the editor imports it only when the user cuts shapes. */
import GeometryFactory from 'jsts/org/locationtech/jts/geom/GeometryFactory.js'
import WKTReader from 'jsts/org/locationtech/jts/io/WKTReader.js'
import WKTWriter from 'jsts/org/locationtech/jts/io/WKTWriter.js'
import OverlayOp from 'jsts/org/locationtech/jts/operation/overlay/OverlayOp.js'
import RelateOp from 'jsts/org/locationtech/jts/operation/relate/RelateOp.js'
import IsValidOp from 'jsts/org/locationtech/jts/operation/valid/IsValidOp.js'

const factory = new GeometryFactory()

/**
 * Returns the parts of a shape that are inside `bound`, as WKT. Returns 'whole' if the whole shape is inside, or if the
 * shape can't be cut.
 */
export function cutToBound(bound: string, shape: string): string[] | 'whole' {
  const reader = new WKTReader(factory)
  const outline = reader.read(bound)
  const geometry = reader.read(shape)
  // An outline that crosses itself has no defined inside, so the shape can't be cut.
  if (!IsValidOp.isValid(geometry)) return 'whole'
  if (RelateOp.contains(outline, geometry)) return 'whole'
  const intersection = OverlayOp.intersection(outline, geometry)
  if (intersection.isEmpty()) return []
  const writer = new WKTWriter(factory)
  return Array.from({ length: intersection.getNumGeometries() }, (_, i) => writer.write(intersection.getGeometryN(i)))
}
