import { getDistance } from 'ol/sphere'
import { readPosition } from '@/core/degrees'

export interface Position {
  longitude?: unknown
  latitude?: unknown
}

/** Returns the distance of two positions in metres. `undefined`: a position is missing or invalid. */
export function metresBetween(a: Position | undefined, b: Position | undefined): number | undefined {
  const from = readPosition(a?.longitude, a?.latitude)
  const to = readPosition(b?.longitude, b?.latitude)
  return from && to && getDistance(from, to)
}
