import type { Code } from '@/common/training/trainingRecords'
import { readServerTime } from '@/core/dates'

const HOUR = 60 * 60 * 1000
/** A class is shown as starting soon when it starts within this time. */
const SOON = HOUR

interface Times {
  startTime: string
  endTime: string
  /** Length of the class in hours. The end is calculated from this length if the server sends no `endTime`. */
  hours?: Code
}

/** State of a class at the time `now`; '' if its start time is invalid. */
export function classStateText({ startTime, endTime, hours }: Times, now = Date.now()) {
  const start = readServerTime(startTime)?.getTime()
  if (start === undefined) return ''
  const end = readServerTime(endTime)?.getTime() ?? start + (Number(hours) || Infinity) * HOUR
  if (now < start) return start - now > SOON ? '未开始' : '即将开始'
  return now >= end ? '已结束' : '已开始'
}

/**
 * Whether the app highlights the button to clock in: during the class, because an earlier clock-in is refused, or always
 * if the start time is invalid. The button also works while it is not highlighted.
 */
export const isClockInHighlighted = (times: Times, now?: number) => ['', '已开始'].includes(classStateText(times, now))

export const classStateColours: Record<ReturnType<typeof classStateText>, string> = {
  '': '',
  未开始: 'var(--ink-2)',
  即将开始: 'var(--warn)',
  已开始: 'var(--good)',
  已结束: 'var(--ink-2)',
}
