/* Region filters of the lists beside a map. Each choice loads the options of the next level. */
import { reactive } from 'vue'
import type { MapOption } from '@/core/mapSymbols'
import { isTownCode, TOWN_LEVEL } from '@/core/regionCodes'
import type { createWebRequests } from '../web/requests'
import { toServerUrl } from '../web/settings'
import { XZQHTitle } from '../web/texts'

export type RegionField = 'province' | 'city' | 'county' | 'town'
export const REGION_FIELDS: RegionField[] = ['province', 'city', 'county', 'town']
/** Loads the regions directly below `parent`, such as the cities of a province. `undefined`: loading failed. */
export type LoadRegions = (parent: string) => Promise<MapOption[] | undefined>

export const createRegionLoader =
  ({ getPostData }: Pick<ReturnType<typeof createWebRequests>, 'getPostData'>): LoadRegions =>
  async (parent) => {
    const url = toServerUrl('/api/AdministrativeApi/GetAllByParentCodesExtWithAuth')
    const areas = await getPostData<{ F_AreaCode: string; F_AreaName: string }[]>(url, JSON.stringify([parent]), [])
    if (!Array.isArray(areas)) return undefined
    return areas.map(({ F_AreaCode, F_AreaName }) => ({ name: F_AreaName, value: F_AreaCode }))
  }

export function createRegionLevels(filterValues: Record<string, string>, depth: number, loadRegions: LoadRegions) {
  const levels = reactive(
    REGION_FIELDS.slice(0, depth).map((field, i) => ({
      field,
      title: XZQHTitle(i)!,
      options: [] as MapOption[],
      failed: false,
    })),
  )

  async function fill(level: number) {
    const current = levels[level]!
    current.failed = false
    const parent = level ? filterValues[levels[level - 1]!.field]! : '0'
    const options = parent ? await loadRegions(parent) : []
    // Ignore this result if the user has chosen another parent region meanwhile.
    if (level && parent !== filterValues[levels[level - 1]!.field]) return
    // A city without counties, such as 东莞, has its towns directly below it.
    const levelOfOptions = options?.[0] && isTownCode(options[0].value) ? levels[TOWN_LEVEL] : current
    if (options && levelOfOptions) levelOfOptions.options = options
    current.failed = !options && !current.options.length
  }
  const clearLevels = (level: number) => {
    for (const lower of levels.slice(level)) Object.assign(lower, { options: [], failed: false })
  }

  return {
    levels,
    /** Loads the options of the top level, and of each level whose parent region is already chosen. */
    start: () => Promise.all(levels.map((_, level) => fill(level))),
    async choose(level: number, code: string) {
      if (filterValues[levels[level]!.field] === code) return
      filterValues[levels[level]!.field] = code
      clearLevels(level + 1)
      for (const lower of levels.slice(level + 1)) filterValues[lower.field] = ''
      if (level + 1 < depth) await fill(level + 1)
    },
    clear() {
      for (const { field } of levels) filterValues[field] = ''
      clearLevels(1)
    },
    /** Loads the options again for each level where loading failed. */
    retry: () => Promise.all(levels.map(({ failed }, level) => failed && fill(level))),
  }
}
export type RegionLevels = ReturnType<typeof createRegionLevels>
