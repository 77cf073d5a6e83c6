import { metresBetween } from '@/common/script/distance'
import { dayText, parseLocalDate } from '@/core/dates'
import type { Row } from '@/platform/types'

const MAX_MINUTES = 10
const MAX_METRES = 200

/**
 * Whether a check-in at `place` only repeats the previous one: it is on the same day, within ten minutes, and at nearly
 * the same place. `before`: the previous check-in. `at`: when that check-in was sent.
 */
export function isRepeatedCheckIn(place: Row, before: Row, at: string, now = new Date()): boolean {
  const passed = Math.abs(now.getTime() - (parseLocalDate(at)?.getTime() ?? 0))
  const degrees = ({ LONGITUDE: longitude, LATITUDE: latitude }: Row) => ({ longitude, latitude })
  const apart = metresBetween(degrees(place), degrees(before)) ?? Infinity
  return dayText(at) === dayText(now) && passed <= MAX_MINUTES * 60_000 && apart <= MAX_METRES
}
