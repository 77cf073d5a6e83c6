import { createApp, type Component } from 'vue'
import App from './App.vue'
import NotOffered from './NotOffered.vue'
import { table } from './pages'
import { messages } from './platform/messages'
import { startPages } from './platform/pages'
import './theme.css'

// The parts that a page family shares lie in its folders named parts.
const files = import.meta.glob<{ default: Component }>(['./pages/**/*.vue', '!./pages/**/parts/**'])

startPages({
  table,
  load: async (route) => (await files[`./${route}.vue`]?.())?.default ?? NotOffered,
  staying: () => messages.toast('再按一次退出应用', { at: 'bottom' }),
})
createApp(App).mount('#app')
