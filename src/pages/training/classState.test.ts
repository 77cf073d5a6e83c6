/*
 * Checks the limits of each state: exactly one hour before the start already counts as near, and
 * the start and end times belong to the state that they begin.
 */
import { expect, it } from 'vitest'
import { classState } from './classState'

it.each([
  ['07:59:59', '未开始'],
  ['08:00:00', '即将开始'],
  ['09:00:00', '已开始'],
  ['11:59:59', '已开始'],
  ['12:00:00', '已结束'],
])('a class from 9 to 12 is at %s %s', (time, state) => {
  const times = { startTime: '2024-05-01 09:00:00', endTime: '2024-05-01 12:00:00' }
  expect(classState(times, new Date(`2024-05-01T${time}+08:00`))).toBe(state)
})
