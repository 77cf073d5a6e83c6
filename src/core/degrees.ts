/* Degrees as people and servers write them: 103.62, 103°37′12″, 东经103度37.2分, 103 37 12. */

/** What keyboards, forms and receivers put for the plain signs. */
const SIGNS: [written: RegExp, sign: string][] = [
  [/[º˚度]/g, '°'],
  [/[′’‘´`分]/g, "'"],
  [/''|[″”“秒]/g, '"'],
  [/[−–]/g, '-'],
  [/\s+/g, ' '],
  [/ ?([-+:°'"]) ?/g, '$1'],
]
/** １２．５ as 12.5: what a Chinese keyboard writes when it is switched so. */
export const halfWidth = (text: string): string =>
  text.replace(/[！-～]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0))
const plain = (text: string) =>
  SIGNS.reduce((signs, [written, sign]) => signs.replace(written, sign), halfWidth(text)).trim()

const SIDE = '[ENSW东西南北][经纬]?'
const NUMBER = String.raw`(\d+(?:\.\d*)?)`
const WRITTEN = new RegExp(
  `^([-+]|${SIDE}:?)? ?${NUMBER}(?:([° ])(?:${NUMBER}(?:[' ](?:${NUMBER}"?)?)?)?)? ?(${SIDE})?$`,
  'i',
)

/** `most`: 180 for a longitude, 90 for a latitude. Nothing for what is neither, or only begins like one. */
export function readDegrees(written: unknown, most: 180 | 90): number | undefined {
  const text = String(written ?? '')
  // Maps have thousands of them, and nearly all are plain numbers.
  const found = WRITTEN.exec(text) ?? WRITTEN.exec(plain(text)) ?? []
  const [, ahead, degrees, sign, minutes, seconds, behind] = found
  const side = (ahead ?? behind ?? '+')[0]!.toUpperCase()
  if (!degrees || !(most === 180 ? '+-EW东西' : '+-NS北南').includes(side) || (ahead && behind)) return undefined
  // "103 62" may be a slip for 103.62.
  if (sign === ' ' && minutes && !seconds) return undefined
  const [d, m, s] = [degrees, minutes, seconds].map((part) => Number(part ?? 0)) as [number, number, number]
  if (m >= 60 || s >= 60 || (d % 1 && m + s) || (m % 1 && s)) return undefined
  const size = d + (m * 60 + s) / 3600
  return size > most ? undefined : '-W西S南'.includes(side) ? -size : size
}

export function readPosition(longitude: unknown, latitude: unknown): [longitude: number, latitude: number] | undefined {
  const [x, y] = [readDegrees(longitude, 180), readDegrees(latitude, 90)]
  return x === undefined || y === undefined ? undefined : [x, y]
}
