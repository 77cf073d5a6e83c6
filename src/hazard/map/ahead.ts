/* The first map opens as fast as any other when its code is there before somebody asks for it. */

/** What the other maps need beyond these is little. */
const PAGES = ['mapSelect', 'mapDraw', 'mapView']

/** Asked for as the map will ask: the browser then takes it from its cache. */
const fetchPart = (href: string) =>
  new Promise((done) => {
    const rel = href.endsWith('.js') ? 'modulepreload' : 'prefetch'
    const link = Object.assign(document.createElement('link'), { rel, href, crossOrigin: '', fetchPriority: 'low' })
    link.onload = link.onerror = done
    document.head.append(link)
    // Some browsers know no prefetch, and tell nothing.
    setTimeout(done, 5000)
  })

async function fetchAll(): Promise<void> {
  const wanted = new Set<string>()
  for (const name of PAGES) {
    const address = new URL(`hybrid/html/views/${name}/page.html`, document.baseURI)
    const page = new DOMParser().parseFromString(await (await fetch(address)).text(), 'text/html')
    for (const part of page.querySelectorAll('link[href], script[src]'))
      wanted.add(new URL(part.getAttribute('href') ?? part.getAttribute('src')!, address).href)
  }
  // One after the other: whoever asks the server something meanwhile comes first.
  for (const address of wanted) await fetchPart(address)
}

let fetched: Promise<void> | undefined
/** Leaves the code of the maps in the browser's cache, once. An installed app has it on the phone. */
export async function fetchMapsAhead(): Promise<void> {
  if (navigator.serviceWorker?.controller) return
  await (fetched ??= fetchAll().catch(() => void (fetched = undefined)))
}
