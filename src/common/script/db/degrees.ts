/* Converts coordinates in degrees, minutes and seconds, and finds sheets of the national map grid. */

const round8 = (value: number) => Math.round(value * 1e8) / 1e8

/** Pads a number with zeros at the start, to three digits. */
export const addZero = (text: string | number): string => String(text).padStart(3, '0')

/** Returns the letter at a position of the alphabet: 1 is "A". */
export const getABC = (position: number): string =>
  Number.isInteger(position) && position >= 1 && position <= 26 ? String.fromCharCode(64 + position) : ''

/** Number of the 1:50 000 map sheet that contains the position. */
export function getMapCode(latitude: number, longitude: number): string {
  const step = 0.16667
  const row = Math.round(4 / step) - Math.floor((latitude % 4) / step)
  const column = Math.floor((longitude % 6) / 0.25) + 1
  const sheet = getABC(Math.floor(latitude / 4) + 1) + (Math.floor(longitude / 6) + 31)
  return `${sheet}E${addZero(row)}${addZero(column)}`
}

/** Converts D°M′S″ to decimal degrees. */
export function DegreeConvertBack2(text: string): number {
  const [degrees, minutes = 0, seconds = 0] = text.split(/[°′″]/).map(Number)
  return round8(Math.abs(degrees) + minutes / 60 + seconds / 3600)
}

/** Converts DDDMMSS to decimal degrees. The seconds may have decimals. */
function unpack(packed: number): number {
  const [whole, decimals = ''] = String(Math.abs(packed)).split('.')
  const seconds = Number(`${whole.slice(-2)}.${decimals}`)
  return round8(Number(whole.slice(0, -4)) + Number(whole.slice(-4, -2)) / 60 + seconds / 3600)
}

export function DegreeConvertBack(value: string | number): string | number {
  const text = String(value).trim()
  if (text.includes('°')) return DegreeConvertBack2(text.replace("'", '′').replace('"', '″'))
  return Number(text) > 180 ? unpack(Number(text)) : value
}

/** Converts a longitude or latitude to another format. The result is a number in the formats 'D.DD' and 'DMS.S'. */
export function formatDegree(value: string | number, format = 'DMS.S2'): string | number {
  const asText = format === 'DMS.S2' || format === 'D°M′S″'
  const hasDegreeSign = String(value).includes('°')
  if (hasDegreeSign && asText) return value
  const number = Number(hasDegreeSign ? DegreeConvertBack(value) : value)
  const degrees = Math.abs(number) > 360 ? unpack(number) : Math.abs(number)
  if (format === 'D.DD') return degrees

  // Calculate in hundredths of a second, so that 59.996 seconds become a minute and not 60.00 seconds.
  const hundredths = Math.round(degrees * 360000)
  const d = Math.floor(hundredths / 360000)
  const m = Math.floor((hundredths % 360000) / 6000)
  const s = (hundredths % 6000) / 100
  if (asText) return `${d}°${m}′${s}″`
  return Number(`${d}${String(m).padStart(2, '0')}${s.toFixed(2).padStart(5, '0')}`)
}
