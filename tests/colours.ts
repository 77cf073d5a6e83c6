/* Compares the colours that a map shows with those of its map tiles. */
import { expect } from '@playwright/test'

/**
 * Expects that at least one colour in `points` matches the colour `drawn`. Small differences are allowed, because the
 * map compresses and enlarges its pictures.
 */
export function expectColour(points: number[][], drawn: number[], place = '') {
  const differences = points.map((shown) => Math.max(...drawn.map((value, n) => Math.abs(value - shown[n]!))))
  expect(Math.min(...differences), `${place} shows ${points[0]}, drawn is ${drawn}`).toBeLessThan(25)
}
