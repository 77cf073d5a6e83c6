import type { TheoryClass } from '@/common/training/assumedTraining'
import { serverTime } from '@/core/dates'

/** How long before its start a class is announced as near. */
const NEAR = 60 * 60 * 1000

/** Where a class stands; '' when its times cannot be read. */
export function classState({ startTime, endTime }: Pick<TheoryClass, 'startTime' | 'endTime'>, now = new Date()) {
  const start = serverTime(startTime)?.getTime()
  const end = serverTime(endTime)?.getTime()
  const time = now.getTime()
  if (start === undefined) return ''
  if (time < start) return start - time > NEAR ? '未开始' : '即将开始'
  return end !== undefined && time >= end ? '已结束' : '已开始'
}

export const stateColours: Record<ReturnType<typeof classState>, string> = {
  '': '',
  未开始: 'var(--ink-2)',
  即将开始: 'var(--warn)',
  已开始: 'var(--good)',
  已结束: 'var(--ink-2)',
}
