import { metresBetween } from '@/common/script/distance'
import { dayText, localDate } from '@/core/dates'
import type { Row } from '@/platform/types'

const MINUTES = 10
const METRES = 200

/** Whether a tap repeats the check-in `before`, which was sent `at`: otherwise it is one of its own. */
export function repeats(place: Row, before: Row, at: string, now = new Date()): boolean {
  const passed = Math.abs(now.getTime() - (localDate(at)?.getTime() ?? 0))
  const degrees = ({ LONGITUDE: longitude, LATITUDE: latitude }: Row) => ({ longitude, latitude })
  const apart = metresBetween(degrees(place), degrees(before)) ?? Infinity
  return dayText(at) === dayText(now) && passed <= MINUTES * 60_000 && apart <= METRES
}
