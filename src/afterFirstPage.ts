import type { App } from 'vue'
import { namePlace } from './common/script/places'
import { startLocalTables } from './localTables'
import { device, useAddressService } from './platform/device'

/* What the first page needs nothing of. */
const members = { $recorderManager: { start: device.record } }

export function startTheRest(app: App): void {
  Object.assign(app.config.globalProperties, members)
  startLocalTables(app)
  useAddressService(namePlace)
}

declare module 'vue' {
  interface ComponentCustomProperties {
    $recorderManager: (typeof members)['$recorderManager']
  }
}
