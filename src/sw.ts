/* Service worker: stores the build on the phone, so that the app starts offline. It serves only files of the build;
   server calls, settings and other servers pass through it unchanged. */
import { isPageOfBuild, cacheKeyOf, findBuildFile, type BuildFile } from './platform/update/buildFiles'

declare const self: ServiceWorkerGlobalScope & { __WB_MANIFEST: BuildFile[] }

/**
 * Name of the cache. All builds share it, so that unchanged files are not downloaded again. While the next build is being
 * installed, the cache also has files of that build: check `hasNextBuild` before storing or deleting files.
 */
const CACHE = 'build'
/**
 * Number of parallel downloads. A browser opens six connections to a server, and three of them must stay free for a
 * user who is signing in.
 */
const PARALLEL_DOWNLOADS = 3
const root = self.registration.scope
const files = self.__WB_MANIFEST

async function notifyPages(message: object): Promise<void> {
  for (const client of await self.clients.matchAll({ includeUncontrolled: true })) client.postMessage(message)
}

/**
 * Downloads one file of the build. Throws an error if the response is not this file but, for example, an error page,
 * which must not be cached.
 */
async function fetchFile(file: BuildFile, cache: RequestCache): Promise<Response> {
  const { url, integrity } = file
  const response = await fetch(new URL(url, root), { cache, integrity })
  if (!response.ok) throw new Error(`${url}: ${response.status}`)
  if (integrity) return response
  if (url.endsWith('.html')) {
    const text = await response.text()
    if (!isPageOfBuild(text, file, root, files)) throw new Error(`${url}: not of this build`)
    // Return a copy, because no browser starts an app from a redirected response.
    return new Response(text, response)
  }
  // Look into the file, because some hosts declare every unknown file type as HTML.
  const isPage = /html/i.test(response.headers.get('content-type') ?? '')
  if (isPage && /^\s*<(?!svg|\?xml)/i.test(await response.clone().text())) throw new Error(`${url}: a page`)
  return response
}

/**
 * Downloads the build. Files that are the same in the running build are not downloaded again. Stops early if
 * `isCancelled` returns true.
 */
async function fetchBuild(isCancelled = () => false): Promise<void> {
  const cache = await caches.open(CACHE)
  const remaining = [...files]
  let done = 0
  const downloadNext = async () => {
    for (let file = remaining.pop(); file && !isCancelled(); file = remaining.pop()) {
      const key = cacheKeyOf(file, root)
      // The browser's own cache may contain an incomplete file. The server would only confirm that the file has not
      // changed, and not send it again. In this case, download the file without that cache.
      if (!(await cache.match(key)))
        await cache.put(key, await fetchFile(file, 'no-cache').catch(() => fetchFile(file, 'reload')))
      void notifyPages({ update: 'progress', percent: Math.floor((++done / files.length) * 100) })
    }
  }
  await Promise.all(Array.from({ length: PARALLEL_DOWNLOADS }, downloadNext))
}

/** Whether the next build is being installed, or waits until it can become active. */
const hasNextBuild = () => Boolean(self.registration.installing ?? self.registration.waiting)

/** Downloads files again that are missing on the phone, for example because a cleaner app has deleted them. */
async function fetchMissingFiles(): Promise<void> {
  const stored = new Set((await (await caches.open(CACHE)).keys()).map(({ url }) => url))
  if (files.every((file) => stored.has(cacheKeyOf(file, root)))) return
  // Look for a next build first: its files must not be stored as files of this build.
  await self.registration.update()
  // Stop as soon as there is a next build: it has its own files, and can't become active during this download.
  await fetchBuild(hasNextBuild)
}
let pendingFetch: Promise<void> | undefined

async function dropOldBuilds(): Promise<void> {
  const cache = await caches.open(CACHE)
  const current = new Set(files.map((file) => cacheKeyOf(file, root)))
  for (const { url } of await cache.keys()) {
    // Stop if the next build is being installed, because this function would delete its files. The next build does this
    // clean-up later.
    if (hasNextBuild()) return
    if (!current.has(url)) await cache.delete(url)
  }
}

self.addEventListener('install', (e) => e.waitUntil(fetchBuild()))

self.addEventListener('activate', (e) => e.waitUntil(dropOldBuilds().then(() => self.clients.claim())))

self.addEventListener('message', (e) => {
  if (e.data === 'take over') void self.skipWaiting()
  if (e.data === 'fetch missing files')
    e.waitUntil((pendingFetch ??= fetchMissingFiles().finally(() => (pendingFetch = undefined))))
})

self.addEventListener('fetch', (e) => {
  const file = e.request.method === 'GET' ? findBuildFile(e.request.url, root, files) : undefined
  if (!file) return
  e.respondWith(
    caches
      .open(CACHE)
      .then((cache) => cache.match(cacheKeyOf(file, root)))
      .then((kept) => kept ?? fetch(e.request)),
  )
})
