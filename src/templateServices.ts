import type { App } from 'vue'
import { md5 } from './common/script/digest'
import { apiRequest } from './common/script/request'
import { userLog } from './common/script/userLog'
import { util } from './common/script/util'
import { bus } from './platform/bus'
import { device } from './platform/device'

/** Services that every template can use under these names. Scripts import them from their modules instead. */
const templateServices = {
  $md5: md5,
  $store: { userLog },
  $recorderManager: { start: device.record },
  $eventHub: bus,
  $util: util,
  $http: apiRequest.http,
}
type TemplateServices = typeof templateServices

export function installTemplateServices(app: App): void {
  Object.assign(app.config.globalProperties, templateServices)
}

declare module 'vue' {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type
  interface ComponentCustomProperties extends TemplateServices {}
}
