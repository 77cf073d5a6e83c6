import type { MarkingItem, MarkingResult } from '@/common/training/assumedTraining'

/** 100 without what was missed, never below 0; a missed veto item gives nothing at all. */
export function scoreOf(items: MarkingItem[], missed: string[]): number {
  const lost = items.filter((item) => missed.includes(item.id))
  if (lost.some((item) => Number(item.veto))) return 0
  return Math.max(0, 100 - lost.reduce((sum, item) => sum + Number(item.points), 0))
}

/** 3:05 */
export const clockText = (seconds: number) =>
  `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`

/** Whether two results come from the same marking: nobody else marks the same items in the same second. */
export const sameMarks = (a: MarkingResult, b: Partial<MarkingResult>) =>
  Number(a.seconds) === Number(b.seconds) && [...a.missed].sort().join() === [...(b.missed ?? [])].sort().join()
