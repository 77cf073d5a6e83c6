/* A small test app for the page stack. Every page logs the events that it receives in `t.log`. */
import { createApp, defineComponent, h, onMounted, ref } from 'vue'
import App from '@/App.vue'
import NotOffered from '@/NotOffered.vue'
import { bus } from '@/platform/bus'
import { messages } from '@/platform/messages'
import { enableKeyboardAnswers } from '@/platform/messages/keyboardAnswers'
import { closeOnBack, pages, startPages, usePage, type PageTable } from '@/platform/pages'
import { blockSecondTap, rememberTap } from '@/platform/stack/tapBlock'
import { watchTaps } from '@/platform/watchTaps'
import '@/theme.css'

const log: string[] = []
/** Names of the pages that refuse to close. */
const refuse = new Set<string>()
/** Functions that let a delayed page load, by the name of the page. */
const held: Record<string, () => void> = {}

/**
 * Most routes have a view made by `make`. The exceptions are `t/gone`, which has none, so that
 * loading it fails, and `t/none`, which shows `NotOffered`.
 */
const table: PageTable = [
  ['t/a', 'A', { quit: true }],
  ['t/b', 'B', { buttons: ['新增', '保存'] }],
  ['t/c', 'C', { bar: 'blue', internalKeys: ['secret'] }],
  ['t/slow', '慢', { buttons: ['新增'] }],
  ['t/gone', '没有'],
  ['t/none', '以后'],
  ['t/login', '', { bar: 'none', quit: true }],
]

/**
 * Joins a page only when a test sets `late` to true, after the set-up of that page has run. Its
 * log entries show which page events still reach a component that arrives so late.
 */
const Late = defineComponent(() => {
  const page = usePage()
  page.onLoad((q) => log.push(`late load ${q.id ?? ''}`))
  page.onShow((first) => log.push(`late show ${first}`))
  page.onReady(() => log.push('late ready'))
  page.bus.on('news', () => log.push('late news'))
  return () => h('i', 'late')
})

/**
 * Builds a page whose log entries start with its name. All these pages listen to the same bus
 * events, so the prefix tells which of the open pages received one.
 */
const make = (name: string) =>
  defineComponent(() => {
    const page = usePage()
    const logEvent = (text: string) => log.push(`${name} ${text}`)
    const late = ref(false)
    const popup = ref(false)
    closeOnBack(popup)
    logEvent('set-up')
    onMounted(() => logEvent('mounted'))
    page.onLoad((q) => logEvent(`load ${JSON.stringify(q)}`))
    page.onShow((first) => logEvent(`show ${first}`))
    page.onReady(() => logEvent('ready'))
    page.onHide(() => logEvent('hide'))
    page.onUnload(() => logEvent('unload'))
    page.onBack((by) => {
      logEvent(`back ${by}`)
      // True refuses to close. The set holds short names, so a test adds `a` and not `t/a`.
      return refuse.has(name)
    })
    page.onTitleButton((b) => logEvent(`button ${b.index} ${b.text}`))
    page.onResize((w) => logEvent(`resize ${w.width} ${w.keyboardOpen}`))
    page.onReachBottom(() => logEvent('bottom'))
    page.bus.on('plain', (p) => logEvent(`plain ${p}`))
    page.bus.on('single', (p) => logEvent(`single ${p}`), { exclusive: true })
    page.bus.onReply('picked', (p) => logEvent(`picked ${p}`))
    page.localBus.on('inside', (p) => logEvent(`inside ${p}`))
    page.expose({ hello: () => logEvent('hello') })
    // Tests switch `late` and `popup` through this object, for example `page_a.popup.value =
    // true`. If the same page is opened twice, the newer instance replaces the older one here.
    Object.assign(window, { [`page_${name}`]: { page, late, popup } })
    // The block of 2000 pixels makes the page scroll on a phone screen and puts the second input
    // far below the first.
    return () =>
      h('div', [
        h('input', { 'aria-label': `${name} 输入` }),
        late.value && h(Late),
        popup.value && h('b', '弹出'),
        h('div', { style: 'height:2000px' }, name),
        h('input', { 'aria-label': `${name} 末行` }),
      ])
  })
const views = Object.fromEntries(['a', 'b', 'c', 'login', 'slow'].map((name) => [`t/${name}`, make(name)]))
views['t/none'] = NotOffered

Object.assign(window, { t: { log, refuse, held, pages, bus, messages } })
startPages({
  table,
  // Opening `t/slow` waits until the test calls `t.held.slow()`. That function exists only after
  // the opening has begun. Other routes get undefined and are not held up.
  beforeOpen: (route) => (route === 't/slow' ? new Promise<void>((go) => (held.slow = go)) : undefined),
  load: (route) => (views[route] ? Promise.resolve(views[route]) : Promise.reject(new Error('no file'))),
  onCannotLeave: () => messages.toast('再按一次退出应用'),
})
createApp(App).mount('#app')
enableKeyboardAnswers()
watchTaps(rememberTap, blockSecondTap)
