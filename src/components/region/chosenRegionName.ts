import type { RegionChoice } from './pickerAddress.vue'

/** Returns the joined names of a chosen region. A city that also stands for its county is named once. */
export const chosenRegionName = ({ province, city, area, town }: RegionChoice): string =>
  [...new Set([province, city, area, town])].map((division) => division?.F_AreaName ?? '').join('')
