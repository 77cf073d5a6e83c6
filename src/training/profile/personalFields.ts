/* Helpers for gender, region and age in the profile forms of trainees and examiners. */
import { ageFromBirthday, readIdentityNumber } from '@/common/training/identity'
import type { Option } from '@/core/options'
import type { RegionChoice } from '@/components/region/pickerAddress.vue'
import type { Row } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'

export const genderOptions: Option[] = [
  { key: '0', value: '男' },
  { key: '1', value: '女' },
]

/** Converts a chosen region to the fields of a record, which hold its codes and names. */
export const fieldsFromRegion = ({ province, city, area }: RegionChoice): Row => ({
  province: province?.value ?? '',
  provincename: province?.title ?? '',
  city: city?.value ?? '',
  cityname: city?.title ?? '',
  county: area?.value ?? '',
  countyname: area?.title ?? '',
})
/**
 * Code of the region at which the picker opens. For a record without a region this is the root region of the
 * deployment.
 */
export const regionPickerStartCode = (r: Row): string => r.county || r.city || r.province || systemConfig.rootRegionCode
export const regionText = (r: Row): string =>
  [r.provincename, r.cityname, r.countyname].map((name) => name ?? '').join('')

/**
 * Reads gender, birthday and age from the number of a resident identity card. `birthday`: name of the record's field
 * for the birthday.
 */
export function fieldsFromIdentityNumber(number: unknown, birthday: string): Row {
  const identity = readIdentityNumber(String(number ?? ''))
  return identity
    ? { gender: String(identity.gender), [birthday]: identity.birthday, ...ageFieldFromBirthday(identity.birthday) }
    : {}
}
export function ageFieldFromBirthday(birthday: unknown): Row {
  const age = ageFromBirthday(birthday)
  return age === undefined ? {} : { age: String(age) }
}
