import type { Query } from '../types'

/** What the browser keeps of a page. */
export interface Kept {
  id: number
  route: string
  query: Query
}
interface State {
  at: number
  stack: Kept[]
}

/**
 * Makes the browser's history follow the page stack: one entry a page, each with the whole stack up to it, above one
 * bare entry that lies under the first page so that a back press there can still be answered.
 * The stack changes at once, the history moves in its own time: `follow` compares the two and takes the next step.
 */
export function keepHistory(o: {
  stack: () => Kept[]
  /** The person pressed back. */
  pressed: () => void
  /** Somebody typed an address into the running app. */
  typed: (address: string) => void
  /** Leaving was asked for, but there is nothing to go back to: the next press closes the app. */
  staying: () => void
}) {
  /** Page ids by position, as far as known; 0 lies under the first page. */
  let chain = [0]
  let at = 0
  let moving: ReturnType<typeof setTimeout> | undefined
  let leaving = false
  /** Positions whose entries keep an older query of some page. They are written anew when it is their turn. */
  const outdated = new Set<number>()

  const bare = () => location.pathname + location.search
  function write(how: 'pushState' | 'replaceState', position: number) {
    const stack = o.stack().slice(0, position)
    const { id, route } = stack[position - 1]!
    history[how]({ at: position, stack } satisfies State, '', `${bare()}#/${route}`)
    chain = [...chain.slice(0, position), id]
    at = position
    outdated.delete(position)
  }
  function go(to: number) {
    // Entries can be gone (browsers keep fifty): then no event comes, and the history is taken as it is.
    moving = setTimeout(() => {
      moving = undefined
      at = to
      follow()
    }, 1000)
    history.go(to - at)
  }

  function follow() {
    if (moving || leaving) return
    const wanted = [0, ...o.stack().map((page) => page.id)]
    let same = 1
    while (same < wanted.length && wanted[same] === chain[same]) same++
    if (same === wanted.length) {
      if (at !== same - 1) go(same - 1)
      else if (outdated.has(at)) write('replaceState', at)
    } else if (same <= at) {
      if (at !== same) return go(same)
      write('replaceState', same)
      follow()
    } else {
      if (at !== same - 1) return go(same - 1)
      write('pushState', same)
      follow()
    }
  }

  function stay() {
    if (!leaving) return
    leaving = false
    follow()
  }
  /** Out of the app: under the first page, then one further. */
  function leave() {
    leaving = true
    if (at > 0) go(0)
    else {
      history.go(-1)
      setTimeout(() => {
        if (!leaving) return
        o.staying()
        addEventListener('pointerdown', stay, { once: true })
        setTimeout(stay, 3000)
      }, 300)
    }
  }

  addEventListener('popstate', () => {
    const state = history.state as State | null
    if (typeof state?.at !== 'number') {
      chain = [...chain.slice(0, ++at), -1]
      o.typed(location.hash.slice(1))
      return follow()
    }
    const back = state.at < at
    at = state.at
    chain[at] = state.stack[at - 1]?.id ?? 0
    if (moving) {
      clearTimeout(moving)
      moving = undefined
      if (leaving) return leave()
    } else if (back) o.pressed()
    follow()
  })
  // Back from where leaving led to, with the app still in memory.
  window.addEventListener('pageshow', (e) => e.persisted && stay())

  return {
    follow,
    /** What is kept of the page at this position is another now. */
    changed(position: number) {
      for (let n = position; n <= at; n++) outdated.add(n)
      follow()
    },
    leave,
    /** The stack before a reload; undefined on a fresh start. */
    restore(): Kept[] | undefined {
      const state = history.state as State | null
      if (!state?.at) {
        history.replaceState({ at: 0, stack: [] } satisfies State, '', bare())
        return undefined
      }
      at = state.at
      chain = [0, ...state.stack.map((page) => page.id)]
      return state.stack
    },
  }
}
