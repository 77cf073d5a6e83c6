import { createApp, type Component } from 'vue'
import App from './App.vue'
import { appInit } from './appInit'
import { isPublicRoute } from './common/script/publicRoutes'
import { session } from './common/script/session'
import { waitForPaint } from './core/waitForPaint'
import NotOffered from './NotOffered.vue'
import { pageOptionsOf, pageTable } from './pages'
import SignIn from './pages/login/login.vue'
import { messages } from './platform/messages'
import { startPages } from './platform/pages'
import { isStorageDenied } from './platform/storage'
import { needsReload, registerServiceWorker, reloadObstacles, scriptFailures } from './platform/update'
import { settingsReady } from './static/config/systemConfig'
import { FIND_TAB_INJECTION_KEY } from './common/tabs'
import { findTabPage } from './tabs'
import './app.css'

// Every server call waits for the settings, so load them first.
void settingsReady()

// Leave out the folders named `parts`: they contain modules that several pages share, and no pages.
const files = import.meta.glob<{ default: Component }>(['./pages/**/*.vue', '!./pages/**/parts/**'])

const app = createApp(App).provide(FIND_TAB_INJECTION_KEY, findTabPage)
/**
 * Delay before a file that failed to load is requested again. The browser does not always report that the network is
 * back.
 */
const RETRY_MS = 5000
let isRestLoading = false
/** Loads and starts everything that the first page does not need. */
async function loadRestOfApp() {
  if (isRestLoading) return
  isRestLoading = true
  // Load the tabs early, because they are the first page after a sign-in.
  files['./pages/index.vue']!().catch(() => undefined)
  for (;;) {
    // Don't add `.then()` to this import: the build would merge both, and `catch` would not handle the error of a
    // missing style file.
    const rest = await import('./afterFirstPage').catch(() => undefined)
    if (rest) {
      // If earlier attempts have failed, this browser does request such scripts again.
      if (needsReload()) scriptFailures.length = 0
      return rest.startAfterFirstPage(app, pageOptionsOf)
    }
    await new Promise((resolve) => {
      setTimeout(resolve, RETRY_MS)
      addEventListener('online', resolve, { once: true })
    })
  }
}

function start() {
  appInit()
  reloadObstacles.add(() => session.mode === 'offline')
  session.finishSignOut()
  startPages({
    table: pageTable,
    load(route) {
      // The sign-in page is in the first bundle, because the app mostly starts with it.
      const page = route === 'pages/login/login' ? SignIn : files[`./${route}.vue`]?.().then((file) => file.default)
      void Promise.resolve(page).then(waitForPaint, waitForPaint).then(loadRestOfApp)
      return page ?? NotOffered
    },
    isAllowed: (route) => isPublicRoute(route) || session.isOpen(),
    beforeOpen: (route) => (pageOptionsOf(route).hazard ? session.ensureHazardData() : undefined),
    onFreshStart: session.onFreshStart,
    replaceRestored: (routes) => (session.pagesBelongToOther(routes) ? 'pages/index' : undefined),
    onRestored: () => void session.onAppRestored(),
    onCannotLeave: () => messages.toast('再按一次退出应用', { at: 'bottom' }),
  })
  app.mount('#app')
  registerServiceWorker()
}
/**
 * Why the app can't run in this browser: it is too old, it did not open the app over https, or it lets the app store no
 * data.
 */
const obstacle = !('findLast' in Array.prototype)
  ? '此浏览器版本过旧，无法打开本应用。请更新浏览器（iPhone 请更新系统），或改用 Chrome 或 Edge。'
  : !isSecureContext
    ? '本应用只能通过 https 打开，请使用以 https:// 开头的地址。'
    : isStorageDenied() && '浏览器不允许本应用保存数据。请在浏览器设置中允许 Cookie 和网站数据，再重新打开。'
if (obstacle) document.querySelector('#app p')!.textContent = obstacle
else start()
