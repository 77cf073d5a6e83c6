/* The rows beside a map, page by page. Of several questions only the last one's answer counts. */
import { shallowReactive } from 'vue'
import type { Row } from '@/platform/types'

export interface Answer {
  rows: Row[]
  total: number
  /** Nothing follows, however many came. */
  whole?: boolean
}
export interface MapRows {
  readonly rows: Row[]
  readonly total: number
  readonly state: 'idle' | 'loading' | 'more' | 'end' | 'failed'
  /** Page 1 anew. Rows of the same question stay when no answer comes. */
  reload(sameQuestion?: boolean): Promise<void>
  /** The page after the last one that arrived; after a failure that page again. */
  next(): Promise<void>
  clear(): void
}

/** `arrived` hears each page with the place of its first row in the list. */
export function mapRows<A extends Answer>(
  size: number,
  /** Undefined: refused, or no answer. */
  ask: (page: number) => Promise<A | undefined>,
  arrived: (answer: A, from: number) => void,
): MapRows {
  let turn = 0
  let loaded = 0
  const list = shallowReactive({
    rows: [] as Row[],
    total: 0,
    state: 'idle' as MapRows['state'],

    async load(page: number, keep = false) {
      const mine = ++turn
      list.state = 'loading'
      const answer = await ask(page).catch(() => undefined)
      if (mine !== turn) return
      if (!answer) {
        if (page === 1 && !keep) list.rows = []
        list.state = 'failed'
        return
      }
      const from = page === 1 ? 0 : list.rows.length
      loaded = page
      list.total = answer.total
      list.rows = [...list.rows.slice(0, from), ...answer.rows]
      list.state = answer.whole || answer.rows.length < size ? 'end' : 'more'
      arrived(answer, from)
    },
    reload(sameQuestion?: boolean) {
      loaded = 0
      return list.load(1, sameQuestion)
    },
    next: () => list.load(loaded + 1, loaded === 0),
    /** An answer that is still on its way is dropped. */
    clear() {
      turn++
      loaded = 0
      Object.assign(list, { rows: [], total: 0, state: 'idle' })
    },
  })
  return list
}
