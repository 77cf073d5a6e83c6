/* Turns mouse events into touch events on computers, because the draggable parts of the app listen to touch only. */

/** The touch emulator ignores mouse events inside an element with this attribute. */
const EMULATOR_OFF = 'data-no-touch-simulate'
/** If the mouse moves farther than this while its button is pressed, this is a drag and not a click. */
const DRAG_THRESHOLD_PX = 15

export function emulateTouchWithMouse(): void {
  if (!matchMedia('(pointer: fine)').matches) return
  const root = document.documentElement
  const switchEmulatorOff = (isOff: boolean) => root.toggleAttribute(EMULATOR_OFF, isOff)
  let pressEvent: PointerEvent | undefined
  let wasDragged = false
  const listen = <T extends keyof WindowEventMap>(name: T, listener: (event: WindowEventMap[T]) => void) =>
    window.addEventListener(name, listener, { capture: true, passive: name === 'touchstart' })

  listen('pointerdown', (event) => {
    pressEvent = event
    wasDragged = false
    // Only the left mouse button simulates a touch. The other buttons open menus.
    switchEmulatorOff(event.button > 0)
  })
  // Turn the emulator off for real touches: a laptop may have a touch screen, and the browser repeats each touch as
  // mouse events.
  listen('touchstart', ({ isTrusted }) => isTrusted && switchEmulatorOff(true))
  listen('pointermove', ({ buttons }) => {
    if (!pressEvent || buttons) return
    // If the button is released over a menu of the browser, the browser sends no `mouseup`. Send it now.
    root.dispatchEvent(new MouseEvent('mouseup', pressEvent))
    pressEvent = undefined
  })
  listen('pointerup', ({ clientX, clientY }) => {
    wasDragged =
      !!pressEvent && Math.hypot(clientX - pressEvent.clientX, clientY - pressEvent.clientY) > DRAG_THRESHOLD_PX
    pressEvent = undefined
  })
  // Suppress the click at the end of a drag. A click by keyboard has `detail` 0 and must still work.
  listen('click', (event) => {
    if (!wasDragged || !event.detail) return
    event.preventDefault()
    event.stopPropagation()
  })
  // Prevent the browser from dragging the picture or link itself.
  listen('dragstart', (event) => event.preventDefault())

  // The emulator does nothing if the browser has touch events, so hide them.
  Reflect.deleteProperty(window, 'ontouchstart')
  import('@vant/touch-emulator').catch(() => undefined)
}
