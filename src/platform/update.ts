import type { Update } from './types'

const TAKE_OVER_MS = 10_000
const WAKE_UP_INTERVAL_MS = 1500

const getRegistration = async () =>
  'serviceWorker' in navigator ? navigator.serviceWorker.getRegistration() : undefined

function waitForInstall(worker: ServiceWorker): Promise<boolean> {
  return new Promise((done) => {
    const checkState = () => {
      if (worker.state === 'installed') done(true)
      else if (worker.state === 'redundant') done(false)
    }
    worker.addEventListener('statechange', checkState)
    checkState()
  })
}

/**
 * Returns a hidden frame that works around a fault of Chromium: if a request restarts the old service worker while it
 * stops, the new service worker has to wait. Chromium tries again to start the new service worker whenever a page
 * opens. An image that opens in a frame counts as a page, too.
 */
function makeWakeUpFrame(): HTMLIFrameElement {
  const frame = document.createElement('iframe')
  frame.hidden = true
  frame.src = 'static/img/app.svg'
  frame.onload = () => frame.remove()
  return frame
}

export const update: Update = {
  version: __VERSION__,

  async download(progress) {
    const registration = await getRegistration()
    // Without a service worker nothing is cached, so the next start loads the new build anyway.
    if (!registration) return true
    const onProgress = ({ data }: MessageEvent) => data?.update === 'progress' && progress(data.percent)
    navigator.serviceWorker.addEventListener('message', onProgress)
    try {
      // `waiting`: the new build is already on the phone. `installing`: its download is running.
      if (!registration.waiting && !registration.installing) await registration.update()
      return registration.installing ? await waitForInstall(registration.installing) : true
    } catch {
      return false
    } finally {
      navigator.serviceWorker.removeEventListener('message', onProgress)
    }
  },

  async install() {
    const registration = await getRegistration()
    if (!registration) return true
    const newWorker = registration.waiting
    if (!newWorker) return false
    const frame = makeWakeUpFrame()
    // Appending the frame again reloads it, so that Chromium tries again to start the new service worker.
    const wakeUpTimer = setInterval(() => document.body.append(frame), WAKE_UP_INTERVAL_MS)
    return new Promise<boolean>((done) => {
      navigator.serviceWorker.addEventListener('controllerchange', () => done(true), { once: true })
      setTimeout(() => done(false), TAKE_OVER_MS)
      newWorker.postMessage('take over')
    }).finally(() => {
      clearInterval(wakeUpTimer)
      frame.remove()
    })
  },

  restart: () => location.reload(),
}

/**
 * Registers the service worker after the first page has loaded. The service worker stores the build on the phone. At
 * later starts, it looks for a new build, and for files that the phone has lost.
 */
export function registerServiceWorker(): void {
  if (!('serviceWorker' in navigator) || import.meta.hot) return
  const register = () =>
    navigator.serviceWorker
      .register('sw.js')
      .then(({ active }) => active?.postMessage('fetch missing files'))
      .catch(() => undefined)
  const begin = () => setTimeout(register, 1500)
  if (document.readyState === 'complete') begin()
  else addEventListener('load', begin, { once: true })
}

// ---- missing files of the running build
/** While one of these functions returns `true`, the app must not reload: a reload would end the work of the user. */
export const reloadObstacles = new Set<() => boolean>()

/** The messages of scripts that have failed to load. A message is repeated only if the server responded meanwhile. */
export const scriptFailures: unknown[] = []
export const watchScripts = () =>
  addEventListener('vite:preloadError', async (event) => {
    const message = (event as { payload?: Error }).payload?.message
    if (!scriptFailures.includes(message) || (await readStartPage())) scriptFailures.push(message)
  })

/** Storage key of the number of reloads after failures of scripts. */
const FAILURE_RELOADS_KEY = 'app-reloads'
const MOST_RELOADS = 3
const countReloads = () => Number(sessionStorage.getItem(FAILURE_RELOADS_KEY))
/**
 * Whether a script has failed to load twice. Chromium 149 remembers that a script has failed, and requests it again only
 * after a reload. Always `false` after `MOST_RELOADS`, so that the app can't reload forever.
 */
export const needsReload = () => countReloads() < MOST_RELOADS && new Set(scriptFailures).size < scriptFailures.length

const START_PAGE_TIMEOUT_MS = 2000
async function requestStartPage(): Promise<string> {
  try {
    const signal = AbortSignal.timeout(START_PAGE_TIMEOUT_MS)
    const reply = await fetch(location.pathname, { cache: 'no-store', signal })
    const text = await reply.text()
    return reply.ok && text.includes('<script') ? text : ''
  } catch {
    return ''
  }
}
let startPageRequest: Promise<string> | undefined
/**
 * Returns the start page of the app on the server. '': no response, or a page that says that the server is down. Calls
 * at the same time share the request: after a failure, `scriptFailures` must be complete before `needsReload` reads it.
 */
const readStartPage = () => (startPageRequest ??= requestStartPage().finally(() => (startPageRequest = undefined)))

/** After this time, the open pages have stored what the user has typed. */
const STORE_INPUT_MS = 1000
/** Storage key that is set after a reload for a newer build, until a page has loaded. */
const BUILD_RELOAD_KEY = 'app-reloaded'
/**
 * Reloads the app if scripts are missing. Returns whether the app reloads. Call this only when the user opens a page or
 * a photo, signs in, or tries again to load a part of a page. `isWaiting`: whether the user still waits for this.
 *
 * | the server has | the app reloads                                                  |
 * | -------------- | ---------------------------------------------------------------- |
 * | a newer build  | once, and again only after a page has loaded (`clearReloadMark`) |
 * | the same build | if a script has failed to load twice (`needsReload`)             |
 * | no response    | never, because the app might not start again                     |
 */
export async function reloadIfScriptsMissing(isWaiting: () => boolean): Promise<boolean> {
  const mayReload = () => isWaiting() && ![...reloadObstacles].some((isMet) => isMet())
  const startPage = mayReload() && (await readStartPage())
  if (!startPage) return false
  const script = document.querySelector('script[type=module][src]')!.getAttribute('src')!
  const hasNewerBuild = !startPage.includes(script)
  if (hasNewerBuild ? sessionStorage.getItem(BUILD_RELOAD_KEY) : !needsReload()) return false
  await new Promise((isStored) => setTimeout(isStored, STORE_INPUT_MS))
  if (!mayReload()) return false
  sessionStorage.setItem(hasNewerBuild ? BUILD_RELOAD_KEY : FAILURE_RELOADS_KEY, String(countReloads() + 1))
  location.reload()
  return true
}
export const clearReloadMark = () => sessionStorage.removeItem(BUILD_RELOAD_KEY)
