/* The local web page that the tests of web views open. `window.received` lists the calls and events that it got. */
import { createApp } from 'vue'
import { usePage } from '@/platform/pages'
import type { FrameWithBridge } from '@/platform/types'

const received: unknown[] = []
const refreshList = (list: unknown[]) => received.push(['refresh', list.length])
Object.assign(window, { received, refreshList })
addEventListener('resize', () => received.push(['resize', innerWidth]))
const { bridge } = window.frameElement as FrameWithBridge
bridge!.self.options.lonlat = ['104.060000', '30.670000']

const component = {
  setup() {
    const page = usePage()
    page.onLoad(() => received.push(['load']))
    page.onShow(() => received.push(['show']))
    page.onReady(() => received.push(['ready']))
    return () => null
  },
}
createApp(component).mount(document.createElement('div'))
