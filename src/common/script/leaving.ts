import { onScopeDispose, watch } from 'vue'
import { keepWriting, kept } from '@/platform/kept'
import { messages } from '@/platform/messages'
import { openPages, usePage } from '@/platform/pages'
import { storage } from '@/platform/storage'
import type { Page, PageRef, Route, Row } from '@/platform/types'
import { keepHere, TYPED } from './halfDone'
import { isOutside } from './outside'
import { parseResult } from './request'
import { session } from './session'

/** Another app comes to the front, a camera or an SMS: the phone may throw this one away at any time from here on. */
export function whenHidden(f: () => void): void {
  const changed = () => document.visibilityState === 'hidden' && f()
  document.addEventListener('visibilitychange', changed)
  onScopeDispose(() => document.removeEventListener('visibilitychange', changed))
}

/** Known from the sign-in on: the hazard side may tell its own id when a page is already open. */
const account = () => String(storage.get('user_id') || session.userId())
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

/** The server has ended the session. The open pages lie beneath the sign-in, which closes them. */
export const isCutOff = () => session.mode === 'online' && !session.isOpen()

/** A sign-in lies over the open pages, and closes them. */
export const isCovered = () => openPages().some(({ route }) => isOutside(route))
export const afterSignIn = (): Promise<void> =>
  new Promise((over) => {
    const stop = watch(isCovered, (covers) => {
      if (covers) return
      stop()
      over()
    })
  })

/**
 * A save goes on after its page was left. How it ended is told to its person wherever he is by then, and to nobody who
 * has signed in since. `insists`: it stands there until he has read it. false: nothing was said.
 */
export function tellsAnywhere(): (text: string, insists?: boolean) => Promise<boolean> {
  const who = account()
  return async (text, insists) => {
    if (isCutOff()) await afterSignIn()
    if (session.mode === 'out' || account() !== who) return false
    if (insists) await messages.dialog({ title: '提示', text, ok: '知道了', cancel: false })
    else messages.toast(text, { ms: 4000 })
    return true
  }
}

/** What was done by one tap has no draft that would remind of it. */
export const tellCutOff = () => tellsAnywhere()('登录已失效，刚才的操作可能没有完成，请查看后重新操作。', true)

/** Told to the lists when a page is left whose save got no answer: what it sent may be there. */
export const PERHAPS_SAVED = 'perhapsSaved'

const STILL_SAVING = '正在保存，请稍候。再按一次返回将离开，保存会继续。'

/**
 * A back press that would drop what was filled in asks first. `drop` clears what is kept of it. During a save, `saving`,
 * it says so, and only the next one leaves. The result leaves the page in the same way, for a button of its own.
 */
export function askBeforeLeaving(
  unsaved: () => boolean,
  drop?: () => unknown,
  saving: () => Promise<unknown> | undefined = () => undefined,
): (pages?: number) => void {
  const page = usePage()
  async function ask(pages: number) {
    const text = '填写的内容还没有保存，确定要离开吗？'
    if ((await page.dialog({ title: '提示', text, ok: '离开', cancel: '继续填写' })) !== 'ok') return
    await drop?.()
    page.back(pages)
  }
  let told: Promise<unknown> | undefined
  /** true: the page stays for now, because the person is being asked or a save is running. */
  function holds(pages: number): boolean {
    const save = saving()
    if (save) {
      if (told === save) return false
      told = save
      // Covers the save's own indicator.
      void save.finally(page.loading(STILL_SAVING))
      return true
    }
    if (!unsaved()) return false
    void ask(pages)
    return true
  }
  page.onBack(() => holds(1))
  return (pages = 1) => void (holds(pages) || page.back(pages))
}
