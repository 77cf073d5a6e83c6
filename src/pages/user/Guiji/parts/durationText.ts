/*
 * Turns the span between two local times into whole seconds and splits them: 5405 seconds become
 * 1, 30 and 5.
 */
import { parseLocalDate } from '@/core/dates'

/** A duration such as "01:30:05". '': start or end is unknown. */
export function durationText(from: unknown, to: unknown): string {
  const [start, end] = [parseLocalDate(from), parseLocalDate(to)]
  if (!start || !end) return ''
  // An end before the start counts as 0 seconds and gives "00:00:00".
  const seconds = Math.max(0, Math.round((end.getTime() - start.getTime()) / 1000))
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60]
  return parts.map((part) => String(part).padStart(2, '0')).join(':')
}
