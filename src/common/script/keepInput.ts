/*
 * Stores what the user types into a page, and restores it if the phone has closed the app. Forms have drafts instead:
 * src/record/form/draft.ts.
 */
import { onScopeDispose, watch } from 'vue'
import { createAutosave, kept } from '@/platform/kept'
import { usePage } from '@/platform/pages'
import type { Page, PageRef, Route, Row } from '@/platform/types'
import { signedInUserId, isSignInOpen } from './sessionExpired'
import { keepInputForReload, INPUT_KEY_PREFIX } from './unfinishedInput'
import { isPublicRoute } from './publicRoutes'
import { parseRecord } from './request'

/**
 * Calls `f` when the user switches to another app, such as the camera. From then on the phone may close this app at any
 * time.
 */
export function onAppHidden(f: () => void): void {
  const onVisibilityChange = () => document.visibilityState === 'hidden' && f()
  document.addEventListener('visibilitychange', onVisibilityChange)
  onScopeDispose(() => document.removeEventListener('visibilitychange', onVisibilityChange))
}

const keyPrefixOf = (route: string) => `${INPUT_KEY_PREFIX}${signedInUserId()}:${route}:`

/** Returns the unfinished input of the signed-in user on all pages with this route. */
export async function findUnfinishedInput<T extends Row>(
  route: Route,
): Promise<{ key: string; query: Row; input: T }[]> {
  const keys = await kept.keys(keyPrefixOf(route))
  const found = keys.map(async (key) => ({
    key,
    query: parseRecord<Row>(key.slice(keyPrefixOf(route).length)) ?? {},
    input: { ...(await kept.get<T>(key)) } as T,
  }))
  return Promise.all(found)
}

const warnedPages = new WeakSet<PageRef>()
/**
 * Warns the user that their input could not be stored, because the phone's storage is full. The warning appears once
 * for each page, and never while another app is open.
 */
export function warnStorageFull(page: Page): void {
  if (warnedPages.has(page.ref) || document.visibilityState === 'hidden') return
  warnedPages.add(page.ref)
  page.toast('手机存储空间不足，没保存的内容可能丢失，请尽快保存')
}

interface KeepInputOptions {
  /** Whether the input stays stored when the user leaves the page. */
  stays?: () => boolean
  /**
   * `true` for short values that the user can't save, such as the list of remaining downloads. If the phone's storage
   * is full, `kept.setSpare` stores these values. A warning to save soon would not help the user.
   */
  isNote?: boolean
}
/**
 * Restores input after the phone has closed the app: on the same page, or on the next page with the same route and
 * query. If the user leaves the page, the input is cleared, unless `stays` returns `true`. Don't use this for
 * passwords.
 */
export function keepInput(
  fields: { [name: string]: { value: unknown } },
  { stays = () => false, isNote = false }: KeepInputOptions = {},
) {
  const page = usePage()
  const restore = (stored: Row) => {
    for (const name in fields) if (name in stored) fields[name]!.value = stored[name]
  }
  const values = () => Object.fromEntries(Object.entries(fields).map(([name, { value }]) => [name, value]))
  const { typed: storedInPage, ...query } = page.query
  restore(parseRecord(storedInPage) ?? {})
  onAppHidden(() => page.remember({ typed: values() }))
  // On pages that open without a sign-in, store nothing in `kept`, because the next person at this phone may be another
  // user.
  if (isPublicRoute(page.ref.route)) return undefined

  const key = keyPrefixOf(page.ref.route) + JSON.stringify(query)
  const writer = createAutosave(key, values, () => (isNote ? kept.setSpare(key, values()) : warnStorageFull(page)))
  // Also restore the input that `kept` has stored while the user typed. The input in the page's query may be older,
  // because it is written only when the user switches to another app.
  const initialValues = JSON.stringify(values())
  let isReady = false
  const restored = kept.get<Row>(key).then((stored) => {
    const isUnchanged = JSON.stringify(values()) === initialValues
    if (stored && isUnchanged) restore(stored)
    isReady = true
    if (!isUnchanged) writer.scheduleWrite()
  })
  watch(values, () => isReady && writer.scheduleWrite(), { deep: true })
  onAppHidden(() => isReady && writer.writeNow())
  // If the user signs out in another window, the stored input is cleared and this window reloads. Pass the input on to
  // the reloaded page.
  page.bus.on('changedHands', () => void (isReady && keepInputForReload(key, values())))
  // When the user signs in again, the open pages close. Keep their input for the next page with the same route. When
  // they close, `isSigningIn` is still `true`, because the watch below updates it later.
  let isSigningIn = false
  watch(isSignInOpen, (isOpen) => (isSigningIn = isOpen), { immediate: true })
  // The input also stays when a link from another app has closed the page (`byAddress`).
  page.onUnload((byAddress) => void (isSigningIn || byAddress || stays() ? writer.writeNow() : writer.removeForGood()))
  return {
    /** Resolves when the stored input has been restored. */
    restored,
    /** Stores the input immediately. Resolves when it is written. */
    writeNow: writer.writeNow,
    /** Whether the phone had no room for the latest input. */
    isStorageFull: writer.hasFailed,
    removeForGood: writer.removeForGood,
  }
}
