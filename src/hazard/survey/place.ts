/* Where a point lies is told by several fields at once. */
import { sameCode } from '@/common/script/sameCode'
import type { Option } from '@/core/options'
import type { Row } from '@/platform/types'
import type { Unit } from '@/record/merge'

const text = (value: unknown) => String(value ?? '')
export const countyOf = (record: Row): string => text(record.COUNTY || record.COUNTYCODE)

const REGION = [
  ...['PROVINCE', 'PROVINCENAME', 'CITY', 'CITYNAME'],
  ...['COUNTY', 'COUNTYCODE', 'COUNTYNAME', 'DISTRICTCODE', 'TOWN', 'TOWNNAME'],
]
/** One place, told in several fields: two people's halves would make a third place. */
export const PLACES: Unit[] = [
  ['LONGITUDE', 'LATITUDE', 'YSJD', 'YSWD'],
  ['X', 'Y', 'FD', 'ZBX'],
  // Code and place begin with the county; a declaration shows its place as `place`.
  (own, theirs) =>
    sameCode(countyOf(own), countyOf(theirs)) ? REGION : [...REGION, 'UNIFIEDCODE', 'LOCATION', 'place'],
]

/** The place names the town; another choice takes the place of the last. */
export function withTown(record: Row, { key, value }: Option): Row {
  const [place, before, county] = [text(record.LOCATION), text(record.TOWNNAME), text(record.COUNTYNAME)]
  // The county may be called like it.
  const from = place.includes(county) ? place.indexOf(county) + county.length : 0
  const at = before ? place.indexOf(before, from) : -1
  const named = place.indexOf(value, from)
  // It may name the new one already, where the last one stands or before it.
  const isNamed = named >= 0 && (at < 0 || named < at || (named === at && value.startsWith(before)))
  const rest = at < 0 ? [place, ''] : [place.slice(0, at), place.slice(at + before.length)]
  return { TOWN: key, TOWNNAME: value, LOCATION: isNamed ? place : rest.join(value) }
}

const CODE = ['UNIFIEDCODE', 'PROVINCE', 'CITY', 'COUNTY', 'PROVINCENAME', 'CITYNAME', 'COUNTYNAME']

/** A new unified code brings its region. */
export function withCode(record: Row, code: Row): Row {
  const names = [code.PROVINCENAME, code.CITYNAME, code.COUNTYNAME].map(text)
  const [before, place, county] = [countyOf(record), text(record.LOCATION), names[2]!]
  const moved = !sameCode(code.COUNTY, before)
  const at = place.indexOf(county)
  const detail = at < 0 ? place : place.slice(at + county.length)
  return {
    ...Object.fromEntries(CODE.map((field) => [field, text(code[field])])),
    DISTRICTCODE: text(code.COUNTY),
    // A town belongs to its county.
    ...(moved && { TOWN: '', TOWNNAME: '' }),
    // What was written of the place still holds, also when it is older than the first code.
    LOCATION: names.join('') + (before && moved ? '' : detail),
  }
}
