import { watch, type App } from 'vue'
import { forgetRegistration } from './common/script/halfDone'
import { watchNetwork } from './common/script/network'
import { sendOutbox } from './common/script/outbox'
import { namePlace } from './common/script/places'
import { session } from './common/script/session'
import { startLocalTables } from './localTables'
import { messages } from './platform/messages'
import { pages } from './platform/pages'
import { device, useAddressService } from './platform/device'

/* What the first page needs nothing of. */
const members = { $recorderManager: { start: device.record } }

/** Files of records that were saved earlier. */
async function sendWhatWaits(): Promise<void> {
  if (session.mode !== 'online') return
  const ready = await session.hazardReady()
  void sendOutbox()
  if (!ready) return
  const { bindLeft } = await import('./components/m-video/attachments')
  await bindLeft(messages)
}

/** `worksOffline`: pages that go on without a network. */
export function startTheRest(app: App, worksOffline: (route: string) => boolean): void {
  Object.assign(app.config.globalProperties, members)
  startLocalTables(app)
  useAddressService(namePlace)
  watchNetwork(worksOffline)
  addEventListener('online', () => void sendWhatWaits())
  watch(
    // Another token is another sign-in: after a lost session as well as after work without a network.
    () => session.mode === 'online' && session.isOpen() && session.training().BladeAuth,
    (signedIn) => signedIn && sendWhatWaits(),
    { immediate: true },
  )
  // Broken off at the camera, and the app was started anew.
  if (!pages.stack.some(({ route }) => route.startsWith('pages/register/'))) void forgetRegistration()
}

declare module 'vue' {
  interface ComponentCustomProperties {
    $recorderManager: (typeof members)['$recorderManager']
  }
}
