import { createApp, defineComponent, h } from 'vue'
import App from '@/App.vue'
import { setUpLocalTables } from '@/localTables'
import { pages, addressAsRoute, startPages } from '@/platform/pages'
import { webviews } from '@/platform/webview'
import { settingsReady } from '@/static/config/systemConfig'
import '@/theme.css'

// Make relative URLs start at the folder of the app, which contains its files, and not at the folder of this test page.
document.head.append(Object.assign(document.createElement('base'), { href: new URL('../../', location.href).href }))
startPages({
  table: [
    ['k/home', '首页', { quit: true }],
    ['k/host', '网页组件'],
  ],
  load: () => Promise.resolve(defineComponent(() => () => h('div'))),
})
const app = createApp(App)
setUpLocalTables(app)
app.mount('#app')

async function show(section: string, extras: object = {}) {
  await settingsReady()
  pages.push(addressAsRoute('k/host'))
  await new Promise((shown) => setTimeout(shown))
  const area = { top: 48, height: innerHeight - 48 }
  const view = webviews.create('tests/harness/webkit', 'kit', area, { section, ...extras })
  view.onLoaded(() => view.show())
}
Object.assign(window, { show, pages })
