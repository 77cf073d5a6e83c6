/*
 * Checks which notations `readDegrees` accepts, which it refuses with `undefined`, and that long
 * input doesn't slow it down.
 */
import { expect, test } from 'vitest'
import { readDegrees } from './degrees'

// The notations with minutes give exactly the same number: 37′12″ is 2232 seconds, and 2232 / 3600
// = 0.62; 37.2′ is also 2232 seconds.
test.each([
  ...['103.62', 103.62, ' +103.62° ', '103.62度', 'E103.62', '103.62 e', '东经：103.62', '１０３．６２'],
  ...['103°37′12″', '103°37\'12"', "103º37'12''", '103˚37’12”', '103° 37′ 12.0″ E', '103度37分12秒', '103°37′12'],
  ...['东经103°37′12″', '103°37′12″东经', '１０３°３７＇１２＂', '103°37.2′', 'E 103°37.2', '103 37 12', '103 37 12 E'],
])('%s is read as 103.62 degrees', (written) => expect(readDegrees(written, 180)).toBe(103.62))

test.each([
  ...['', ' ', null, undefined, NaN, Infinity, {}, '无', '°', 'E', '103,62', '103.62米', '103.62.1', '103.62, 31.06'],
  ...['103 62', '103 37', '103°60′', '103°37′60″', '103°3712″', '103.5°30′', '103°37.2′12″', '103°12″', '103°37′12″N'],
  ...['北纬103', '-103W', '181', '180°0′1″', '1033712'],
])('%s is refused as a longitude', (written) => expect(readDegrees(written, 180)).toBeUndefined())

test('western longitudes and southern latitudes are read as negative numbers, and a latitude over 90° is refused', () => {
  expect(['-71.5', '−71°30′', '71°30′W', '西经71度30分'].map((x) => readDegrees(x, 180))).toEqual(Array(4).fill(-71.5))
  // The last two are refused as latitudes: 103.62 is over 90, and E belongs to a longitude.
  expect(['S33.5', '南纬33°30′', 'N 90', '0°0′0″', '103.62', 'E31'].map((y) => readDegrees(y, 90))).toEqual([
    ...[-33.5, -33.5, 90, 0],
    ...[undefined, undefined],
  ])
})

test('even a very long text is quickly read as a longitude or refused', () => {
  const startedAt = performance.now()
  // The final "x" makes the pattern fail only at the end of the text, where a backtracking
  // expression would start to try all other ways to divide the repeated part.
  for (const part of ['1', ' ', '1 ', "'", '°', 'E'])
    for (const end of ['', 'x']) readDegrees('103' + part.repeat(100_000) + end, 180)
  // The limit of 3 seconds is long, because the machine may be busy. A regular expression that backtracks needs 5
  // seconds for each text.
  expect(performance.now() - startedAt).toBeLessThan(3000)
})
