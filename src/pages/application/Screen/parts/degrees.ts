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
