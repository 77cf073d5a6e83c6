/* What is typed into a page outlives it, when the phone closes the app. Forms have drafts: record/form/draft.ts. */
import { onScopeDispose, watch } from 'vue'
import { keepWriting, kept } from '@/platform/kept'
import { usePage } from '@/platform/pages'
import type { Page, PageRef, Route, Row } from '@/platform/types'
import { account, isCovered } from './cutOff'
import { keepHere, TYPED } from './halfDone'
import { isOutside } from './outside'
import { parseResult } from './request'

/** Another app comes to the front, a camera or an SMS: the phone may throw this one away at any time from here on. */
export function whenHidden(f: () => void): void {
  const changed = () => document.visibilityState === 'hidden' && f()
  document.addEventListener('visibilitychange', changed)
  onScopeDispose(() => document.removeEventListener('visibilitychange', changed))
}

const typedPlace = (route: string) => `${TYPED}${account()}:${route}:`

/** What this person has typed on pages of that route and not left behind. */
export async function typedOn<T extends Row>(route: Route): Promise<{ place: string; query: Row; typed: T }[]> {
  const places = await kept.keys(typedPlace(route))
  const found = places.map(async (place) => ({
    place,
    query: parseResult<Row>(place.slice(typedPlace(route).length)) ?? {},
    typed: { ...(await kept.get<T>(place)) } as T,
  }))
  return Promise.all(found)
}

const toldOfFull = new WeakSet<PageRef>()
/** What was typed could not be kept. Once a page, and not while he looks at the camera. */
export function tellFull(page: Page): void {
  if (toldOfFull.has(page.ref) || document.visibilityState === 'hidden') return
  toldOfFull.add(page.ref)
  page.toast('手机存储空间不足，没保存的内容可能丢失，请尽快保存')
}

interface Keeping {
  /** Whoever leaves the page does not leave it behind. */
  stays?: () => boolean
  /** Short, and nothing that could be saved: on a full phone it is kept all the same, and nobody is told. */
  isNote?: boolean
}
/**
 * What was typed comes back with the page when the phone has thrown it away, and after a sudden end of the app with the
 * next page like it. Whoever leaves the page leaves it behind, unless it `stays`. Not for passwords.
 */
export function keepTyped(
  typed: { [name: string]: { value: unknown } },
  { stays = () => false, isNote = false }: Keeping = {},
) {
  const page = usePage()
  const take = (found: Row) => {
    for (const name in typed) if (name in found) typed[name]!.value = found[name]
  }
  const values = () => Object.fromEntries(Object.entries(typed).map(([name, { value }]) => [name, value]))
  const { typed: given, ...query } = page.query
  take(parseResult(given) ?? {})
  whenHidden(() => page.remember({ typed: values() }))
  // Signed out, a later page like it may be somebody else's.
  if (isOutside(page.ref.route)) return undefined

  const key = typedPlace(page.ref.route) + JSON.stringify(query)
  const writer = keepWriting(key, values, () => (isNote ? kept.setSpare(key, values()) : tellFull(page)))
  // The page's history is written only when another app comes to the front; the copy kept here may be newer.
  const opened = JSON.stringify(values())
  let ready = false
  const taken = kept.get<Row>(key).then((found) => {
    const untouched = JSON.stringify(values()) === opened
    if (found && untouched) take(found)
    ready = true
    if (!untouched) writer.changed()
  })
  watch(values, () => ready && writer.changed(), { deep: true })
  whenHidden(() => ready && writer.now())
  // His sign-out in the other window took along what was kept.
  page.bus.on('changedHands', () => void (ready && keepHere(key, values())))
  // A sign-in over the open pages closes them: what was typed stays for the next one. This watch hears of it too late.
  let signingIn = false
  watch(isCovered, (covers) => (signingIn = covers), { immediate: true })
  // The same when a link from another app has closed the page (`byAddress`).
  page.onUnload((byAddress) => void (signingIn || byAddress || stays() ? writer.now() : writer.drop()))
  return {
    /** What was kept is back. */
    taken,
    /** On the disk from here on, also when the page has closed. */
    now: writer.now,
    drop: writer.drop,
  }
}
