import type { MarkingItem } from '@/common/training/assumedTraining'

/**
 * Returns the score of an examinee: 100 minus the points of the missed items, but at least 0. If a veto item was
 * missed, the score is 0.
 */
export function scoreAfterDeductions(items: MarkingItem[], missed: string[]): number {
  const missedItems = items.filter((item) => missed.includes(item.id))
  if (missedItems.some((item) => Number(item.veto))) return 0
  return Math.max(0, 100 - missedItems.reduce((sum, item) => sum + Number(item.points), 0))
}

/** Converts seconds to minutes and seconds, such as "3:05". */
export const timerText = (seconds: number) =>
  `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`
