/*
 * Checks the texts of sizes, the flight times, the overlap of rectangles, and that smoothing an
 * outline can be undone.
 */
import { describe, expect, it } from 'vitest'
import {
  toAreaText,
  undoSmoothCorners,
  calculateMoveDurationMs,
  doRectanglesOverlap,
  toLengthText,
  toRadiusText,
  smoothCorners,
} from './measure'

// The unit is chosen before rounding, so 999.999 stays in metres although it prints as 1000. A
// flight of 1200 km takes 1200 / 400 * 1000 + 2000 = 5000 ms; up to 400 km it takes 2000.
it.each([
  [toAreaText(10000), '10000 m²'],
  [toAreaText(10000.5), '0.01 km²'],
  [toAreaText(1234567), '1.23 km²'],
  [toAreaText(1500000), '1.5 km²'],
  [toRadiusText(100), '100m'],
  [toRadiusText(100.004), '0.1km'],
  [toRadiusText(2346), '2.35km'],
  [toLengthText(999.999), '1000 m'],
  [toLengthText(1000.4), '1 km'],
  [toLengthText(1500), '1.5 km'],
  [String(calculateMoveDurationMs(1_200_000)), '5000'],
  [String(calculateMoveDurationMs(300_000)), '2000'],
])('sizes and flight times are written with the right unit and rounding: %s', (made, wanted) =>
  expect(made).toBe(wanted),
)

it('if two rectangles only touch at an edge, `doRectanglesOverlap` returns true', () => {
  const square = { west: 0, south: 0, east: 1, north: 1 }
  expect(doRectanglesOverlap(square, { west: 1, south: 0, east: 2, north: 1 })).toBe(true)
  expect(doRectanglesOverlap(square, { west: 1.1, south: 0, east: 2, north: 1 })).toBe(false)
})

describe('smooth outlines', () => {
  const corners = [
    [0, 0],
    [2, 0],
    [2, 1],
    [0, 1],
    [0, 0],
  ]
  it('a smooth outline passes through every corner of the original outline', () => {
    const curve = smoothCorners(corners)
    corners.forEach((corner) => expect(curve).toContainEqual(corner))
    // Four edges with 20 steps each, plus the closing corner.
    expect(curve.length).toBe(81)
  })
  it('if a smooth shape was rotated and moved, `undoSmoothCorners` still finds its corners', () => {
    // A quarter turn plus a shift.
    const turned = smoothCorners(corners).map(([x, y]) => [5 - y!, 7 + x!])
    expect(undoSmoothCorners(turned)).toEqual(corners.map(([x, y]) => [5 - y!, 7 + x!]))
  })
  it('if a drawn shape has as many positions as a smooth shape, `undoSmoothCorners` returns it unchanged', () => {
    // 81 positions pass the check of the count, so only the comparison of shapes can reject them:
    // every 20th position has y = 0, which gives a flat curve, but the second position has y = 2.
    const drawn = Array.from({ length: 81 }, (_, i) => [i, (i * 7) % 5])
    expect(undoSmoothCorners(drawn)).toBe(drawn)
  })
})
