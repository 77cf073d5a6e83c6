/*
 * Checks that the hours keep counting past a day, so 25 hours give "25:00:00", and that an unknown
 * end gives ''.
 */
import { expect, test } from 'vitest'
import { durationText } from './durationText'

test.each([
  ['2024-03-05 08:00:00', '2024-03-05 09:30:05', '01:30:05'],
  ['2024-03-05 08:00:00', '2024-03-05 08:00:59', '00:00:59'],
  ['2024-03-05 08:00:00', '2024-03-06 09:00:00', '25:00:00'],
  ['2024-03-05 08:00:00', '', ''],
])('the duration from %s to %s is "%s"', (from, to, text) => expect(durationText(from, to)).toBe(text))
