/* Decimal degrees as a declaration writes them: whole degrees, minutes and seconds. */
export interface Dms {
  degree: number
  minute: number
  second: number
}

/** Nothing for a text that is no number. */
export function D_to_DFM(value: unknown): Dms | undefined {
  const seconds = Math.round(parseFloat(String(value)) * 3600)
  if (Number.isNaN(seconds)) return undefined
  return { degree: Math.floor(seconds / 3600), minute: Math.floor((seconds % 3600) / 60), second: seconds % 60 }
}

export const DFM_to_YSJWD = ({ degree, minute, second }: Dms): string => `${degree}°${minute}′${second}″`

/** Nothing while a part is missing or no number. */
export function DFM_to_D(typed: { [part in keyof Dms]?: unknown }): string | undefined {
  const parts = [typed.degree, typed.minute, typed.second].map((part) => parseFloat(String(part)))
  const [degree = 0, minute = 0, second = 0] = parts
  return parts.some(Number.isNaN) ? undefined : (degree + minute / 60 + second / 3600).toFixed(6)
}
