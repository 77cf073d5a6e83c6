import type { MarkingItem } from '@/common/training/assumedTraining'

/** 100 without what was missed, never below 0; a missed veto item gives nothing at all. */
export function scoreOf(items: MarkingItem[], missed: string[]): number {
  const lost = items.filter((item) => missed.includes(item.id))
  if (lost.some((item) => Number(item.veto))) return 0
  return Math.max(0, 100 - lost.reduce((sum, item) => sum + Number(item.points), 0))
}

/** 3:05 */
export const clockText = (seconds: number) =>
  `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`
