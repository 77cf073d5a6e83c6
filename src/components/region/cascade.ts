import { reactive, shallowReactive } from 'vue'
import type { Division, DivisionSource } from '@/common/types'
import { TOWN_LEVEL } from '@/core/regionCodes'

export interface RegionLevel {
  options: Division[]
  chosen: Division | undefined
  state: 'idle' | 'loading' | 'failed'
}

export interface Cascade {
  readonly levels: readonly RegionLevel[]
  /** Loads the top level and clears the choice. */
  start(): Promise<void>
  /** Sets or clears the choice of a level. Empties all levels below, then loads the next level for the new choice. */
  choose(level: number, division: Division | undefined): Promise<void>
  /** Repeats the request of the level that failed. */
  retry(): Promise<void>
}

/**
 * Creates the levels of a region choice, from the province down to the town. Each level offers the divisions within the
 * choice of the level above. `autoChoose`: whether each level chooses a division as soon as it is loaded, because a
 * wheel always shows one division. The level then chooses the division that contains `homeCode`, or else its first
 * division.
 */
export function createCascade(source: () => DivisionSource, depth: number, autoChoose = false, homeCode = ''): Cascade {
  const containsHome = ({ code }: Division) => homeCode !== '' && homeCode.startsWith(code.replace(/(00)+$/, ''))
  const levels = Array.from({ length: depth }, () =>
    shallowReactive<RegionLevel>({ options: [], chosen: undefined, state: 'idle' }),
  )
  let lastRequest: AbortController | undefined

  function clearFrom(level: number) {
    lastRequest?.abort()
    for (const below of levels.slice(level)) Object.assign(below, { options: [], chosen: undefined, state: 'idle' })
  }

  async function load(level: number, parentId: string) {
    const request = (lastRequest = new AbortController())
    levels[level].state = 'loading'
    const options = await source()
      .children(parentId, request.signal)
      .catch(() => undefined)
    if (request.signal.aborted) return
    Object.assign(levels[level], { options: [], state: options ? 'idle' : 'failed' })
    // A city without counties, such as 东莞, has its towns directly below it.
    const levelOfOptions = options?.[0]?.isTown ? TOWN_LEVEL : level
    if (!options?.length || levelOfOptions >= depth) return
    levels[levelOfOptions].options = options
    const home = options.find(({ code }) => code === homeCode) ?? options.find(containsHome)
    if (autoChoose) await choose(levelOfOptions, home ?? options[0])
  }

  async function choose(level: number, division: Division | undefined) {
    clearFrom(level + 1)
    levels[level].chosen = division
    if (division && level + 1 < depth) await load(level + 1, division.id)
  }

  return reactive({
    levels,
    async start() {
      clearFrom(0)
      await load(0, '')
    },
    choose,
    async retry() {
      const level = levels.findIndex((l) => l.state === 'failed')
      if (level >= 0) await load(level, level ? levels[level - 1].chosen!.id : '')
    },
  })
}
