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
import { appExchange, busFor } from '../bus'
import type { Page } from '../types'
import { actsOf } from './acts'
import { below, catchUp, makeEntry, overlay, remember, type Entry, type Hook } from './stack'

export const PAGE: InjectionKey<Entry> = Symbol('page')

/** Where no page stack runs, as in a framed web page, the window itself is the page. */
let whole: Entry | undefined
function wholeWindow() {
  whole ??= Object.assign(makeEntry('', {}), {
    up: true,
    el: document.body,
    scroller: document.documentElement,
  })
  return whole
}

/** The page that the calling component stands in. What is registered ends with the component. */
export function usePage(): Page {
  const entry = inject(PAGE, undefined) ?? wholeWindow()
  const ends: (() => void)[] = []
  const hooks: Hook[] = []
  let over = false
  const ending = (off: () => void) => void (over ? off() : ends.push(off))
  if (getCurrentScope())
    onScopeDispose(() => {
      over = true
      ends.forEach((off) => off())
    })
  if (getCurrentInstance()) onMounted(() => catchUp(entry, hooks))

  const on = (moment: Hook['moment'], f: Hook['f']) => {
    const hook: Hook = { moment, f }
    hooks.push(hook)
    entry.hooks.push(hook)
    ending(() => {
      const at = entry.hooks.indexOf(hook)
      if (at >= 0) entry.hooks.splice(at, 1)
    })
  }
  return {
    ...actsOf(entry),
    ref: entry,
    query: entry.query,
    below: (n) => below(entry, n),
    expose(api) {
      Object.assign(entry.api, api)
      ending(() => {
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
    remember: (changed) => remember(entry, changed),
    bus: busFor(appExchange, entry, ending),
    local: busFor(entry.local, entry, ending),
  }
}

/** For popups and drawers of a page: the back key sets `shown` to false before it leaves the page. */
export function closeOnBack(shown: Ref<boolean>) {
  const entry = inject(PAGE, undefined)
  let closed: (() => void) | undefined
  watch(
    shown,
    (open) => {
      closed?.()
      closed = open ? overlay(() => (shown.value = false), entry) : undefined
    },
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(() => closed?.())
}
