/* Cuts geometries. This module loads a large library, so it is imported only when a cut begins. */
import GeometryFactory from 'jsts/org/locationtech/jts/geom/GeometryFactory.js'
import WKTReader from 'jsts/org/locationtech/jts/io/WKTReader.js'
import WKTWriter from 'jsts/org/locationtech/jts/io/WKTWriter.js'
import OverlayOp from 'jsts/org/locationtech/jts/operation/overlay/OverlayOp.js'
import RelateOp from 'jsts/org/locationtech/jts/operation/relate/RelateOp.js'
import IsValidOp from 'jsts/org/locationtech/jts/operation/valid/IsValidOp.js'

const factory = new GeometryFactory()

/** Returns the parts of a shape inside `bound`, as WKT. 'whole': all of it is inside, or it can't be cut. */
export function cutPieces(bound: string, shape: string): string[] | 'whole' {
  const reader = new WKTReader(factory)
  const outline = reader.read(bound)
  const geometry = reader.read(shape)
  // The inside of a self-crossing outline is undefined.
  if (!IsValidOp.isValid(geometry)) return 'whole'
  if (RelateOp.contains(outline, geometry)) return 'whole'
  const intersection = OverlayOp.intersection(outline, geometry)
  if (intersection.isEmpty()) return []
  const writer = new WKTWriter(factory)
  return Array.from({ length: intersection.getNumGeometries() }, (_, i) => writer.write(intersection.getGeometryN(i)))
}
