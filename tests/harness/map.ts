/*
 * Two grounds for maps. `m.open` shows a web page in a web-view as a page of the app would; `m.editor` builds the vector
 * editor alone, with options that no page of the app sets.
 */
import { createApp, defineComponent, h } from 'vue'
import App from '@/App.vue'
import { localCommon } from '@/common/script/db/localCommon'
import { mapVectorEditorCtl, type VectorEditor } from '@/map/editor/editor'
import type { EditorOptions } from '@/map/editor/options'
import { readCatalogue } from '@/map/view/catalogue'
import { database } from '@/platform/db'
import { pages, startPages } from '@/platform/pages'
import { webviews } from '@/platform/webview'
import '@/theme.css'

startPages({
  table: [
    ['m/home', '首页', { quit: true }],
    ['m/host', '灾害体范围'],
  ],
  load: () => Promise.resolve(defineComponent(() => () => h('div'))),
})
createApp(App).mount('#app')

async function open(name: string, id: string, extras: object) {
  pages.push('m/host')
  await new Promise((shown) => setTimeout(shown))
  const view = webviews.create(
    `../../hybrid/html/views/${name}/page`,
    id,
    { top: 48, height: innerHeight - 48 },
    extras,
  )
  view.loaded(() => view.show())
}

async function editor(settings: Partial<EditorOptions>): Promise<VectorEditor | undefined> {
  const text = await (await fetch('../../hybrid/html/js/directive/mapdirective/layers.json')).text()
  const { map, note } = readCatalogue(text).maplist[0]!
  const place = document.createElement('div')
  place.style.cssText = 'position:fixed;inset:48px 0 0'
  document.body.append(place)
  return mapVectorEditorCtl(place, { baseLayerList: [map, note], mapHeight: innerHeight - 48, ...settings })
}

Object.assign(window, { m: { open, editor, pages, webviews, database, initDataBase: localCommon.initDataBase } })
