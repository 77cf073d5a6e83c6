/* Reads degrees as users and servers write them: 103.62, 103°37′12″, 东经103度37.2分, 103 37 12. */
import { toHalfWidth } from './halfWidth'

/**
 * Replacements that are made in this order: each variant of a degree, minute, second or minus sign becomes the plain
 * sign, and needless spaces are removed.
 */
const SIGN_VARIANTS: [written: RegExp, sign: string][] = [
  [/[º˚度]/g, '°'],
  [/[′’‘´`分]/g, "'"],
  [/''|[″”“秒]/g, '"'],
  [/[−–]/g, '-'],
  [/\s+/g, ' '],
  [/ ?([-+:°'"]) ?/g, '$1'],
]
const normalize = (text: string) =>
  SIGN_VARIANTS.reduce((signs, [written, sign]) => signs.replace(written, sign), toHalfWidth(text)).trim()

const DIRECTION = '[ENSW东西南北][经纬]?'
const NUMBER = String.raw`(\d+(?:\.\d*)?)`
const DEGREES_PATTERN = new RegExp(
  `^([-+]|${DIRECTION}:?)? ?${NUMBER}(?:([° ])(?:${NUMBER}(?:[' ](?:${NUMBER}"?)?)?)?)? ?(${DIRECTION})?$`,
  'i',
)

/**
 * Reads an angle in degrees. `max`: 180 for a longitude, 90 for a latitude. `undefined`: the text is not a single
 * angle, or no valid longitude or latitude.
 */
export function readDegrees(input: unknown, max: 180 | 90): number | undefined {
  const text = String(input ?? '')
  // Try the unchanged text first: a map reads thousands of values, and nearly all are plain numbers.
  const parts = DEGREES_PATTERN.exec(text) ?? DEGREES_PATTERN.exec(normalize(text)) ?? []
  const [, prefix, degrees, sign, minutes, seconds, suffix] = parts
  const direction = (prefix ?? suffix ?? '+')[0]!.toUpperCase()
  if (!degrees || !(max === 180 ? '+-EW东西' : '+-NS北南').includes(direction) || (prefix && suffix)) return undefined
  // Refuse "103 62", which may be a typing error for 103.62.
  if (sign === ' ' && minutes && !seconds) return undefined
  const [d, m, s] = [degrees, minutes, seconds].map((part) => Number(part ?? 0)) as [number, number, number]
  if (m >= 60 || s >= 60 || (d % 1 && m + s) || (m % 1 && s)) return undefined
  const value = d + (m * 60 + s) / 3600
  return value > max ? undefined : '-W西S南'.includes(direction) ? -value : value
}

export function readPosition(longitude: unknown, latitude: unknown): [longitude: number, latitude: number] | undefined {
  const [x, y] = [readDegrees(longitude, 180), readDegrees(latitude, 90)]
  return x === undefined || y === undefined ? undefined : [x, y]
}
