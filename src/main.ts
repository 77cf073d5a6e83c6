import { createApp, type Component } from 'vue'
import App from './App.vue'
import { appInit } from './appInit'
import { isOutside } from './common/script/outside'
import { session } from './common/script/session'
import { painted } from './core/painted'
import NotOffered from './NotOffered.vue'
import { styleOf, table } from './pages'
import SignIn from './pages/login/login.vue'
import { messages } from './platform/messages'
import { startPages } from './platform/pages'
import { isStoreDenied } from './platform/storage'
import { keepBuild } from './platform/update'
import { settingsReady } from './static/config/systemConfig'
import { TABS } from './common/tabs'
import { tabOf } from './tabs'
import './app.css'

// Every call waits for them.
void settingsReady()

// The parts that a page family shares lie in its folders named parts.
const files = import.meta.glob<{ default: Component }>(['./pages/**/*.vue', '!./pages/**/parts/**'])

const app = createApp(App).provide(TABS, tabOf)
/** For a file that was lost: the network says by itself when it is back, but not always. */
const TRY_AGAIN = 5000
let begun = false
async function startTheRest() {
  if (begun) return
  begun = true
  // Whoever is typing a password goes to the tabs next.
  files['./pages/index.vue']!().catch(() => undefined)
  for (;;) {
    // No .then() here: the build draws it into the import, and a missing style would pass by its handlers.
    const later = await import('./afterFirstPage').catch(() => undefined)
    if (later) return later.startTheRest(app, styleOf)
    await new Promise((again) => {
      setTimeout(again, TRY_AGAIN)
      addEventListener('online', again, { once: true })
    })
  }
}

function start() {
  appInit()
  session.takeUp()
  startPages({
    table,
    load(route) {
      // The app mostly starts on it.
      const page = route === 'pages/login/login' ? SignIn : files[`./${route}.vue`]?.().then((file) => file.default)
      void Promise.resolve(page).then(painted, painted).then(startTheRest)
      return page ?? NotOffered
    },
    allows: (route) => isOutside(route) || session.isOpen(),
    before: (route) => (styleOf(route).hazard ? session.hazardReady() : undefined),
    fresh: session.begin,
    instead: (routes) => (session.changedHands(routes) ? 'pages/index' : undefined),
    restored: () => void session.comeBack(),
    staying: () => messages.toast('再按一次退出应用', { at: 'bottom' }),
  })
  app.mount('#app')
  keepBuild()
}
/** Nothing would work here, or neither a sign-in nor anything that is typed could be kept. */
const hindrance = !('findLast' in Array.prototype)
  ? '此浏览器版本过旧，无法打开本应用。请更新浏览器（iPhone 请更新系统），或改用 Chrome 或 Edge。'
  : !isSecureContext
    ? '本应用只能通过 https 打开，请使用以 https:// 开头的地址。'
    : isStoreDenied() && '浏览器不允许本应用保存数据。请在浏览器设置中允许 Cookie 和网站数据，再重新打开。'
if (hindrance) document.querySelector('#app p')!.textContent = hindrance
else start()
