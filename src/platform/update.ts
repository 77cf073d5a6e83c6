import type { Update } from './types'

const TAKE_OVER_MS = 10_000
const WAKE_UP_INTERVAL_MS = 1500

const registration = async () => ('serviceWorker' in navigator ? navigator.serviceWorker.getRegistration() : undefined)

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
    const current = await registration()
    // Without a service worker nothing is cached, so the next start loads the new build anyway.
    if (!current) return true
    const onProgress = ({ data }: MessageEvent) => data?.update === 'progress' && progress(data.percent)
    navigator.serviceWorker.addEventListener('message', onProgress)
    try {
      if (!current.waiting && !current.installing) await current.update()
      return current.installing ? await waitForInstall(current.installing) : true
    } catch {
      return false
    } finally {
      navigator.serviceWorker.removeEventListener('message', onProgress)
    }
  },

  async install() {
    const current = await registration()
    if (!current) return true
    const next = current.waiting
    if (!next) return false
    const frame = makeWakeUpFrame()
    // Appending the frame again reloads it, so that Chromium tries again to start the new service worker.
    const wakeUpTimer = setInterval(() => document.body.append(frame), WAKE_UP_INTERVAL_MS)
    return new Promise<boolean>((done) => {
      navigator.serviceWorker.addEventListener('controllerchange', () => done(true), { once: true })
      setTimeout(() => done(false), TAKE_OVER_MS)
      next.postMessage('take over')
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
/** Requests the start page of the app from the server. '': no response. */
async function readStartPage(): Promise<string> {
  try {
    const reply = await fetch(location.pathname, { cache: 'no-store' })
    return reply.ok ? await reply.text() : ''
  } catch {
    return ''
  }
}

const RELOADS_KEY = 'app-reloads'
const MOST_RELOADS = 3
/**
 * Reloads the app if scripts fail to load repeatedly although the server responds. Chromium 150 remembers that a script
 * has failed, and requests it again only after a reload.
 */
export function reloadIfScriptsFail(): void {
  let hasFailed = false
  addEventListener('vite:preloadError', async () => {
    const reloads = Number(sessionStorage.getItem(RELOADS_KEY))
    const isRepeated = hasFailed
    hasFailed = true
    if (!isRepeated || reloads >= MOST_RELOADS || !(await readStartPage())) return
    // Don't disturb a user who is typing. The app soon tries to load its missing scripts again.
    if (document.activeElement?.matches('input, textarea')) return
    sessionStorage.setItem(RELOADS_KEY, String(reloads + 1))
    location.reload()
  })
}

/** Whether the server has a newer build. The server then no longer has the files of the running build. */
async function isBuildReplaced(): Promise<boolean> {
  const script = document.querySelector('script[type=module][src]')?.getAttribute('src')
  const startPage = await readStartPage()
  return Boolean(script && startPage) && !startPage.includes(script!)
}

const RELOADED_KEY = 'app-reloaded'
/**
 * Reloads the app if a file is missing because the server has a newer build. Returns whether the app reloads. The app
 * reloads only once until a page has loaded, so that it can't reload forever.
 */
export async function reloadIfReplaced(): Promise<boolean> {
  if (sessionStorage.getItem(RELOADED_KEY) || !(await isBuildReplaced())) return false
  sessionStorage.setItem(RELOADED_KEY, '1')
  location.reload()
  return true
}
export const clearReloadMark = () => sessionStorage.removeItem(RELOADED_KEY)
