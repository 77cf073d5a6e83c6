/* Names, colours and icons that the maps of hazard points, cases, devices and warnings share. */
import { readPosition } from './degrees'
import { kindFacts } from './kinds'

/** An option with the value that the map servers expect. */
export interface MapOption {
  name: string
  value: string
}
const choices = (text: string): MapOption[] =>
  text.split(' ').map((entry) => {
    const [name, value = name] = entry.split(':') as [string, string?]
    return { name, value }
  })

export const HAZARD_TYPES = choices(kindFacts.map(({ name }) => name).join(' '))
export const DISASTER_LEVELS = choices('全部:E 小型:D 中型:C 大型:B 特大型:A')
/** The name of a disaster level. An unknown code is returned unchanged. */
export const disasterLevelName = (level: unknown): string =>
  DISASTER_LEVELS.find(({ value }) => value !== 'E' && value === level)?.name ?? String(level ?? '')
export const WARN_LEVELS = choices('红色预警:1 橙色预警:2 黄色预警:3 蓝色预警:4')

const WARN_COLOURS: Record<string, string> = { 1: '#FF7980', 2: '#FF9933', 3: '#f3f300', 4: '#47D187' }
export const warnLevelName = (level: unknown): string =>
  WARN_LEVELS.find(({ value }) => value === String(level))?.name ?? '无预警'
export const warnLevelColour = (level: unknown): string => WARN_COLOURS[String(level)] ?? '#9b989c'

/**
 * Whether a case is a danger ("B" or "2") and not a disaster ("A" or "1"). Reports of disasters contain a letter, and
 * reports about watched points a number.
 */
export const isDangerCase = (ISZAIQINGORXIANQING: unknown): boolean => ['B', '2'].includes(String(ISZAIQINGORXIANQING))

/** File name of the marker for a case, in the folder of hazard icons. */
export const caseIcon = (ISZAIQINGORXIANQING: unknown): string =>
  isDangerCase(ISZAIQINGORXIANQING) ? 'dt_xianqing_2.png' : 'dt_zaiqing_2.png'
export function hazardMarkerIcon(DISASTERTYPE: unknown): string | undefined {
  const name = String(DISASTERTYPE ?? '')
  const kind = kindFacts.find((k) => name.startsWith(k.name))
  // "滑坡隐患" (a slope that may slide) and "滑坡" (a slope that has slid) have different icons.
  return kind && `${kind.mapIcon}16_${name.endsWith('隐患') ? 1 : 2}.png`
}

/** Icon of a hazard kind in lists. An unknown kind gets the icon of a landslide. */
export const hazardListIcon = (DISASTERTYPE: unknown): string =>
  (kindFacts.find(({ name }) => name === DISASTERTYPE) ?? kindFacts[0]!).icon

/**
 * Reads the position of a record in degrees. `undefined`: a value is missing, unreadable or 0. Some records contain 0
 * in place of a missing position.
 */
export function readNonZeroPosition(
  longitude: unknown,
  latitude: unknown,
): [longitude: number, latitude: number] | undefined {
  const position = readPosition(longitude, latitude)
  return position?.every(Boolean) ? position : undefined
}

/**
 * Splits a six-digit region code into the codes of its province, city and county; '' for a level that the region
 * doesn't have.
 */
export function splitRegionCode(xzqhcode: unknown): { province: string; city: string; county: string } {
  const code = String(xzqhcode ?? '')
  const [provinceDigits, cityDigits] = [code.slice(0, 2), code.slice(2, 4)]
  const isRegion = /^\d{6}$/.test(code) && provinceDigits !== '00'
  const hasCounty = isRegion && code.slice(4) !== '00'
  return {
    province: isRegion ? `${provinceDigits}0000` : '',
    city: isRegion && (cityDigits !== '00' || hasCounty) ? `${provinceDigits}${cityDigits}00` : '',
    county: hasCounty ? code : '',
  }
}
