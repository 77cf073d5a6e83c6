/* State of the selects for province, city, county and town. */
import { watch } from 'vue'
import type { DivisionSource } from '@/common/types'
import { createCascade } from '@/components/region/cascade'
import type { Option } from '@/core/options'

export interface LevelChoice {
  code: string
  name: string
}

/**
 * Creates the state of the selects. `onChange` is called for each level whose choice changed, beginning with the
 * highest level. The code is '' if the level has no choice any more.
 */
export function useLevels(
  source: () => DivisionSource,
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
    /** Returns the options of a select. `none` adds an empty option. */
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
    /** Selects the first option at each of the highest `levels` levels, where the user has no other choice. */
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
