/*
 * Keeps the build on the phone, so that the app starts without a network. It serves files of the build and nothing else:
 * server calls, settings and other servers pass by untouched.
 */
import { isOwnPage, keyOf, ownFile, type BuildFile } from './platform/update/files'

declare const self: ServiceWorkerGlobalScope & { __WB_MANIFEST: BuildFile[] }

const CACHE = 'build'
/** A browser opens six connections to a server: the rest is for whoever is signing in meanwhile. */
const AT_ONCE = 3
const root = self.registration.scope
const files = self.__WB_MANIFEST

async function tell(message: object): Promise<void> {
  for (const client of await self.clients.matchAll({ includeUncontrolled: true })) client.postMessage(message)
}

/** Never what a server or somebody before it says in place of the file: it would stay. */
async function fetchFile(file: BuildFile, cache: RequestCache): Promise<Response> {
  const { url, integrity } = file
  const answer = await fetch(new URL(url, root), { cache, integrity })
  if (!answer.ok) throw new Error(`${url}: ${answer.status}`)
  if (integrity) return answer
  if (url.endsWith('.html')) {
    const text = await answer.text()
    if (!isOwnPage(text, file, root, files)) throw new Error(`${url}: not of this build`)
    // No browser starts an app from an answer that was sent on from another address.
    return new Response(text, answer)
  }
  // Some hosts call a page whatever they do not know.
  const isPage = /html/i.test(answer.headers.get('content-type') ?? '')
  if (isPage && /^\s*<(?!svg|\?xml)/i.test(await answer.clone().text())) throw new Error(`${url}: a page`)
  return answer
}

/** Files of the running build that did not change are not fetched again. */
async function fetchBuild(): Promise<void> {
  const cache = await caches.open(CACHE)
  const left = [...files]
  let done = 0
  const work = async () => {
    for (let file = left.pop(); file; file = left.pop()) {
      const key = keyOf(file, root)
      // What lies in the browser's own store may have come in part, and the server may say that it has not changed.
      if (!(await cache.match(key)))
        await cache.put(key, await fetchFile(file, 'no-cache').catch(() => fetchFile(file, 'reload')))
      void tell({ update: 'progress', percent: Math.floor((++done / files.length) * 100) })
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, work))
}

async function dropOldBuilds(): Promise<void> {
  const cache = await caches.open(CACHE)
  const mine = new Set(files.map((file) => keyOf(file, root)))
  for (const { url } of await cache.keys()) {
    // The next build is already coming, and would lose what has come: that one cleans up.
    if (self.registration.installing ?? self.registration.waiting) return
    if (!mine.has(url)) await cache.delete(url)
  }
}

self.addEventListener('install', (e) => e.waitUntil(fetchBuild()))

self.addEventListener('activate', (e) => e.waitUntil(dropOldBuilds().then(() => self.clients.claim())))

self.addEventListener('message', (e) => {
  if (e.data === 'take over') void self.skipWaiting()
})

self.addEventListener('fetch', (e) => {
  const file = e.request.method === 'GET' ? ownFile(e.request.url, root, files) : undefined
  if (!file) return
  e.respondWith(
    caches
      .open(CACHE)
      .then((cache) => cache.match(keyOf(file, root)))
      .then((kept) => kept ?? fetch(e.request)),
  )
})
