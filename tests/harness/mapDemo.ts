/* The demo of the map kit, with the elements that its page has to provide. */
import { startDemo } from '@/webkit/demo/page'
import { setUpReferencePage, createSideMenuState } from '@/webkit/demo/samples'

// Make relative URLs start at the folder of the page that usually shows the demo, because the images of the demo are
// there.
const demoFolder = new URL('../../hybrid/html/js/ol/', location.href).href
document.head.append(Object.assign(document.createElement('base'), { href: demoFolder }))
await startDemo()
const { changaeLoadType } = window as unknown as { changaeLoadType(link: EventTarget | null): void }
for (const way of ['intranet', 'offline', 'online'])
  document.getElementById(way)!.addEventListener('click', (e) => {
    e.preventDefault()
    changaeLoadType(e.currentTarget)
  })
setUpReferencePage()
Object.assign(window, { shell: createSideMenuState(), ready: true })
