import { computed, ref } from 'vue'
import { mapview } from '@/common/script/mapview'
import type { Division, DivisionSource } from '@/common/types'
import { createCascade } from '@/components/region/cascade'
import { splitRegionCode } from '@/core/mapSymbols'
import { isTownCode } from '@/core/regionCodes'

const NONE = '行政区划'
const EMPTY_CODES = ['', '', '']

/**
 * Region filter of the list: province, city and county. The picker starts at the user's own region, but the list is not
 * filtered yet. As soon as the user turns a column, the list is filtered by the region that the picker shows. `failed`
 * is called when a level could not be loaded.
 */
export function useRegionFilter(xzqhcode: string, failed: () => void) {
  const source: DivisionSource = {
    async children(of, signal) {
      const reply = await mapview.getDistrict(of || '0')
      if (reply?.Success && Array.isArray(reply.Result))
        return reply.Result.map((raw) => {
          const { F_AreaCode: code, F_AreaName: name } = raw
          return { id: code, code, name, isTown: isTownCode(code), raw }
        })
      if (!signal.aborted) failed()
      return undefined
    },
  }
  const wheels = createCascade(() => source, 3)
  const ownRegions = Object.values(splitRegionCode(xzqhcode)).filter(Boolean)
  const chosen = ref<(Division | undefined)[]>([])
  let latestRequest = 0

  async function start() {
    const request = ++latestRequest
    chosen.value = []
    await wheels.start()
    for (const [level, code] of ownRegions.entries()) {
      const division = wheels.levels[level]!.options.find((d) => d.code === code)
      if (request !== latestRequest || !division) return
      await wheels.choose(level, division)
    }
  }

  return {
    label: computed(() => chosen.value.findLast(Boolean)?.name ?? NONE),
    /** Codes of province, city and county. '': nothing is chosen. */
    codes: computed(() => EMPTY_CODES.map((none, level) => chosen.value[level]?.code ?? none)),
    columns: computed(() =>
      wheels.levels.map(({ options }) => [
        { text: '全部', value: '' },
        ...options.map(({ name, code }) => ({ text: name, value: code })),
      ]),
    ),
    shown: computed(() => wheels.levels.map((level) => level.chosen?.code ?? '')),
    start,
    /** Repeats the request of the level that could not be loaded. */
    retry: wheels.retry,
    turn(level: number, code: string) {
      const division = wheels.levels[level]!.options.find((d) => d.code === code)
      // Ignore the choice if a higher level has changed as well: this column then has other regions by now.
      if (code && !division) return
      latestRequest++
      void wheels.choose(level, division)
      chosen.value = wheels.levels.map((l) => l.chosen)
    },
  }
}
