/*
 * Loads the code of the maps before the user opens a map. The browser then has already downloaded and compiled the
 * code, so the first map opens as fast as later maps.
 */

/** Web pages to preload. They contain most of the code that the other maps need. */
const PAGES = ['mapSelect', 'mapDraw', 'mapView']

/**
 * Loads the web page of a map in a hidden frame, where its code creates no map. Returns whether the page was loaded.
 */
const loadHidden = (name: string) =>
  new Promise<boolean>((done) => {
    // A closed shadow root hides the frame from code that searches for the app's web-views.
    const host = document.createElement('div')
    const src = new URL(`hybrid/html/views/${name}/page.html`, document.baseURI).href
    const frame = Object.assign(document.createElement('iframe'), { src, hidden: true })
    frame.onload = () => {
      // If the web page can't be loaded, the frame shows an error page of the browser. The app can't access that page,
      // so `contentDocument` is `null`.
      done(Boolean(frame.contentDocument))
      host.remove()
    }
    host.attachShadow({ mode: 'closed' }).append(frame)
    document.body.append(host)
  })

let isStarted = false
/** Preloads the maps. Later calls do nothing, unless an earlier call has failed. */
export async function preloadMaps(): Promise<void> {
  if (isStarted) return
  isStarted = true
  // Load the pages one after the other, so that other requests of the app don't have to wait.
  for (const name of PAGES) {
    if (await loadHidden(name)) continue
    isStarted = false
    return
  }
}
