/* Formats measured sizes, and computes smooth outlines. This module must not import the map library. */
import type { Bounds } from '../tiles/layers'

/** Radius of the earth in metres, for measuring distances. */
export const EARTH_RADIUS = 6378137

/** Returns a number as text, with at most two decimals. */
const rounded = (n: number) => String(Math.round(n * 100) / 100)

/** Returns the text of an area in square metres. Above one hectare the text is in square kilometres. */
export const toAreaText = (m2: number) => (m2 > 10_000 ? `${rounded(m2 / 1e6)} km²` : `${rounded(m2)} m²`)
export const toRadiusText = (m: number) => (m > 100 ? `${rounded(m / 1000)}km` : `${rounded(m)}m`)
export const toLengthText = (m: number) => (m > 1000 ? `${rounded(m / 1000)} km` : `${rounded(m)} m`)

/** Duration in milliseconds of an animated move over `m` metres. */
export function calculateMoveDurationMs(m: number): number {
  const km = m > 100 ? Math.round(m / 10) / 100 : 0
  return km > 400 ? (1000 * km) / 400 + 2000 : 2000
}

/** Whether two rectangles overlap or touch. */
export const doRectanglesOverlap = (a: Bounds, b: Bounds) =>
  a.west <= b.east && b.west <= a.east && a.south <= b.north && b.south <= a.north

type Position = number[]

/** Number of steps in which the smooth curve goes from one corner to the next. */
const STEPS = 20
const TENSION = 0.5

/** Returns a smooth curve (a cardinal spline) that passes through the corners. */
export function smoothCorners(corners: Position[]): Position[] {
  if (corners.length < 3) return corners
  const curve: Position[] = []
  for (let i = 0; i < corners.length - 1; i++) {
    const from = corners[i]!
    const to = corners[i + 1]!
    const before = corners[i - 1] ?? from
    const after = corners[i + 2] ?? to
    for (let step = 0; step < STEPS; step++) {
      const t = step / STEPS
      const t2 = t * t
      const t3 = t2 * t
      curve.push(
        [0, 1].map(
          (axis) =>
            (2 * t3 - 3 * t2 + 1) * from[axis]! +
            (3 * t2 - 2 * t3) * to[axis]! +
            (t3 - 2 * t2 + t) * TENSION * (to[axis]! - before[axis]!) +
            (t3 - t2) * TENSION * (after[axis]! - from[axis]!),
        ),
      )
    }
  }
  curve.push(corners.at(-1)!)
  return curve
}

/**
 * Undoes `smoothCorners`: returns the original corners of a smooth curve, and any other list of positions unchanged.
 * Recognises the curve by its shape, so it may have been moved, rotated or stored. Without this step each edit would
 * smooth the curve again and add more positions.
 */
export function undoSmoothCorners(positions: Position[]): Position[] {
  if (positions.length <= 2 * STEPS || (positions.length - 1) % STEPS !== 0) return positions
  const corners = positions.filter((_, i) => i % STEPS === 0)
  const xs = corners.map(([x]) => x!)
  const tolerance = (Math.max(...xs) - Math.min(...xs)) * 1e-6 + 1e-12
  const same = smoothCorners(corners).every(([x, y], i) =>
    [x! - positions[i]![0]!, y! - positions[i]![1]!].every((off) => Math.abs(off) <= tolerance),
  )
  return same ? corners : positions
}
