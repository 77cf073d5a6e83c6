/* Views that have no page of their own, within a page that can show any of them. */
import { createApp } from 'vue'
import App from '@/App.vue'
import { apiRequest } from '@/common/script/request'
import { installMembers } from '@/members'
import { table } from '@/pages'
import { startPages } from '@/platform/pages'
import '@/theme.css'
import host from './views/host.vue'

// The app's files lie where the app itself would stand.
document.head.append(Object.assign(document.createElement('base'), { href: new URL('../../', location.href).href }))
apiRequest.initRequest()
startPages({ table: [['host', '审批详情'], ...table], load: async () => host })
const app = createApp(App)
installMembers(app)
app.mount('#app')
