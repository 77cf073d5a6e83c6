/* The geometry of a cut. Loads a large library, so it is itself loaded when a cut begins. */
import GeometryFactory from 'jsts/org/locationtech/jts/geom/GeometryFactory.js'
import WKTReader from 'jsts/org/locationtech/jts/io/WKTReader.js'
import WKTWriter from 'jsts/org/locationtech/jts/io/WKTWriter.js'
import OverlayOp from 'jsts/org/locationtech/jts/operation/overlay/OverlayOp.js'
import RelateOp from 'jsts/org/locationtech/jts/operation/relate/RelateOp.js'
import IsValidOp from 'jsts/org/locationtech/jts/operation/valid/IsValidOp.js'

const factory = new GeometryFactory()

/** What a bound leaves of a shape, as WKT texts; 'whole' when it holds the shape, or when the shape cannot be cut. */
export function cutPieces(bound: string, shape: string): string[] | 'whole' {
  const reader = new WKTReader(factory)
  const outline = reader.read(bound)
  const geometry = reader.read(shape)
  // A self-crossing outline has no defined inside.
  if (!IsValidOp.isValid(geometry)) return 'whole'
  if (RelateOp.contains(outline, geometry)) return 'whole'
  const left = OverlayOp.intersection(outline, geometry)
  if (left.isEmpty()) return []
  const writer = new WKTWriter(factory)
  return Array.from({ length: left.getNumGeometries() }, (_, i) => writer.write(left.getGeometryN(i)))
}
