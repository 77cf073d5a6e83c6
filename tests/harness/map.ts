/*
 * Test page for maps. `m.open` shows a web page in a web-view, like a page of the app does. The other functions build
 * parts that no page of the app shows alone: the vector editor with its own options, the map kit and the bottom sheet.
 */
import { createApp, defineComponent, h, withDirectives } from 'vue'
import App from '@/App.vue'
import { localCommon } from '@/common/script/db/localCommon'
import { mapVectorEditorCtl } from '@/map/editor/editor'
import type { EditorOptions } from '@/map/editor/options'
import { addMark, loadMap, mapTool } from '@/map/kit/mapTool'
import BottomSheet from '@/map/sheet/BottomSheet.vue'
import { vLongtap, vSwipeleft, vSwipeup, vTap } from '@/map/sheet/touch'
import { getLayerCatalogue, loadLayerCatalogue } from '@/map/view/catalogue'
import type { LonLat } from '@/map/web/common'
import { database } from '@/platform/db'
import { pages, addressAsRoute, startPages } from '@/platform/pages'
import { blockSecondTap, rememberTap } from '@/platform/stack/tapBlock'
import { watchTaps } from '@/platform/watchTaps'
import { webviews } from '@/platform/webview'
import '@/theme.css'

// Both routes get the same empty component from `load`, so `m/host` shows nothing of its own that
// could cover or disturb the web view that `open` puts on it.
startPages({
  table: [
    ['m/home', '首页', { quit: true }],
    ['m/host', '灾害体范围'],
  ],
  load: () => Promise.resolve(defineComponent(() => () => h('div'))),
})
createApp(App).mount('#app')
watchTaps(rememberTap, blockSecondTap)

async function open(name: string, id: string, extras: object) {
  pages.push(addressAsRoute('m/host'))
  // The timeout ends in a later task, which gives the page stack time to open the host page before
  // a view is created on it.
  await new Promise((shown) => setTimeout(shown))
  const view = webviews.create(
    `../../hybrid/html/views/${name}/page`,
    id,
    { top: 48, height: innerHeight - 48 },
    extras,
  )
  // `open` does not wait for this event. Its promise resolves once the view is created, so a
  // caller must still wait for the content to appear.
  view.onLoaded(() => view.show())
}

/** Adds an empty area below the title bar. */
function addArea() {
  const area = document.createElement('div')
  area.id = 'ground'
  // The inset leaves the top 48 pixels free. In a window 800 pixels high the area gets 752, the
  // same height that `editor` passes as `mapHeight`.
  area.style.cssText = 'position:fixed;inset:48px 0 0'
  document.body.append(area)
  return area
}
async function editor(settings: Partial<EditorOptions>): Promise<void> {
  // The next line reads the catalogue synchronously and takes its first entry, so loading has to
  // finish first.
  await loadLayerCatalogue()
  const { map, note } = getLayerCatalogue().maplist[0]!
  const options = { baseLayerList: [map, note], mapHeight: innerHeight - 48, center: [103.6, 31] as LonLat, zoom: 10 }
  // `settings` is spread last and therefore wins: `{ zoom: 14 }` changes the zoom and keeps the
  // default centre, layers and height.
  const mapCtlExt = mapVectorEditorCtl(addArea(), { ...options, ...settings })
  Object.assign(window, { mapCtlExt, map: mapCtlExt?.getMap() })
}

async function kit() {
  await loadLayerCatalogue()
  const map = loadMap(addArea())
  map.getView().setCenter([103.6, 31])
  map.getView().setZoom(10)
  Object.assign(window, { map, tool: mapTool(map), addMark })
}

function sheet() {
  const log: string[] = []
  // Builds the value for a touch directive. The handlers share the `log` of this call, so the
  // order of names in it is the order in which the gestures were recognised.
  const logGesture = (name: string) => ({ name, fn: () => log.push(name) })
  const content = () =>
    withDirectives(h('h3', '列表'), [
      [vTap, logGesture('tap')],
      [vLongtap, logGesture('longtap')],
      [vSwipeup, logGesture('swipeup')],
      [vSwipeleft, logGesture('swipeleft')],
    ])
  createApp(() => h(BottomSheet, null, { header: content, default: () => h('p', '内容') })).mount(addArea())
  Object.assign(window, { log })
}

Object.assign(window, {
  m: {
    open,
    editor,
    kit,
    sheet,
    pages,
    webviews,
    database,
    initDataBase: localCommon.initDataBase,
  },
})
