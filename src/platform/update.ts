import type { Update } from './types'

const TAKE_OVER_MS = 10_000
const REMIND_MS = 1500

const registration = async () => ('serviceWorker' in navigator ? navigator.serviceWorker.getRegistration() : undefined)

function settled(worker: ServiceWorker): Promise<boolean> {
  return new Promise((done) => {
    const look = () => {
      if (worker.state === 'installed') done(true)
      else if (worker.state === 'redundant') done(false)
    }
    worker.addEventListener('statechange', look)
    look()
  })
}

/**
 * A call of the app that comes while the old worker stops starts it anew, and Chromium then forgets the next one until the
 * old has rested for long. It thinks of it whenever a page opens: a picture of the build is one, too.
 */
function reminder(): HTMLIFrameElement {
  const frame = document.createElement('iframe')
  frame.hidden = true
  frame.src = 'static/img/app.svg'
  frame.onload = () => frame.remove()
  return frame
}

export const update: Update = {
  version: __VERSION__,

  async download(progress) {
    const own = await registration()
    // Without a worker nothing is kept: the next start is the new build.
    if (!own) return true
    const hear = ({ data }: MessageEvent) => data?.update === 'progress' && progress(data.percent)
    navigator.serviceWorker.addEventListener('message', hear)
    try {
      if (!own.waiting && !own.installing) await own.update()
      return own.installing ? await settled(own.installing) : true
    } catch {
      return false
    } finally {
      navigator.serviceWorker.removeEventListener('message', hear)
    }
  },

  async install() {
    const own = await registration()
    if (!own) return true
    const next = own.waiting
    if (!next) return false
    const frame = reminder()
    // Put there again it opens again.
    const reminding = setInterval(() => document.body.append(frame), REMIND_MS)
    return new Promise<boolean>((done) => {
      navigator.serviceWorker.addEventListener('controllerchange', () => done(true), { once: true })
      setTimeout(() => done(false), TAKE_OVER_MS)
      next.postMessage('take over')
    }).finally(() => {
      clearInterval(reminding)
      frame.remove()
    })
  },

  restart: () => location.reload(),
}

/** Puts the build on the phone once the first page is through, and looks for a new one at each later start. */
export function keepBuild(): void {
  if (!('serviceWorker' in navigator) || import.meta.hot) return
  const begin = () => setTimeout(() => void navigator.serviceWorker.register('sw.js').catch(() => undefined), 1500)
  if (document.readyState === 'complete') begin()
  else addEventListener('load', begin, { once: true })
}

// ---- a file that does not come
/** After a deployment the files of the running build are gone from the server. */
async function replaced(): Promise<boolean> {
  const script = document.querySelector('script[type=module][src]')?.getAttribute('src')
  try {
    const reply = await fetch(location.pathname, { cache: 'no-store' })
    return Boolean(script) && reply.ok && !(await reply.text()).includes(script!)
  } catch {
    return false
  }
}

const RELOADED = 'app-reloaded'
/** Starts anew when a file is missing because of that. Once, until something has loaded. */
export async function takeNewBuild(): Promise<boolean> {
  if (sessionStorage.getItem(RELOADED) || !(await replaced())) return false
  sessionStorage.setItem(RELOADED, '1')
  location.reload()
  return true
}
export const hasLoaded = () => sessionStorage.removeItem(RELOADED)
