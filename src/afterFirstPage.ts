/* Everything that the app starts after its first page has opened: services, and work that was left unfinished. */
import { watch, type App } from 'vue'
import { clearRegistration, restoreInputAfterReload } from './common/script/unfinishedInput'
import { copyRecentSignInsToTable } from './common/script/localUser'
import { watchNetwork } from './common/script/network'
import { sendPendingFiles } from './common/script/outbox'
import { findAddress } from './common/script/addresses'
import { session } from './common/script/session'
import { isExaminerRole } from './common/tabs'
import { hasHub as hasOfflineWork, hubState } from './hazard/hub/menu'
import { countPendingUploads } from './hazard/hub/pendingCount'
import { preloadMaps } from './hazard/map/preloadMaps'
import { setUpLocalTables } from './localTables'
import { installTemplateServices } from './templateServices'
import { bus } from './platform/bus'
import { messages } from './platform/messages'
import { enableKeyboardAnswers } from './platform/messages/keyboardAnswers'
import { emulateTouchWithMouse } from './platform/mouse'
import { pages } from './platform/pages'
import { storage } from './platform/storage'
import { setAddressService } from './platform/device'
import { blockSecondTap, rememberTap } from './platform/stack/tapBlock'
import { watchTaps } from './platform/watchTaps'

/**
 * Finishes pending work: uploads files, sends the declarations of submitted patrols, and moves ranges to the new codes
 * of their points. Asks the user whether to send unconfirmed marking sheets again, and whether to continue interrupted
 * downloads.
 */
async function resumePendingWork(): Promise<void> {
  if (session.mode !== 'online') return
  const hasHazardData = await session.ensureHazardData()
  void sendPendingFiles()
  if (isExaminerRole(String(storage.get('role_name')))) {
    const { offerToResendSheet } = await import('./training/unconfirmedSheets')
    void offerToResendSheet(messages, ({ id }) => pages.push('pages/appraisal/detail/Operat', { id }))
  }
  // The work below belongs to the hazard side.
  if (!hasHazardData) return
  const { retryPendingSubmissions } = await import('./common/hazard/submitPatrol')
  void retryPendingSubmissions()
  const { updatePendingRangeCodes } = await import('./common/hazard/updateRangeCodes')
  void updatePendingRangeCodes()
  const { offerToResumeDownloads } = await import('./hazard/offline/resumeDownloads')
  void offerToResumeDownloads(messages, (route) => pages.push(route))
  const { resumeUploads } = await import('./components/m-video/resumeUploads')
  await resumeUploads(messages)
}

/** Resumes pending work now, and again whenever a user signs in or the phone is online again. */
function resumePendingWorkWhenOnline(): void {
  addEventListener('online', () => void resumePendingWork())
  watch(
    // This value changes with every sign-in and every return from offline work.
    () => session.mode === 'online' && session.isOpen() && session.trainingCredentials().BladeAuth,
    (signedIn) => signedIn && resumePendingWork(),
    { immediate: true },
  )
}

/**
 * Reloads this window if a user has signed in or out in another window, and the pages of this window belong to another
 * user. All windows share one session.
 */
function watchOtherWindows(): void {
  const check = () => {
    if (!session.pagesBelongToOther(pages.stack.map(({ route }) => route))) return
    bus.emit('changedHands')
    location.reload()
  }
  addEventListener('storage', check)
  // Check again when this window becomes visible. In the background it may have missed the event that another window
  // has changed the session.
  document.addEventListener('visibilitychange', () => document.hidden || check())
}

/**
 * Background work that loads much code starts this long after a page has opened, so that it does not slow the page
 * down.
 */
const REST_MS = 1500

/** Updates the number of pending uploads that is shown above the tabs and in the hazard hub. */
function updatePendingCount(): void {
  const COUNT_ROUTES = ['pages/index', 'pages/application/application']
  // Delay the first count, because it loads much code.
  let delay = REST_MS
  const count = () =>
    setTimeout(() => {
      delay = 0
      if (hubState.shown && COUNT_ROUTES.includes(pages.stack.at(-1)?.route ?? '')) void countPendingUploads()
    }, delay)
  watch(() => [hubState.shown, pages.stack.at(-1)], count, { immediate: true })
  // A save can end after the user has left its page. The count at the page change was then too early, so count again.
  bus.on('disasterAddSuccess', count)
}

interface PageOptions {
  /** The page works offline. */
  offline?: true
  /** The page needs the hazard back-end. Nearly all of these pages lead to a map, so the maps are preloaded. */
  hazard?: true
}
type FindPageOptions = (route: string) => PageOptions

/** Preloads the maps while the user looks at a page that probably leads to a map. */
function preloadMapsOnHazardPages(optionsOf: FindPageOptions): void {
  watch(
    () => pages.stack.at(-1),
    (page, _, onCleanup) => {
      if (!page || !optionsOf(page.route).hazard) return
      const timer = setTimeout(preloadMaps, REST_MS)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
}

export function startAfterFirstPage(app: App, optionsOf: FindPageOptions): void {
  installTemplateServices(app)
  emulateTouchWithMouse()
  watchTaps(rememberTap, blockSecondTap)
  enableKeyboardAnswers()
  restoreInputAfterReload()
  watchOtherWindows()
  // Load the code of the sign-out in advance. Offline it could not be loaded, and the user's data would stay on the
  // phone.
  import('./common/script/temporaryFiles').catch(() => undefined)
  import('./common/script/Im').catch(() => undefined)
  setUpLocalTables(app)
  // Finish storing a sign-in that was interrupted because the app was closed.
  void copyRecentSignInsToTable()
  setAddressService(findAddress)
  watchNetwork({
    worksOffline: ({ route, api }) => Boolean(optionsOf(api.shownRoute?.() ?? route).offline),
    hasOfflineWork,
    countPending: countPendingUploads,
  })
  updatePendingCount()
  resumePendingWorkWhenOnline()
  preloadMapsOnHazardPages(optionsOf)
  // Delete a registration that waited for the face check, unless its page was restored after a restart.
  if (!pages.stack.some(({ route }) => route.startsWith('pages/register/'))) void clearRegistration()
}
