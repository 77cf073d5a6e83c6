/* State of the selects for province, city, county and town. */
import { watch } from 'vue'
import type { Divisions } from '@/common/types'
import { createCascade } from '@/components/region/cascade'
import type { Option } from '@/core/options'

export interface LevelChoice {
  code: string
  name: string
}

/**
 * `onChange` is called for each level whose choice changed, from the top down. If a choice was lost, its code is ''.
 */
export function useLevels(
  source: () => Divisions,
  depth: 3 | 4,
  onChange?: (choice: LevelChoice, level: number) => void,
) {
  const cascade = createCascade(source, depth)
  const reportedCodes = cascade.levels.map(() => '')
  watch(
    () => cascade.levels.map(({ chosen }) => chosen?.code ?? ''),
    (codes) =>
      codes.forEach((code, level) => {
        if (code === reportedCodes[level]) return
        reportedCodes[level] = code
        onChange?.({ code, name: cascade.levels[level]!.chosen?.name ?? '' }, level)
      }),
  )
  return {
    cascade,
    /** Options of a select. `none` adds an empty option. */
    options(level: number, none?: boolean): Option[] {
      const options = cascade.levels[level]!.options.map(({ code, name }) => ({ key: code, value: name }))
      return none && options.length ? [{ key: '', value: '请选择' }, ...options] : options
    },
    code: (level: number) => cascade.levels[level]!.chosen?.code ?? '',
    name: (level: number) => cascade.levels[level]!.chosen?.name ?? '',
    choose: (level: number, code: string) =>
      cascade.choose(
        level,
        cascade.levels[level]!.options.find((one) => one.code === code),
      ),
    /** Selects the first option of each of the top `levels` levels, where the user has only one. */
    async selectOnlyOptions(levels: number) {
      for (let level = 0; level < levels; level++) {
        if (cascade.levels[level]!.chosen) continue
        const [onlyOption] = cascade.levels[level]!.options
        if (!onlyOption) return
        await cascade.choose(level, onlyOption)
      }
    },
  }
}
export type Levels = ReturnType<typeof useLevels>
