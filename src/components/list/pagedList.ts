import { reactive, shallowReactive, toRaw } from 'vue'
import { util } from '@/common/script/util'
import type { ListSource, PagedList } from '@/common/types'

export interface List<Q, T> extends PagedList<Q, T> {
  /** Counts the restarts: whoever draws the list goes to its top when this changes. */
  readonly generation: number
  /** Reads again what is there, which stays in its place. What is `gone` is so at once, not only when that has come. */
  refresh(gone?: T): Promise<void>
}

/** Keyboards and copied names leave blanks that no record has. */
const trimmed = <Q extends object>(filter: Q) =>
  Object.fromEntries(
    Object.entries(filter).map(([field, value]) => [field, typeof value === 'string' ? value.trim() : value]),
  ) as Q

/** The engine of every list, without a page around it. */
export function createPagedList<Q extends object, T>(source: ListSource<Q, T>, filter: Q): List<Q, T> {
  const whole = source.size === 'whole'
  const size = source.size === 'whole' ? 0 : (source.size ?? 10)
  let loaded = 0
  let asked: Q
  /** Of two loads only the later one counts. */
  let turn = 0
  /** Rows are there that have to be read again. */
  let old = false

  const list = shallowReactive({
    rows: reactive<unknown[]>([]) as T[],
    total: 0,
    state: 'loading' as PagedList<Q, T>['state'],
    refusal: '',
    filter: reactive(filter) as Q,
    generation: 0,

    async restart() {
      list.generation++
      loaded = 0
      old = false
      // What is typed later belongs to the next search, not to the next page of this one.
      asked = trimmed(util.deepCopy(toRaw(list.filter)))
      if (!source.keepRows) list.rows = reactive<unknown[]>([]) as T[]
      await load()
    },

    async next() {
      if (list.generation && (list.state === 'more' || list.state === 'failed')) await load()
    },

    async refresh(gone?: T) {
      // It may have been read again since it was tapped.
      const at = gone ? list.rows.findIndex((row) => JSON.stringify(row) === JSON.stringify(gone)) : -1
      if (at >= 0) list.rows.splice(at, 1)
      if (!loaded) return list.restart()
      old = true
      await load()
    },
  })

  async function load(): Promise<void> {
    const mine = ++turn
    // What took several pages comes back as one.
    const pages = old ? loaded : 1
    const page = old ? 1 : loaded + 1
    list.state = 'loading'
    let reply: Awaited<ReturnType<typeof source.load>>
    let rows: T[] | undefined
    try {
      reply = await source.load({ page, size: size * pages, filter: asked })
      // Some servers have nothing in place of an empty list.
      if (reply?.refused === undefined) rows = reply && [...(reply.rows ?? [])]
    } catch (error) {
      // A list that neither ends nor fails would ask again for ever.
      util.error(error)
    }
    if (mine !== turn) return
    list.refusal = reply?.refused ?? ''
    if (!reply || !rows) {
      list.state = 'failed'
      return
    }
    loaded = old ? pages : page
    old = false
    if (page === 1) list.rows = reactive<unknown[]>(rows) as T[]
    else list.rows.push(...rows)
    list.total = Number(reply.total) || 0
    const shown = source.totalCounts === 'pages' ? loaded : list.rows.length
    list.state = whole || rows.length < size * pages || (list.total && shown >= list.total) ? 'end' : 'more'
  }

  return list
}
