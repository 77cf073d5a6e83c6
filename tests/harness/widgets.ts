/* Pages that consist only of shared widgets. Tests control the simulated server of the list through `window.t`. */
import { createApp, type Component } from 'vue'
import App from '@/App.vue'
import { setUpLocalTables } from '@/localTables'
import { pages, startPages, type PageTable } from '@/platform/pages'
import '@/theme.css'
import { organisationServer } from './widgets/server'

const files = import.meta.glob<{ default: Component }>('./widgets/*.vue')
const table: PageTable = [
  ['w/list', '培训机构'],
  ['w/form', '滑坡调查表', { buttons: ['保存'] }],
  ['w/pieces', '小部件'],
  ['w/conditions', '筛选条件'],
  ['w/profile', '个人信息', { bar: 'blue' }],
  ['w/maps', '灾害点'],
  ['w/chart', '监测曲线'],
]

// Make relative URLs start at the folder of the app, which contains its files, and not at the folder of this test page.
document.head.append(Object.assign(document.createElement('base'), { href: new URL('../../', location.href).href }))
Object.assign(window, { t: { server: organisationServer, pages } })
startPages({
  table,
  load: async (route) => (await files[`./widgets/${route.slice(2)}.vue`]()).default,
})
const app = createApp(App)
setUpLocalTables(app)
app.mount('#app')
