/*
 * Checks class states and the clock-in highlight just before and at each boundary, with the end
 * given by `endTime`, by `hours` or not at all.
 */
import { expect, it } from 'vitest'
import { classStateText, isClockInHighlighted } from './classState'

it.each([
  ['07:59:59', '未开始', false],
  ['08:00:00', '即将开始', false],
  ['09:00:00', '已开始', true],
  ['11:59:59', '已开始', true],
  ['12:00:00', '已结束', false],
])(
  'at %s, a class from 9:00 to 12:00 has the state %s, and the app suggests clocking in: %s',
  (time, state, suggested) => {
    const times = { startTime: '2024-05-01 09:00:00', endTime: '2024-05-01 12:00:00' }
    // The fixed offset keeps the result independent of the time zone of the machine running the
    // tests.
    const now = Date.parse(`2024-05-01T${time}+08:00`)
    expect(classStateText(times, now)).toBe(state)
    expect(isClockInHighlighted(times, now)).toBe(suggested)
  },
)

// 9:00 plus 3 hours ends at 12:00, exclusive. An empty length counts as infinite, so the class
// never ends.
it.each([
  [3, '11:59:59', true],
  ['3', '12:00:00', false],
  ['', '23:00:00', true],
])(
  'for a class that starts at 9:00 and lasts %j hours, the app suggests clocking in at %s: %s',
  (hours, time, suggested) => {
    const now = Date.parse(`2024-05-01T${time}+08:00`)
    expect(isClockInHighlighted({ startTime: '2024-05-01 09:00:00', endTime: '', hours }, now)).toBe(suggested)
  },
)

it('a class is under way after its start if the server leaves out its end', () => {
  expect(classStateText({ startTime: '2024-05-01 09:00:00' } as never)).toBe('已开始')
})
