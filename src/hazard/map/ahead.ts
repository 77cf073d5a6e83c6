/* The first map opens as fast as any other when its code is there, and compiled, before somebody asks for it. */

/** What the other maps need beyond these is little. */
const PAGES = ['mapSelect', 'mapDraw', 'mapView']

/** Hidden, the page runs its code and stops there: no map is made. false: it did not come. */
const runThrough = (name: string) =>
  new Promise<boolean>((done) => {
    // Out of reach of whoever looks for the app's web-views.
    const place = document.createElement('div')
    const src = new URL(`hybrid/html/views/${name}/page.html`, document.baseURI).href
    const frame = Object.assign(document.createElement('iframe'), { src, hidden: true })
    frame.onload = () => {
      // An error page of the browser cannot be looked into.
      done(Boolean(frame.contentDocument))
      place.remove()
    }
    place.attachShadow({ mode: 'closed' }).append(frame)
    document.body.append(place)
  })

let begun = false
/** Once; without a network the next page at rest tries again. */
export async function fetchMapsAhead(): Promise<void> {
  if (begun) return
  begun = true
  // One after the other: whoever asks the server something meanwhile comes first.
  for (const name of PAGES) if (!(await runThrough(name))) return void (begun = false)
}
