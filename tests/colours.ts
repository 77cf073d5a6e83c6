/* Colours that a map shows, beside those that the tiles have. */
import { expect } from '@playwright/test'

/** One of the points has the colour, as far as it stays the same when a picture is compressed and enlarged. */
export function expectColour(points: number[][], drawn: number[], place = '') {
  const away = points.map((shown) => Math.max(...drawn.map((value, n) => Math.abs(value - shown[n]!))))
  expect(Math.min(...away), `${place} shows ${points[0]}, drawn is ${drawn}`).toBeLessThan(25)
}
