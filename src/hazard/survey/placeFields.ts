/* Fields that together describe where a point is. */
import { isSameCode } from '@/common/script/sameCode'
import type { Option } from '@/core/options'
import type { Survey } from '@/core/records'
import type { Row } from '@/platform/types'
import type { RecordForm } from '@/record/form/useRecordForm'
import type { FieldGroup } from '@/record/merge'

const text = (value: unknown) => String(value ?? '')
/**
 * Returns the code of the county. The server leaves out the county of a point in a city without counties, such as 东莞.
 * The city then stands for its county, and the code of the town begins with the code of the city.
 */
export function countyCodeOf({ COUNTY, COUNTYCODE, CITY, TOWN }: Survey): string {
  const city = text(CITY)
  return text(COUNTY || COUNTYCODE) || (text(TOWN).startsWith(city) ? city : '')
}

/** The conflict dialog shows the fields in this order. */
const REGION = [
  ...['PROVINCE', 'PROVINCENAME', 'CITY', 'CITYNAME'],
  ...['COUNTY', 'COUNTYCODE', 'COUNTYNAME', 'DISTRICTCODE', 'TOWN', 'TOWNNAME'],
]
/**
 * Groups of fields that describe one place. A conflict is decided for a whole group, because mixed values of two places
 * would describe a wrong place.
 */
export const PLACE_FIELD_GROUPS: FieldGroup[] = [
  ['LONGITUDE', 'LATITUDE', 'YSJD', 'YSWD'],
  ['X', 'Y', 'FD', 'ZBX'],
  // The code and the address begin with the county, so they change together with the county. In a declaration, the
  // field `place` holds the address.
  (own, theirs) =>
    isSameCode(countyCodeOf(own), countyCodeOf(theirs)) ? REGION : [...REGION, 'UNIFIEDCODE', 'LOCATION', 'place'],
]

/**
 * Returns the changed fields for a new town. In the address, the new name replaces the name of the previous town, or is
 * added at the end if the previous town is missing. If the address already has the new name in this place, the address
 * stays unchanged.
 */
export function fieldsForNewTown(record: Survey, { key, value }: Option): Survey {
  const address = text(record.LOCATION)
  const oldTown = text(record.TOWNNAME)
  const county = text(record.COUNTYNAME)
  // Search only after the name of the county, which can contain the name of the town.
  const start = address.includes(county) ? address.indexOf(county) + county.length : 0
  const townAt = oldTown ? address.indexOf(oldTown, start) : -1
  const newTownAt = address.indexOf(value, start)
  // The address may already contain the new name, at the position of the previous town or before that position.
  const hasNewTown =
    newTownAt >= 0 && (townAt < 0 || newTownAt < townAt || (newTownAt === townAt && value.startsWith(oldTown)))
  const beforeTown = townAt < 0 ? address : address.slice(0, townAt)
  const afterTown = townAt < 0 ? '' : address.slice(townAt + oldTown.length)
  return { TOWN: key, TOWNNAME: value, LOCATION: hasNewTown ? address : beforeTown + value + afterTown }
}

/** The unified code, and the part of the region that follows from it. */
const CODE_FIELDS = ['UNIFIEDCODE', 'PROVINCE', 'CITY', 'COUNTY', 'PROVINCENAME', 'CITYNAME', 'COUNTYNAME']

/** Returns the joined names of the region. A city without counties stands for its county, and is named once. */
export const regionNameOf = ({ PROVINCENAME, CITYNAME, CITY, COUNTYNAME, COUNTY }: Row): string =>
  [PROVINCENAME, CITYNAME, isSameCode(CITY, COUNTY) ? '' : COUNTYNAME].map(text).join('')

/** Returns the changed fields for a new unified code: the code, its region and the address. */
export function fieldsForNewUnifiedCode(record: Row, region: Row): Row {
  const oldCounty = countyCodeOf(record)
  const address = text(record.LOCATION)
  const county = text(region.COUNTYNAME)
  const isOtherCounty = !isSameCode(region.COUNTY, oldCounty)
  const countyAt = address.indexOf(county)
  const restOfAddress = countyAt < 0 ? address : address.slice(countyAt + county.length)
  return {
    ...Object.fromEntries(CODE_FIELDS.map((field) => [field, text(region[field])])),
    DISTRICTCODE: text(region.COUNTY),
    // Clear the town if the county has changed, because the town lies in the previous county.
    ...(isOtherCounty && { TOWN: '', TOWNNAME: '' }),
    // Keep the rest of the address, unless the county has changed. An address that was typed before the first code is
    // kept, too.
    LOCATION: regionNameOf(region) + (oldCounty && isOtherCounty ? '' : restOfAddress),
  }
}

/** Sets the unified code that the user has chosen in a form about a point, with its region and the address. */
export function setUnifiedCode({ record, opened, undoInput }: RecordForm, code: Row): void {
  const isOwnCode = code.UNIFIEDCODE === opened.value.record?.UNIFIEDCODE
  const county = countyCodeOf(record)
  // A code of another county has cleared the town and the rest of the address. They come back with the own code.
  if (isOwnCode && county && !isSameCode(code.COUNTY, county))
    undoInput((field) => ['CITY', 'COUNTY', 'TOWN', 'TOWNNAME', 'LOCATION'].includes(field))
  Object.assign(record, fieldsForNewUnifiedCode(record, code))
}
