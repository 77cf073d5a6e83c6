/* What is dragged in the app hears fingers only: where people work with a mouse, that is one. */

/** On an element with it the emulator stays silent. */
const SILENT = 'data-no-touch-simulate'
/** A hand that presses moves less. */
const SLOP = 15

export function mouseAsFinger(): void {
  if (!matchMedia('(pointer: fine)').matches) return
  const root = document.documentElement
  const silence = (is: boolean) => root.toggleAttribute(SILENT, is)
  let pressed: PointerEvent | undefined
  let dragged = false
  const listen = <T extends keyof WindowEventMap>(name: T, hear: (event: WindowEventMap[T]) => void) =>
    window.addEventListener(name, hear, { capture: true, passive: name === 'touchstart' })

  listen('pointerdown', (event) => {
    pressed = event
    dragged = false
    // The other buttons open menus.
    silence(event.button > 0)
  })
  // A laptop may have both: the browser repeats a tap on its screen with the mouse's events.
  listen('touchstart', ({ isTrusted }) => isTrusted && silence(true))
  listen('pointermove', ({ buttons }) => {
    if (!pressed || buttons) return
    // It was let go over a menu of the browser, which tells nobody.
    root.dispatchEvent(new MouseEvent('mouseup', pressed))
    pressed = undefined
  })
  listen('pointerup', ({ clientX, clientY }) => {
    dragged = !!pressed && Math.hypot(clientX - pressed.clientX, clientY - pressed.clientY) > SLOP
    pressed = undefined
  })
  // A finger that has dragged does not click; a key does, without a count.
  listen('click', (event) => {
    if (!dragged || !event.detail) return
    event.preventDefault()
    event.stopPropagation()
  })
  // The browser would drag pictures and links away from under it.
  listen('dragstart', (event) => event.preventDefault())

  // The emulator does nothing where there is a touch screen, too.
  Reflect.deleteProperty(window, 'ontouchstart')
  import('@vant/touch-emulator').catch(() => undefined)
}
