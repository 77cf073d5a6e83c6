/* Test pages with attachments, as the forms of the app have them. */
import { createApp, defineComponent, h, ref, type Component } from 'vue'
import App from '@/App.vue'
import MediaDetail from '@/components/m-video/mediaDetail.vue'
import MediaList from '@/components/m-video/mediaList.vue'
import Medialy from '@/components/m-video/medialy.vue'
import OfflineMedia from '@/components/m-video/offlineMedia.vue'
import { setUpLocalTables } from '@/localTables'
import { apiRequest } from '@/common/script/request'
import { pages, addressAsRoute, startPages, usePage, type PageTable } from '@/platform/pages'
import { storage } from '@/platform/storage'
import '@/theme.css'

const table: PageTable = [
  ['m/list', '记录', { quit: true }],
  ['m/form', '表单'],
  ['m/offline', '离线'],
  ['m/pickers', '选择'],
  ['m/stored', '已存'],
]
const button = (text: string, onClick: () => void) => h('button', { onClick }, text)
const card = (...inside: unknown[]) => h('div', { class: 'card' }, inside as never)

const views: Record<string, Component> = {
  'm/list': defineComponent(() => () => card(button('新增', () => pages.push(addressAsRoute('m/form'))))),
  // Query parameters: `keys`: the record keys that the save returns, such as "a,b"; `id` and `type`: props of
  // `MediaDetail`; `closed`: hides `MediaDetail`, as if the user had never opened the panel around it.
  'm/form': defineComponent(() => {
    const { id = '', type = '', keys = 'rec-1', closed } = usePage().query
    const commonMedia = ref<InstanceType<typeof MediaDetail>>()
    const owner = ref(id)
    const save = () => {
      for (const key of keys.split(',')) void commonMedia.value!.getAddBusinessInfoAll(key)
      pages.back()
    }
    return () => [
      card(
        h('div', { style: closed && 'display:none' }, h(MediaDetail, { ref: commonMedia, id: owner.value, type })),
        button('保存', save),
        button('换记录', () => (owner.value = 'rec-late')),
      ),
    ]
  }),
  'm/offline': defineComponent(() => {
    const { id = '' } = usePage().query
    return () => card(h(OfflineMedia, { UNIFIEDCODE: id, type: 'landslip' }))
  }),
  'm/stored': defineComponent(() => {
    const { guid, op } = usePage().query
    const changes = ref(0)
    const { token } = storage.get('userInfo')
    return () =>
      card(
        h(MediaList, { Token: token, guid, moduleid: 'module-1', op: !!op, watchNum: changes.value }),
        button('有新的', () => changes.value++),
      )
  }),
  'm/pickers': defineComponent(() => {
    const picker = ref<InstanceType<typeof Medialy>>()
    const list = ref<{ src: string }[]>([])
    const recordings = ref(0)
    const send = async () => {
      for (const { src } of list.value) await picker.value!.uploadmedia(storage.get('userInfo').token, 'case-1', src)
    }
    return () =>
      card(
        h(Medialy, {
          ref: picker,
          moduleId: 'module-1',
          typeCode: 'type-1',
          GUID: 'point-1',
          onGetImlist: (given: { src: string }[]) => (list.value = given),
          onWatchEvent: () => recordings.value++,
        }),
        h('output', `${list.value.length} 个文件，${recordings.value} 段录音`),
        button('上传', send),
      )
  }),
}

// Make relative URLs start at the folder of the app, which contains its files, and not at the folder of this test page.
document.head.append(Object.assign(document.createElement('base'), { href: new URL('../../', location.href).href }))
apiRequest.initRequest()
startPages({ table, load: (route) => Promise.resolve(views[route]!), onCannotLeave: () => {} })
const app = createApp(App)
setUpLocalTables(app)
app.mount('#app')
