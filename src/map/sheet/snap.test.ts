import { describe, expect, it } from 'vitest'
import { topWhileDragging, gesturesOf, stopAfterResize, stopAfterDrag, stopsOf } from './snap'

const stops = stopsOf(700) // 80, 420, 659

describe('where the sheet stops after a drag', () => {
  it.each([
    ['a short drag changes nothing', 420, 30, { top: 420 }],
    ['a short drag up changes nothing', 659, -40, { top: 659 }],
    ['far up from the bottom', 659, -240, { top: 80, expanded: true }],
    ['a little up from the bottom', 659, -41, { top: 420, expanded: true }],
    ['up from the middle', 420, -41, { top: 80, expanded: true }],
    ['up from between the stops', 500, -60, { top: 440, expanded: true }],
    ['far down from the top', 80, 421, { top: 659, expanded: false }],
    ['a little down from the top', 80, 41, { top: 420, expanded: true }],
    ['down from the middle', 420, 41, { top: 659, expanded: false }],
  ])('%s', (_, top, moved, rest) => expect(stopAfterDrag(top, moved, stops)).toEqual(rest))
})

it('the sheet follows the finger only between its highest and its lowest stop', () => {
  expect([
    topWhileDragging(420, 300, stops),
    topWhileDragging(420, 79, stops),
    topWhileDragging(420, 660, stops),
  ]).toEqual([300, 420, 420])
})

it('the sheet keeps its stop when the phone is rotated', () => {
  const turned = stopsOf(360)
  expect([80, 420, 659, 500].map((top) => stopAfterResize(top, stops, turned))).toEqual([80, 216, 319, 319])
})

it.each([
  [0, 0, false, false, ['tap']],
  [0, 0, true, false, []],
  [0, 5, false, true, []],
  [11, 0, false, true, ['swipe', 'swiperight']],
  [-11, 5, false, true, ['swipe', 'swipeleft']],
  [0, 100, false, true, []],
  [5, -101, false, true, ['swipe', 'swipeup']],
])('a touch that moved by %i, %i is the right gesture', (x, y, held, moved, wanted) => {
  expect(gesturesOf(x, y, held, moved)).toEqual(wanted)
})
