import type { Query } from '../types'

/** A page as the browser's history stores it, to restore the page after a reload. */
export interface StoredPage {
  id: number
  route: string
  query: Query
}
/** What the browser stores with an entry of its history. Earlier builds have stored the same: keep these names. */
interface EntryState {
  /** Position of the entry. */
  at: number
  /** The pages up to the page of this entry. */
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
  /** Position of the entry that the browser shows. During a move, the position before the move. */
  let currentPosition = 0
  /**
   * `moveTimer` runs while the browser moves to another entry: the event `popstate` tells later that it has arrived.
   * Together with `isLeaving`, it decides what this event means:
   *
   * | `moveTimer` | `isLeaving` | what happens                                | `popstate`                           |
   * | ----------- | ----------- | ------------------------------------------- | ------------------------------------ |
   * | not set     | `false`     | nothing                                     | the user has pressed back or forward |
   * | set         | `false`     | `followStack` moves to an entry             | `followStack` makes the next change  |
   * | set         | `true`      | `leaveApp` moves to position 0              | `leaveApp` goes one step further     |
   * | not set     | `true`      | the app closes, or waits for a second press | the user has pressed forward         |
   */
  let moveTimer: ReturnType<typeof setTimeout> | undefined
  let isLeaving = false
  /** Positions whose history entry has an outdated query. Each entry is rewritten when the browser shows it. */
  const outdated = new Set<number>()

  const baseAddress = () => location.pathname + location.search
  function write(how: 'pushState' | 'replaceState', position: number) {
    const stack = o.stack().slice(0, position)
    const { id, route } = stack[position - 1]!
    history[how]({ at: position, stack } satisfies EntryState, '', `${baseAddress()}#/${route}`)
    knownIds = [...knownIds.slice(0, position), id]
    currentPosition = position
    outdated.delete(position)
  }
  function go(to: number) {
    // Browsers keep only fifty entries. If the browser has deleted this entry, no event arrives, so continue after a
    // second.
    moveTimer = setTimeout(() => {
      moveTimer = undefined
      currentPosition = to
      followStack()
    }, 1000)
    history.go(to - currentPosition)
  }

  function followStack() {
    if (moveTimer || isLeaving) return
    const wantedIds = [0, ...o.stack().map((page) => page.id)]
    let firstDifferent = 1
    while (firstDifferent < wantedIds.length && wantedIds[firstDifferent] === knownIds[firstDifferent]) firstDifferent++
    if (firstDifferent === wantedIds.length) {
      // Every page has its entry. Show the entry of the top page.
      if (currentPosition !== firstDifferent - 1) go(firstDifferent - 1)
      else if (outdated.has(currentPosition)) write('replaceState', currentPosition)
    } else if (firstDifferent <= currentPosition) {
      // The entry belongs to another page, which was closed. Go there and overwrite it.
      if (currentPosition !== firstDifferent) return go(firstDifferent)
      write('replaceState', firstDifferent)
      followStack()
    } else {
      // The page has no entry yet. Add it after the entry of the page below. The browser then deletes all entries that
      // followed there: they belong to closed pages.
      if (currentPosition !== firstDifferent - 1) return go(firstDifferent - 1)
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
    if (currentPosition > 0) go(0)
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
    const state = history.state as EntryState | null
    if (typeof state?.at !== 'number') {
      // The browser has added an entry for the typed address. -1 is the id of no page, so `followStack` overwrites it.
      knownIds = [...knownIds.slice(0, ++currentPosition), -1]
      o.onAddress(location.hash.slice(1))
      return followStack()
    }
    const isBack = state.at < currentPosition
    currentPosition = state.at
    knownIds[currentPosition] = state.stack[currentPosition - 1]?.id ?? 0
    if (moveTimer) {
      clearTimeout(moveTimer)
      moveTimer = undefined
      if (isLeaving) return leaveApp()
    } else if (isBack) o.onBack()
    // If a page has refused the back press, this moves forward to its entry again.
    followStack()
  })
  // Stop leaving the app if the user returns from another site while the app is still in memory.
  window.addEventListener('pageshow', (e) => e.persisted && stopLeaving())

  return {
    followStack,
    /** Call this when the stored query of the page at this position has changed. */
    updateQueryAt(position: number) {
      // The entries of the pages above contain the query, too.
      for (let n = position; n <= currentPosition; n++) outdated.add(n)
      followStack()
    },
    leaveApp,
    /** Returns the pages from before a reload; `undefined` on a fresh start. */
    restore(): StoredPage[] | undefined {
      const state = history.state as EntryState | null
      if (!state?.at) {
        history.replaceState({ at: 0, stack: [] } satisfies EntryState, '', baseAddress())
        return undefined
      }
      currentPosition = state.at
      knownIds = [0, ...state.stack.map((page) => page.id)]
      return state.stack
    },
  }
}
