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
type Fields = { [name: string]: { value: unknown } }
const valuesOf = (fields: Fields): Row =>
  Object.fromEntries(Object.entries(fields).map(([name, { value }]) => [name, value]))
function restore(fields: Fields, stored: Row): void {
  for (const name in fields) if (name in stored) fields[name]!.value = stored[name]
}

/**
 * Restores input after the phone has closed the app: on the same page, or on the next page with the same route and
 * query. If the user leaves the page, the input is cleared, unless `stays` returns `true`. Don't use this for
 * passwords.
 */
export function keepInput(fields: Fields, options: KeepInputOptions = {}) {
  const page = usePage()
  const { typed: storedInPage, ...query } = page.query
  restore(fields, parseRecord(storedInPage) ?? {})
  onAppHidden(() => page.remember({ typed: valuesOf(fields) }))
  // On pages that open without a sign-in, store nothing in `kept`, because the next person at this phone may be another
  // user.
  if (isPublicRoute(page.ref.route)) return undefined
  return keepInStore(page, keyPrefixOf(page.ref.route) + JSON.stringify(query), fields, options)
}

/** Stores the input in `kept` while the user types, and restores it from there. */
function keepInStore(page: Page, key: string, fields: Fields, { stays = () => false, isNote }: KeepInputOptions) {
  const values = () => valuesOf(fields)
  const onWriteFailed = () => (isNote ? kept.setSpare(key, values()) : warnStorageFull(page))
  const writer = createAutosave(key, values, onWriteFailed)

  // ---- restoring
  // The input in the page's query may be older than the one in `kept`, because it is written only when the user switches
  // to another app. So restore both, but don't overwrite what the user has typed meanwhile.
  const initialValues = JSON.stringify(values())
  /** Whether the stored input was read. Until then, nothing may overwrite it. */
  let isRead = false
  const restored = kept.get<Row>(key).then((stored) => {
    const isUnchanged = JSON.stringify(values()) === initialValues
    if (stored && isUnchanged) restore(fields, stored)
    isRead = true
    if (!isUnchanged) writer.scheduleWrite()
  })

  // ---- storing
  watch(values, () => isRead && writer.scheduleWrite(), { deep: true })
  onAppHidden(() => isRead && writer.writeNow())
  // If the user signs out in another window, the stored input is cleared and this window reloads. Pass the input on to
  // the reloaded page.
  page.bus.on('changedHands', () => {
    if (isRead) keepInputForReload(key, values())
  })

  // ---- leaving the page
  // When the user signs in again, the open pages close. Keep their input for the next page with the same route. When
  // they close, `isSigningIn` is still `true`, because the watch below updates it later.
  let isSigningIn = false
  watch(isSignInOpen, (isOpen) => (isSigningIn = isOpen), { immediate: true })
  page.onUnload((byAddress) => {
    // The input also stays when a link from another app has closed the page (`byAddress`).
    if (isSigningIn || byAddress || stays()) void writer.writeNow()
    else void writer.removeForGood()
  })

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
