/*
 * Gives a component the functions of its page and ties what it registers to the component's
 * lifetime. The page entry comes by injection, or is one shared entry for the window if nothing
 * was provided. Hooks go into the entry's list, which the components of a page share, and their
 * removal is queued until the Vue scope ends. Call both exported functions synchronously in
 * `setup`, where `inject` and the scope are available.
 */
import {
  getCurrentInstance,
  getCurrentScope,
  inject,
  onMounted,
  onScopeDispose,
  watch,
  type InjectionKey,
  type Ref,
} from 'vue'
import { appEventHub, createBus } from '../bus'
import type { Page } from '../types'
import { pageFunctionsOf } from './pageActions'
import {
  pageBelow,
  callMissedHooks,
  createPageEntry,
  registerOverlay,
  rememberPageValues,
  type PageEntry,
  type Hook,
} from './stack'

export const PAGE_INJECTION_KEY: InjectionKey<PageEntry> = Symbol('page')

/** A framed web page has no page stack. This entry stands for the page of its window. */
let windowEntry: PageEntry | undefined
function getWindowEntry() {
  windowEntry ??= Object.assign(createPageEntry('', {}), {
    isStarted: true,
    el: document.body,
    scroller: document.documentElement,
  } satisfies Partial<PageEntry>)
  return windowEntry
}

/**
 * Returns the page of the calling component. Listeners and functions that are registered through it are removed with
 * the component.
 */
export function usePage(): Page {
  const entry = inject(PAGE_INJECTION_KEY, undefined) ?? getWindowEntry()
  const cleanups: (() => void)[] = []
  const hooks: Hook[] = []
  let isDisposed = false
  // After the scope has ended, `off` runs at once. So a listener added after an `await` in a
  // removed component doesn't stay behind.
  const registerCleanup = (off: () => void) => void (isDisposed ? off() : cleanups.push(off))
  if (getCurrentScope())
    onScopeDispose(() => {
      isDisposed = true
      cleanups.forEach((off) => off())
    })
  // `hooks` is read at mount, so it includes hooks that `setup` adds after this call.
  if (getCurrentInstance()) onMounted(() => callMissedHooks(entry, hooks))

  const on = (moment: Hook['moment'], f: Hook['f']) => {
    const hook: Hook = { moment, f }
    hooks.push(hook)
    entry.hooks.push(hook)
    registerCleanup(() => {
      const at = entry.hooks.indexOf(hook)
      // Without the check, an index of -1 would make `splice` remove the last hook, which belongs
      // to another registration.
      if (at >= 0) entry.hooks.splice(at, 1)
    })
  }
  return {
    ...pageFunctionsOf(entry),
    ref: entry,
    query: entry.query,
    pageBelow: (n) => pageBelow(entry, n),
    expose(api) {
      Object.assign(entry.api, api)
      registerCleanup(() => {
        // If another component has since exposed the same name, its function stays.
        for (const name in api) if (entry.api[name] === api[name]) delete entry.api[name]
      })
    },
    onLoad: (f) => on('load', f),
    onReady: (f) => on('ready', f),
    onShow: (f) => on('show', f),
    onHide: (f) => on('hide', f),
    onUnload: (f) => on('unload', f),
    onBack: (f) => on('back', f),
    onTitleButton: (f) => on('button', f),
    onResize: (f) => on('resize', f),
    onScroll: (f) => on('scroll', f),
    onReachBottom: (f) => on('bottom', f),
    setTitle: (text) => void (entry.title.value = text),
    setButtons: (texts) => void (entry.buttons.value = texts),
    scrollTo: (top) => entry.scroller?.scrollTo({ top }),
    remember: (changed) => rememberPageValues(entry, changed),
    bus: createBus(appEventHub, entry, registerCleanup),
    localBus: createBus(entry.local, entry, registerCleanup),
  }
}

/** Makes a back press close a popup or drawer of the page first, by setting `shown` to `false`. */
export function closeOnBack(shown: Ref<boolean>) {
  const entry = inject(PAGE_INJECTION_KEY, undefined)
  let removeOverlay: (() => void) | undefined
  watch(
    shown,
    (open) => {
      // Remove the former overlay first, so that this call holds one at most.
      removeOverlay?.()
      removeOverlay = open ? registerOverlay(() => (shown.value = false), entry) : undefined
    },
    { immediate: true, flush: 'sync' },
  )
  // An open popup can be removed with its component, without `shown` ever becoming `false`.
  onScopeDispose(() => removeOverlay?.())
}
