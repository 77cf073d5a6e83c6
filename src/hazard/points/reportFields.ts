/* Fields that a report of a disaster or a danger takes from its hazard point. */
import { readNonZeroPosition, splitRegionCode } from '@/core/mapSymbols'
import type { HazardPoint } from '@/core/records'
import type { Row } from '@/platform/types'

/**
 * Returns the region of a hazard point. The map of an office lists only the reports of its own province, city or county.
 * Some lists name only the county of a point, so the other codes follow from the county, or from the point's own code.
 */
export function regionOfPoint(point: Row): Row {
  const { province, city, county } = splitRegionCode(String(point.COUNTY || point.UNIFIEDCODE || '').slice(0, 6))
  const codes = { PROVINCE: province, CITY: city, COUNTY: county, TOWN: '' }
  return Object.fromEntries(
    Object.entries(codes).flatMap(([level, code]) => [
      [level, point[level] || code],
      [`${level}NAME`, point[`${level}NAME`] ?? ''],
    ]),
  )
}

/** Returns the county of a hazard point as the region of a report. A city without counties stands for its county. */
export function countyOfPoint(point: Row): Row {
  const level = point.COUNTY || point.COUNTYNAME ? 'COUNTY' : 'CITY'
  const region = regionOfPoint(point)
  return { XZQH: region[level] || region.CITY, XZQHNAME: point[`${level}NAME`] ?? '' }
}

/** Returns the position and the address of a hazard point. */
export function placeOfPoint(point: HazardPoint): Row {
  const [LONGITUDE, LATITUDE] = readNonZeroPosition(point.LONGITUDE, point.LATITUDE) ?? []
  return { HAPPENPLACE: point.LOCATION ?? '', LONGITUDE, LATITUDE }
}
