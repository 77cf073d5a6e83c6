/* Converts between decimal degrees and the degrees, minutes and seconds of a declaration. */
import { readDegrees } from '@/core/degrees'

export interface Dms {
  degree: number
  minute: number
  second: number
}

/** Converts decimal degrees. `undefined`: `value` is not valid. `most`: 180 for a longitude, 90 for a latitude. */
export function D_to_DFM(value: unknown, most: 180 | 90): Dms | undefined {
  const degrees = readDegrees(value, most)
  if (degrees === undefined) return undefined
  const seconds = Math.round(degrees * 3600)
  return { degree: Math.floor(seconds / 3600), minute: Math.floor((seconds % 3600) / 60), second: seconds % 60 }
}

export const DFM_to_YSJWD = ({ degree, minute, second }: Dms): string => `${degree}°${minute}′${second}″`

/** Converts typed degrees to decimal degrees. `undefined`: `typed` is not valid. Minutes and seconds are optional. */
export function DFM_to_D(typed: { [part in keyof Dms]?: unknown }, most: 180 | 90): string | undefined {
  const [degree, minute, second] = [typed.degree, typed.minute, typed.second].map((part) => String(part ?? '').trim())
  return degree ? readDegrees(`${degree} ${minute || 0} ${second || 0}`, most)?.toFixed(6) : undefined
}
