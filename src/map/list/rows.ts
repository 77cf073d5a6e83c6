/* The rows beside a map, page by page. Of several questions only the last one's answer counts. */
import { shallowReactive } from 'vue'
import type { Row } from '@/platform/types'

export interface Answer {
  rows: Row[]
  total: number
  /** True when this was the last page, even if it is a full one. */
  whole?: boolean
}
export interface MapRows {
  readonly rows: Row[]
  readonly total: number
  readonly state: 'idle' | 'loading' | 'more' | 'end' | 'failed'
  /** Anew from page 1. The same question brings as many rows as stand there, which stay until all have come. */
  reload(sameQuestion?: boolean): Promise<void>
  /** The page after the last one that arrived; after a failure that page again. */
  next(): Promise<void>
  clear(): void
}

/** `arrived` hears what came with the place of its first row in the list, and whether they take the place of their like. */
export function mapRows<A extends Answer>(
  size: number,
  /** Undefined: refused, or no answer. */
  ask: (page: number) => Promise<A | undefined>,
  arrived: (answer: A, from: number, again: boolean) => void,
): MapRows {
  let turn = 0
  let loaded = 0
  const isLast = (answer: A) => answer.whole || answer.rows.length < size
  const list = shallowReactive({
    rows: [] as Row[],
    total: 0,
    state: 'idle' as MapRows['state'],

    async load(page: number, keep = false) {
      const mine = ++turn
      list.state = 'loading'
      const from = page === 1 ? 0 : list.rows.length
      const wanted = keep ? list.rows.length : 0
      const rows: Row[] = []
      let answer: A | undefined
      do {
        answer = await ask(page).catch(() => undefined)
        if (mine !== turn) return
        if (!answer) {
          if (page === 1 && !keep) list.rows = []
          list.state = 'failed'
          return
        }
        rows.push(...answer.rows)
        page++
      } while (rows.length < wanted && !isLast(answer))
      loaded = page - 1
      list.total = answer.total
      list.rows = [...list.rows.slice(0, from), ...rows]
      list.state = isLast(answer) ? 'end' : 'more'
      arrived({ ...answer, rows }, from, wanted > 0)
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
