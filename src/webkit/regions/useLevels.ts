/* A cascade as rows of selects: province, city, county, town. */
import { watch } from 'vue'
import type { Divisions } from '@/common/types'
import { createCascade } from '@/components/region/cascade'
import type { Option } from '@/core/options'

export interface Told {
  code: string
  name: string
}

/** `tell` hears every change of a choice, whoever made it, from the top down; a lost choice has an empty code. */
export function useLevels(source: () => Divisions, depth: 3 | 4, tell?: (choice: Told, level: number) => void) {
  const cascade = createCascade(source, depth)
  const told = cascade.levels.map(() => '')
  watch(
    () => cascade.levels.map(({ chosen }) => chosen?.code ?? ''),
    (codes) =>
      codes.forEach((code, level) => {
        if (code === told[level]) return
        told[level] = code
        tell?.({ code, name: cascade.levels[level]!.chosen?.name ?? '' }, level)
      }),
  )
  return {
    cascade,
    /** For a select; with `none` the choice can be taken back. */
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
    /** Chooses down to this level what is the only choice there. */
    async fix(levels: number) {
      for (let level = 0; level < levels; level++) {
        if (cascade.levels[level]!.chosen) continue
        const [own] = cascade.levels[level]!.options
        if (!own) return
        await cascade.choose(level, own)
      }
    },
  }
}
export type Levels = ReturnType<typeof useLevels>
