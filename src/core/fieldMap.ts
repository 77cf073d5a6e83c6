/* What the maps of points, cases, devices and warnings have in common, whichever page shows them. */
import { readPosition } from './degrees'
import { kindFacts } from './kinds'

/** A choice as the servers of the maps take it. */
export interface Choice {
  name: string
  value: string
}
const choices = (text: string): Choice[] =>
  text.split(' ').map((entry) => {
    const [name, value = name] = entry.split(':') as [string, string?]
    return { name, value }
  })

export const HAZARD_TYPES = choices(kindFacts.map(({ name }) => name).join(' '))
export const DISASTER_LEVELS = choices('全部:E 小型:D 中型:C 大型:B 特大型:A')
/** Of a letter; what is no letter of theirs stays as it is. */
export const levelName = (level: unknown): string =>
  DISASTER_LEVELS.find(({ value }) => value !== 'E' && value === level)?.name ?? String(level ?? '')
export const WARN_LEVELS = choices('红色预警:1 橙色预警:2 黄色预警:3 蓝色预警:4')

const WARN_COLOURS: Record<string, string> = { 1: '#FF7980', 2: '#FF9933', 3: '#f3f300', 4: '#47D187' }
export const warnName = (level: unknown): string =>
  WARN_LEVELS.find(({ value }) => value === String(level))?.name ?? '无预警'
export const warnColour = (level: unknown): string => WARN_COLOURS[String(level)] ?? '#9b989c'

/** Cases are disasters, "A" or "1", and dangers, "B" or "2", depending on who reported them. */
export const isDanger = (ISZAIQINGORXIANQING: unknown): boolean => ['B', '2'].includes(String(ISZAIQINGORXIANQING))

/** File names of the markers in the folder of hazard icons. */
export const caseIcon = (ISZAIQINGORXIANQING: unknown): string =>
  isDanger(ISZAIQINGORXIANQING) ? 'dt_xianqing_2.png' : 'dt_zaiqing_2.png'
export function typeIcon(DISASTERTYPE: unknown): string | undefined {
  const name = String(DISASTERTYPE ?? '')
  const kind = kindFacts.find((k) => name.startsWith(k.name))
  // A slope that may slide is not one that slid.
  return kind && `${kind.mapIcon}16_${name.endsWith('隐患') ? 1 : 2}.png`
}

/** Picture of a hazard type in lists. */
export const listIcon = (DISASTERTYPE: unknown): string =>
  (kindFacts.find(({ name }) => name === DISASTERTYPE) ?? kindFacts[0]!).icon

/** Degrees of a record; 0 and nothing are no position. */
export function positionOf(longitude: unknown, latitude: unknown): [longitude: number, latitude: number] | undefined {
  const at = readPosition(longitude, latitude)
  return at?.every(Boolean) ? at : undefined
}

/** The divisions above and of a six-digit code; nothing for the whole country. */
export function homeRegion(xzqhcode: unknown): { province: string; city: string; county: string } {
  const code = String(xzqhcode ?? '')
  const [two, four] = [code.slice(0, 2), code.slice(2, 4)]
  const known = /^\d{6}$/.test(code) && two !== '00'
  const hasCounty = known && code.slice(4) !== '00'
  return {
    province: known ? `${two}0000` : '',
    city: known && (four !== '00' || hasCounty) ? `${two}${four}00` : '',
    county: hasCounty ? code : '',
  }
}
