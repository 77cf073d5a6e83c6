/* Exposes the phone's storage to the browser tests, set up as in the app. */
import { createApp } from 'vue'
import App from '@/App.vue'
import { localCommon } from '@/common/script/db/localCommon'
import { setUpLocalTables } from '@/localTables'
import NotOffered from '@/NotOffered.vue'
import { database } from '@/platform/db'
import { files } from '@/platform/files'
import { startPages } from '@/platform/pages'
import { secret } from '@/platform/secret'
import '@/theme.css'

// Make relative URLs start at the folder of the app, which contains its files, and not at the folder of this test page.
document.head.append(Object.assign(document.createElement('base'), { href: new URL('../../', location.href).href }))
Object.assign(window, { database, files, secret, localCommon })
startPages({ table: [['t/data', '数据']], load: async () => NotOffered })
const app = createApp(App)
setUpLocalTables(app)
app.mount('#app')
