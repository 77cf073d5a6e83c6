/*
 * Checks the calculations for the bottom sheet and for touches with plain numbers, without a DOM
 * or real touch events. The drag, limit and resize cases start from the same `stops`, while the
 * gesture cases need only distances and two flags.
 */
import { describe, expect, it } from 'vitest'
import { limitSheetTop, recognizeGestures, findTopAfterResize, findStopAfterDrag, createSheetStops } from './snap'

/**
 * The cases below repeat these numbers, because a sheet counts as resting at a stop only if its
 * top edge equals the stop exactly.
 */
const stops = createSheetStops(700) // 80, 420, 659

describe('position of the bottom sheet after a drag', () => {
  // A drag of 41 is the shortest that counts. From 659, an upward drag must exceed 659 - 420 = 239
  // to skip the half-open stop, hence -240. From 80, a downward drag must exceed 420, hence 421.
  it.each([
    ['a short drag down does not move the half-open sheet', 420, 30, { top: 420 }],
    ['a short drag up does not open the closed sheet', 659, -40, { top: 659 }],
    ['a long drag up opens the closed sheet fully', 659, -240, { top: 80, expanded: true }],
    ['a medium drag up opens the closed sheet to half its height', 659, -41, { top: 420, expanded: true }],
    ['a drag up opens the half-open sheet fully', 420, -41, { top: 80, expanded: true }],
    ['a drag up moves a sheet between two stops by the same distance', 500, -60, { top: 440, expanded: true }],
    ['a long drag down closes the fully open sheet', 80, 421, { top: 659, expanded: false }],
    ['a medium drag down moves the fully open sheet to half its height', 80, 41, { top: 420, expanded: true }],
    ['a drag down closes the half-open sheet', 420, 41, { top: 659, expanded: false }],
  ])('%s', (_, top, moved, rest) => expect(findStopAfterDrag(top, moved, stops)).toEqual(rest))
})

it('if a drag goes above the highest or below the lowest position of the bottom sheet, the sheet does not follow', () => {
  // 79 and 660 are one pixel outside the range 80 to 659. The result is the old top edge 420, not
  // the nearest limit.
  expect([limitSheetTop(420, 300, stops), limitSheetTop(420, 79, stops), limitSheetTop(420, 660, stops)]).toEqual([
    300, 420, 420,
  ])
})

it('if the phone is rotated, a half-open bottom sheet stays half open', () => {
  const turned = createSheetStops(360)
  // 500 is not a stop, so it is only limited to the new range 80 to 319.
  expect([80, 420, 659, 500].map((top) => findTopAfterResize(top, stops, turned))).toEqual([80, 216, 319, 319])
})

// 10 pixels sideways and 100 up or down still count as no swipe; 11 and -101 are just beyond. The
// order of the expected gestures matters to `toEqual`.
it.each([
  [0, 0, false, false, ['tap']],
  [0, 0, true, false, []],
  [0, 5, false, true, []],
  [11, 0, false, true, ['swipe', 'swiperight']],
  [-11, 5, false, true, ['swipe', 'swipeleft']],
  [0, 100, false, true, []],
  [5, -101, false, true, ['swipe', 'swipeup']],
])(
  'a touch that moved by %i, %i pixels (held: %s, moving: %s) triggers the gestures %j',
  (x, y, held, moved, wanted) => {
    expect(recognizeGestures(x, y, held, moved)).toEqual(wanted)
  },
)
