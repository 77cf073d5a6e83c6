/* The demo of the map kit, with the pieces that its page has to bring. */
import { startDemo } from '@/webkit/demo/page'
import { referencePage, sampleShell } from '@/webkit/demo/samples'

// Its pictures lie beside the place of such a page.
const place = new URL('../../hybrid/html/js/ol/', location.href).href
document.head.append(Object.assign(document.createElement('base'), { href: place }))
await startDemo()
const { changaeLoadType } = window as unknown as { changaeLoadType(link: EventTarget | null): void }
for (const way of ['intranet', 'offline', 'online'])
  document.getElementById(way)!.addEventListener('click', (e) => {
    e.preventDefault()
    changaeLoadType(e.currentTarget)
  })
referencePage()
Object.assign(window, { shell: sampleShell(), ready: true })
