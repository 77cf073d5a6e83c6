import { computed, ref } from 'vue'
import { mapview } from '@/common/script/mapview'
import type { Division, Divisions } from '@/common/types'
import { createCascade } from '@/components/region/cascade'
import { homeRegion } from '@/core/fieldMap'

const NONE = '行政区划'
const NOBODY = ['', '', '']

/**
 * Province, city and county of the list. The wheels start at the person's own division, which chooses nothing yet; a
 * turn of a wheel chooses what they then show. `failed` is told when a level did not come.
 */
export function useDistricts(xzqhcode: string, failed: () => void) {
  const source: Divisions = {
    async children(of, signal) {
      const reply = await mapview.getDistrict(of || '0')
      if (reply?.Success && Array.isArray(reply.Result))
        return reply.Result.map((raw) => ({ id: raw.F_AreaCode, code: raw.F_AreaCode, name: raw.F_AreaName, raw }))
      if (!signal.aborted) failed()
      return undefined
    },
  }
  const wheels = createCascade(() => source, 3)
  const own = Object.values(homeRegion(xzqhcode)).filter(Boolean)
  const chosen = ref<(Division | undefined)[]>([])
  let turned = 0

  async function start() {
    const mine = ++turned
    chosen.value = []
    await wheels.start()
    for (const [level, code] of own.entries()) {
      const division = wheels.levels[level]!.options.find((d) => d.code === code)
      if (mine !== turned || !division) return
      await wheels.choose(level, division)
    }
  }

  return {
    label: computed(() => chosen.value.findLast(Boolean)?.name ?? NONE),
    /** Codes from the province down; '' where nothing is chosen. */
    codes: computed(() => NOBODY.map((none, level) => chosen.value[level]?.code ?? none)),
    columns: computed(() =>
      wheels.levels.map(({ options }) => [
        { text: '全部', value: '' },
        ...options.map(({ name, code }) => ({ text: name, value: code })),
      ]),
    ),
    shown: computed(() => wheels.levels.map((level) => level.chosen?.code ?? '')),
    start,
    /** Asks again for a level that did not come. */
    retry: wheels.retry,
    turn(level: number, code: string) {
      const division = wheels.levels[level]!.options.find((d) => d.code === code)
      // A wheel above has turned as well: this one has other rows now.
      if (code && !division) return
      turned++
      void wheels.choose(level, division)
      chosen.value = wheels.levels.map((l) => l.chosen)
    },
  }
}
