import { watch, type App } from 'vue'
import { forgetRegistration, takeOverHere } from './common/script/halfDone'
import { settleNewcomers } from './common/script/localUser'
import { watchNetwork } from './common/script/network'
import { sendOutbox } from './common/script/outbox'
import { namePlace } from './common/script/places'
import { session } from './common/script/session'
import { isExaminer } from './common/tabs'
import { hasHub, hub } from './hazard/hub/menu'
import { countAgain } from './hazard/hub/waiting'
import { fetchMapsAhead } from './hazard/map/ahead'
import { startLocalTables } from './localTables'
import { installMembers } from './members'
import { bus } from './platform/bus'
import { messages } from './platform/messages'
import { answerByKey } from './platform/messages/keys'
import { mouseAsFinger } from './platform/mouse'
import { pages } from './platform/pages'
import { storage } from './platform/storage'
import { useAddressService } from './platform/device'

/** Files of records that were saved earlier, declarations of patrols that are in, and ranges that follow their point. */
async function sendWhatWaits(): Promise<void> {
  if (session.mode !== 'online') return
  const ready = await session.hazardReady()
  void sendOutbox()
  if (isExaminer(String(storage.get('role_name')))) {
    const { offerSheets } = await import('./training/sentSheets')
    void offerSheets(messages, ({ id }) => pages.push('pages/appraisal/detail/Operat', { id }))
  }
  if (!ready) return
  const { sendOwed } = await import('./common/hazard/handIn')
  void sendOwed()
  const { moveRanges } = await import('./common/hazard/newCode')
  void moveRanges()
  const { offerDownloads } = await import('./hazard/offline/leftDownloads')
  void offerDownloads(messages, (route) => pages.push(route))
  const { bindLeft } = await import('./components/m-video/attachments')
  await bindLeft(messages)
}

/** Two windows are one phone: who has signed in last is meant in both. */
function watchOtherWindows(): void {
  const look = () => {
    if (!session.changedHands(pages.stack.map(({ route }) => route))) return
    bus.emit('changedHands')
    location.reload()
  }
  addEventListener('storage', look)
  // A window that was asleep has heard nothing.
  document.addEventListener('visibilitychange', () => document.hidden || look())
}

/** A page has come to rest when somebody has looked at it for so long. */
const REST = 1500

/** Says above the tabs and in the hub how much waits on the phone. */
function watchWaiting(): void {
  const TELLS = ['pages/index', 'pages/application/application']
  // The first count fetches much code.
  let after = REST
  const look = () =>
    setTimeout(() => {
      after = 0
      if (hub.shown && TELLS.includes(pages.stack.at(-1)?.route ?? '')) void countAgain()
    }, after)
  watch(() => [hub.shown, pages.stack.at(-1)], look, { immediate: true })
  // A save may end after its page was left.
  bus.on('disasterAddSuccess', look)
}

interface Style {
  /** Goes on without a network. */
  offline?: true
  /** Leads to a map, as nearly all of them do. */
  hazard?: true
}
export function startTheRest(app: App, styleOf: (route: string) => Style): void {
  installMembers(app)
  mouseAsFinger()
  answerByKey()
  takeOverHere()
  watchOtherWindows()
  // What a sign-out does is there without a network, too: nothing is left to the next person.
  import('./common/script/papers').catch(() => undefined)
  import('./common/script/Im').catch(() => undefined)
  startLocalTables(app)
  // Whoever closed the app right after his sign-in.
  void settleNewcomers()
  useAddressService(namePlace)
  watchNetwork({
    worksOffline: ({ route, api }) => Boolean(styleOf(api.shownRoute?.() ?? route).offline),
    hasHub,
    countWaiting: countAgain,
  })
  watchWaiting()
  addEventListener('online', () => void sendWhatWaits())
  watch(
    // Another token is another sign-in: after a lost session as well as after work without a network.
    () => session.mode === 'online' && session.isOpen() && session.training().BladeAuth,
    (signedIn) => signedIn && sendWhatWaits(),
    { immediate: true },
  )
  watch(
    () => pages.stack.at(-1),
    (page, _, leave) => {
      if (!page || !styleOf(page.route).hazard) return
      const rest = setTimeout(fetchMapsAhead, REST)
      leave(() => clearTimeout(rest))
    },
    { immediate: true },
  )
  // Broken off at the camera, and the app was started anew.
  if (!pages.stack.some(({ route }) => route.startsWith('pages/register/'))) void forgetRegistration()
}
