import type { Query } from '../types'

/** A page as the browser's history stores it, to restore the page after a reload. */
export interface StoredPage {
  id: number
  route: string
  query: Query
}
interface State {
  at: number
  stack: StoredPage[]
}

/**
 * Makes the browser's history follow the page stack. Each page has one history entry, which contains the stack up to
 * that page. One more entry lies below the first page, so that the app notices a back press on that page. The stack
 * changes immediately, but the history changes asynchronously: `followStack` compares the two and makes the next
 * change.
 */
export function syncHistory(o: {
  stack: () => StoredPage[]
  /** Called when the user presses back. */
  onBack: () => void
  /** Called when the user types another address while the app is running. */
  onAddress: (address: string) => void
  /**
   * Called when the app can't close itself because it is the first entry of the history. A second back press within
   * three seconds closes the app.
   */
  onCannotLeave: () => void
}) {
  /** Page ids by position in the history, as far as they are known. Position 0 is the entry below the first page. */
  let knownIds = [0]
  let current = 0
  let moveTimer: ReturnType<typeof setTimeout> | undefined
  let isLeaving = false
  /** Positions whose history entry has an outdated query. Each entry is rewritten when it becomes the current entry. */
  const outdated = new Set<number>()

  const baseAddress = () => location.pathname + location.search
  function write(how: 'pushState' | 'replaceState', position: number) {
    const stack = o.stack().slice(0, position)
    const { id, route } = stack[position - 1]!
    history[how]({ at: position, stack } satisfies State, '', `${baseAddress()}#/${route}`)
    knownIds = [...knownIds.slice(0, position), id]
    current = position
    outdated.delete(position)
  }
  function go(to: number) {
    // Browsers keep only fifty entries. If the browser has deleted this entry, no event arrives, so continue after a
    // second.
    moveTimer = setTimeout(() => {
      moveTimer = undefined
      current = to
      followStack()
    }, 1000)
    history.go(to - current)
  }

  function followStack() {
    if (moveTimer || isLeaving) return
    const wantedIds = [0, ...o.stack().map((page) => page.id)]
    let firstDifferent = 1
    while (firstDifferent < wantedIds.length && wantedIds[firstDifferent] === knownIds[firstDifferent]) firstDifferent++
    if (firstDifferent === wantedIds.length) {
      if (current !== firstDifferent - 1) go(firstDifferent - 1)
      else if (outdated.has(current)) write('replaceState', current)
    } else if (firstDifferent <= current) {
      if (current !== firstDifferent) return go(firstDifferent)
      write('replaceState', firstDifferent)
      followStack()
    } else {
      if (current !== firstDifferent - 1) return go(firstDifferent - 1)
      write('pushState', firstDifferent)
      followStack()
    }
  }

  function stopLeaving() {
    if (!isLeaving) return
    isLeaving = false
    followStack()
  }
  /** Leaves the app: goes back to the entry below the first page, then one step further. */
  function leaveApp() {
    isLeaving = true
    if (current > 0) go(0)
    else {
      history.go(-1)
      setTimeout(() => {
        if (!isLeaving) return
        o.onCannotLeave()
        addEventListener('pointerdown', stopLeaving, { once: true })
        setTimeout(stopLeaving, 3000)
      }, 300)
    }
  }

  addEventListener('popstate', () => {
    const state = history.state as State | null
    if (typeof state?.at !== 'number') {
      knownIds = [...knownIds.slice(0, ++current), -1]
      o.onAddress(location.hash.slice(1))
      return followStack()
    }
    const back = state.at < current
    current = state.at
    knownIds[current] = state.stack[current - 1]?.id ?? 0
    if (moveTimer) {
      clearTimeout(moveTimer)
      moveTimer = undefined
      if (isLeaving) return leaveApp()
    } else if (back) o.onBack()
    followStack()
  })
  // Stop leaving the app if the user returns from another site while the app is still in memory.
  window.addEventListener('pageshow', (e) => e.persisted && stopLeaving())

  return {
    followStack,
    /** Call this when the stored query of the page at this position has changed. */
    updateQueryAt(position: number) {
      for (let n = position; n <= current; n++) outdated.add(n)
      followStack()
    },
    leaveApp,
    /** Returns the pages from before a reload; `undefined` on a fresh start. */
    restore(): StoredPage[] | undefined {
      const state = history.state as State | null
      if (!state?.at) {
        history.replaceState({ at: 0, stack: [] } satisfies State, '', baseAddress())
        return undefined
      }
      current = state.at
      knownIds = [0, ...state.stack.map((page) => page.id)]
      return state.stack
    },
  }
}
