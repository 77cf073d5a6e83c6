import { getDistance } from 'ol/sphere'

export interface Position {
  longitude?: unknown
  latitude?: unknown
}

/**
 * Great-circle distance in metres. undefined when either position is missing or unreadable: whoever tests a distance
 * has to say what happens to a person who cannot be placed.
 */
export function metresBetween(a: Position | undefined, b: Position | undefined): number | undefined {
  const from = point(a)
  const to = point(b)
  return from && to && getDistance(from, to)
}

function point(p: Position | undefined): [number, number] | undefined {
  const longitude = degrees(p?.longitude, 180)
  const latitude = degrees(p?.latitude, 90)
  return longitude === undefined || latitude === undefined ? undefined : [longitude, latitude]
}

function degrees(value: unknown, most: number): number | undefined {
  if (typeof value !== 'number' && (typeof value !== 'string' || !value.trim())) return undefined
  const number = Number(value)
  return Math.abs(number) <= most ? number : undefined
}
