/*
 * Loads the code of the maps before the user needs one. The browser then has it downloaded and compiled, and the first
 * map opens as fast as later ones.
 */

/** Web pages to preload. The other maps need little code beyond these. */
const PAGES = ['mapSelect', 'mapDraw', 'mapView']

/** Loads a map's web page in a hidden frame: its code runs but creates no map. Returns whether the page was loaded. */
const loadHidden = (name: string) =>
  new Promise<boolean>((done) => {
    // A closed shadow root hides the frame from code that searches for the app's web-views.
    const host = document.createElement('div')
    const src = new URL(`hybrid/html/views/${name}/page.html`, document.baseURI).href
    const frame = Object.assign(document.createElement('iframe'), { src, hidden: true })
    frame.onload = () => {
      // Scripts have no access to an error page of the browser.
      done(Boolean(frame.contentDocument))
      host.remove()
    }
    host.attachShadow({ mode: 'closed' }).append(frame)
    document.body.append(host)
  })

let isStarted = false
/** Preloads the maps, once. If that fails, the next call tries again. */
export async function preloadMaps(): Promise<void> {
  if (isStarted) return
  isStarted = true
  // Load one page after the other, so that requests of the user don't have to wait.
  for (const name of PAGES) if (!(await loadHidden(name))) return void (isStarted = false)
}
