/* Shows views that have no page of their own, inside a host page. */
import { createApp } from 'vue'
import App from '@/App.vue'
import { apiRequest } from '@/common/script/request'
import { installTemplateServices } from '@/templateServices'
import { pageTable } from '@/pages'
import { startPages } from '@/platform/pages'
import '@/theme.css'
import host from './views/host.vue'

// Make relative URLs start at the folder of the app, which contains its files, and not at the folder of this test page.
document.head.append(Object.assign(document.createElement('base'), { href: new URL('../../', location.href).href }))
apiRequest.initRequest()
startPages({ table: [['host', '审批详情'], ...pageTable], load: async () => host })
const app = createApp(App)
installTemplateServices(app)
app.mount('#app')
