/* The app's own pages, and a host page that can contain a survey form. Tests open pages through `window.t`. */
import { createApp, type Component } from 'vue'
import App from '@/App.vue'
import { setUpLocalTables } from '@/localTables'
import { apiRequest } from '@/common/script/request'
import { installTemplateServices } from '@/templateServices'
import { pageTable } from '@/pages'
import { pages, startPages } from '@/platform/pages'
import { blockSecondTap, rememberTap } from '@/platform/stack/tapBlock'
import { watchTaps } from '@/platform/watchTaps'
import '@/theme.css'
import { fillForm, readForm } from './survey/filling'
import host from './survey/host.vue'

// Make relative URLs start at the folder of the app, which contains its files, and not at the folder of this test page.
document.head.append(Object.assign(document.createElement('base'), { href: new URL('../../', location.href).href }))
const files = import.meta.glob<{ default: Component }>([
  '/src/pages/application/**/*.vue',
  '/src/pages/user/offlineData/*.vue',
  '!**/parts/**',
])
Object.assign(window, { t: { pages, fillForm, readForm } })
apiRequest.initRequest()
startPages({
  table: [['host', '巡查'], ...pageTable],
  load: async (route) => (await files[`/src/${route}.vue`]?.())?.default ?? host,
})
const app = createApp(App)
installTemplateServices(app)
setUpLocalTables(app)
app.mount('#app')
watchTaps(rememberTap, blockSecondTap)
