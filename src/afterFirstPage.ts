import type { App } from 'vue'
import { startLocalTables } from './localTables'
import { device, useAddressService } from './platform/device'
import { http } from './platform/http'
import type { Fix } from './platform/types'
import { settingsReady, systemConfig } from './static/config/systemConfig'

/* What the first page needs nothing of. */
const members = { $recorderManager: { start: device.record } }

async function nameOf(data: { longitude: number; latitude: number }): Promise<Fix['address']> {
  if (!(await settingsReady())) return undefined
  const reply = await http.request({ url: systemConfig.addressService, method: 'GET', data, timeout: 5000 })
  const parts = reply?.data?.data
  return Array.isArray(parts) ? parts : undefined
}

export function startTheRest(app: App): void {
  Object.assign(app.config.globalProperties, members)
  startLocalTables(app)
  useAddressService(nameOf)
}

declare module 'vue' {
  interface ComponentCustomProperties {
    $recorderManager: (typeof members)['$recorderManager']
  }
}
