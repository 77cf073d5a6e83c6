/*
 * Runs `cleanNumberText` on typed texts and compares the exact strings.
 */
import { expect, test } from 'vitest'
import { cleanNumberText } from './cleanNumber'

// Surplus decimals are cut, not rounded: "12.345" gives "12.34". A limit of 0 cuts nothing.
test.each([
  ['.5', 2, '0.5'],
  ['12.345', 2, '12.34'],
  ['1..2', 2, '1.2'],
  ['1.2.3', 2, '1.23'],
  ['-5', 2, '5'],
  ['12.', 2, '12.'],
  ['3.14159', 0, '3.14159'],
  ['1.23456789', 7, '1.23456789'],
  ['约3米', 0, '3'],
])('the typed text "%s" with a limit of %i decimal places becomes "%s"', (text, places, clean) =>
  expect(cleanNumberText(text, places)).toBe(clean),
)
