import { reactive, shallowReactive } from 'vue'
import type { Division, Divisions } from '@/common/types'

export interface Level {
  options: Division[]
  chosen: Division | undefined
  state: 'idle' | 'loading' | 'failed'
}

export interface Cascade {
  readonly levels: readonly Level[]
  /** Loads the top level; what is chosen is chosen no longer. */
  start(): Promise<void>
  /** A new choice, or none, empties every level below it. */
  choose(level: number, division: Division | undefined): Promise<void>
  /** Asks again where a level failed. */
  retry(): Promise<void>
  /** Nothing is on its way: the choices belong together. */
  readonly settled: boolean
}

/**
 * Provinces down to towns. Each level always holds children of what is chosen above it: replies to an earlier choice
 * are dropped. With `first` each arriving level chooses an entry, as wheels do: the one that `home`, a division's code,
 * lies in, or else its first.
 */
export function createCascade(source: () => Divisions, depth: number, first = false, home = ''): Cascade {
  const holdsHome = ({ code }: Division) => home !== '' && home.startsWith(code.replace(/(00)+$/, ''))
  const levels = Array.from({ length: depth }, () =>
    shallowReactive<Level>({ options: [], chosen: undefined, state: 'idle' }),
  )
  let asking: AbortController | undefined

  function clearFrom(level: number) {
    asking?.abort()
    for (const below of levels.slice(level)) Object.assign(below, { options: [], chosen: undefined, state: 'idle' })
  }

  async function load(level: number, of: string) {
    const ask = (asking = new AbortController())
    levels[level].state = 'loading'
    const options = await source()
      .children(of, ask.signal)
      .catch(() => undefined)
    if (ask.signal.aborted) return
    Object.assign(levels[level], { options: options ?? [], state: options ? 'idle' : 'failed' })
    if (first && options?.length)
      await choose(level, options.find(({ code }) => code === home) ?? options.find(holdsHome) ?? options[0])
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
    get settled() {
      return levels.every((l) => l.state === 'idle')
    },
  })
}
