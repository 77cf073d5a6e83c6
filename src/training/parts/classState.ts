import type { Code } from '@/common/training/trainingRecords'
import { serverTime } from '@/core/dates'

const HOUR = 60 * 60 * 1000
/** How long before its start a class is announced as near. */
const NEAR = HOUR

interface Times {
  startTime: string
  endTime: string
  /** Tell the end where the server does not. */
  hours?: Code
}

/** Where a class stands; '' when its times cannot be read. */
export function classState({ startTime, endTime, hours }: Times, now = Date.now()) {
  const start = serverTime(startTime)?.getTime()
  if (start === undefined) return ''
  const end = serverTime(endTime)?.getTime() ?? start + (Number(hours) || Infinity) * HOUR
  if (now < start) return start - now > NEAR ? '未开始' : '即将开始'
  return now >= end ? '已结束' : '已开始'
}

/** Whether clocking in is what comes next. Whoever is late can do it all the same. */
export const isToClockIn = (times: Times, now?: number) => !['未开始', '已结束'].includes(classState(times, now))

export const stateColours: Record<ReturnType<typeof classState>, string> = {
  '': '',
  未开始: 'var(--ink-2)',
  即将开始: 'var(--warn)',
  已开始: 'var(--good)',
  已结束: 'var(--ink-2)',
}
