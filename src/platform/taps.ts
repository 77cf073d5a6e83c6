/* Notices when a tap has changed what is under the finger, and ignores the second tap if a busy phone handles it late.
   Many users tap everything twice, and the second tap must not press what the first tap has put there, nor clear what it
   has ticked. */

// Without `tabindex`, so that a map is not a control: the next corner of a shape may be close to the last one.
const CONTROLS =
  'a, button, input, label, select, textarea, [role=button], [role=checkbox], [role=option], [role=radio]'

/** Keeps an event from the page, from the other listeners of this file, and from moving the focus. */
function ignore(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}

const controlAt = (x: number, y: number) => document.elementFromPoint(x, y)?.closest(CONTROLS)
/** Returns the text of a control, and whether it is open. A button with only an icon has its text in its label. */
const contentOf = (control?: Element | null) =>
  ['aria-expanded', 'aria-label'].map((name) => control?.getAttribute(name)).join() + control?.textContent

/** Controls that a second tap can set back. In a native checkbox it is the box, in a rating a star. */
const TICKS = 'input[type=checkbox], [role=checkbox], [role=option], [role=radio], [role=switch], [aria-pressed]'
/** Returns the tick that a tap on this element changes. A tap anywhere on a card changes the tick of the card. */
const tickOf = (element: Element) =>
  element.closest(TICKS) ?? element.closest('article')?.querySelector('[role=checkbox]')

/**
 * Ignores a second tap on the same tick for 0.35 s. Quick taps on other ticks count, however close they are. If the
 * user taps the text of a native checkbox, the browser also clicks its box. Only the click on the box counts as a tap.
 */
function ignoreSecondTicks(timeOf: (click: MouseEvent) => number) {
  let lastTick: Element | undefined
  /** When a tap on the last tick counts again. */
  let until = 0
  const onClick = (event: MouseEvent) => {
    const target = event.target as Element
    const tick = tickOf(target)
    if (!tick) {
      // After a tap on another control, the next tap on the tick is intended.
      if (!target.closest('label')) lastTick = undefined
      return
    }
    if (tick === lastTick && timeOf(event) < until) {
      // The browser has already changed a native box, and now changes it back.
      event.preventDefault()
      event.stopPropagation()
      return
    }
    lastTick = tick
    until = Infinity
    // Begin when the browser shows the tick: on a slow phone this can take longer than the second tap.
    requestAnimationFrame(() => (until = performance.now() + 350))
  }
  window.addEventListener('click', onClick, { capture: true })
  // A key that is pressed twice is intended.
  window.addEventListener('keydown', () => (lastTick = undefined), { capture: true })
}

/** If a tap seems to have waited longer, its time is wrong, for example because the browser uses another clock. */
const MAX_WAIT_MS = 5000

/**
 * Watches the taps in this document. `onTap` gets the place of each tap, and how long the tap has waited for a busy
 * phone. If it returns `true`, this is a second tap, and does nothing. `onChange` is called if a tap on a control has
 * put another control at its place, or has changed the text of the control.
 */
export function watchTaps(onTap: (x: number, y: number, waitMs: number) => boolean, onChange: () => void) {
  const listen = (
    name: 'pointerdown' | 'pointerup' | 'pointercancel' | 'mousedown' | 'click',
    listener: (event: MouseEvent) => void,
  ) => window.addEventListener(name, listener, { capture: true })
  let compare: (() => void) | undefined
  /** The last touch. `time`: when the finger has left the screen, or has touched it if it is still there. */
  let touch: { x: number; y: number; time: number } | undefined
  let tapTime = 0
  let isSecondTap = false
  function onPress({ clientX, clientY }: MouseEvent, time: number) {
    // Compare now: while a slow phone handles the first tap, the second tap waits, and then arrives before the timer.
    compare?.()
    const now = performance.now()
    tapTime = now - time > MAX_WAIT_MS ? now : time
    isSecondTap = onTap(clientX, clientY, now - tapTime)
  }
  listen('pointerdown', (event) => {
    touch = { x: event.clientX, y: event.clientY, time: event.timeStamp }
    onPress(event, touch.time)
    // Maps react to `pointerdown`. Don't prevent `mousedown`: after a long press, it decides again.
    if (isSecondTap) event.stopImmediatePropagation()
  })
  listen('pointerup', ({ timeStamp }) => touch && (touch.time = timeStamp))
  // A scroll ends without a tap.
  listen('pointercancel', () => (touch = undefined))
  // The browser sends `mousedown` right before `click`, but both touches may have begun before the first click.
  listen('mousedown', (event) => {
    // On an iPhone, only events of the touch have its time. A screen reader sends no touch.
    const isOfTouch = touch && Math.hypot(event.clientX - touch.x, event.clientY - touch.y) < 32
    onPress(event, isOfTouch ? touch!.time : event.timeStamp)
    if (isSecondTap) ignore(event)
  })
  listen('click', (event) => {
    const usedTouch = touch
    setTimeout(() => touch === usedTouch && (touch = undefined), 350)
    // A click by keyboard has `detail` 0, and no place.
    if (isSecondTap && event.detail) ignore(event)
  })
  ignoreSecondTicks(({ detail }) => (detail ? tapTime : performance.now()))
  listen('click', ({ clientX, clientY, detail }) => {
    const tapped = controlAt(clientX, clientY)
    if (!tapped || !detail) return
    const contentBefore = contentOf(tapped)
    compare = () => {
      const control = controlAt(clientX, clientY)
      if (control === tapped && contentOf(control) === contentBefore) return
      compare = undefined
      onChange()
    }
    setTimeout(() => {
      compare?.()
      compare = undefined
    })
  })
  // If both touches have begun before the first click, the second click follows at once. So compare right after the
  // click, too. In a framed page `mousedown` would be too late: the browser has already sent the tap to the frame.
  window.addEventListener('click', () => compare?.())
}
