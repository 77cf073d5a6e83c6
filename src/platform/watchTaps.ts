/*
 * Watches the taps in this document, so that the second tap of a double tap does nothing. `stack/tapBlock.ts` decides
 * which taps are second taps, and `secondTick.ts` decides this for ticks.
 *
 * | event             | what it decides                         | why                                               |
 * | ----------------- | --------------------------------------- | ------------------------------------------------- |
 * | `pointerdown`     | whether the touch may be a second tap   | maps react to this event                          |
 * | `pointerup`       | when the tap has ended                  | a slow finger can leave the screen after a block  |
 * | `pointercancel`   | that the touch is no tap                | the user scrolls                                  |
 * | `mousedown`       | whether the tap is a second tap         | two touches may have begun before the first click |
 * | `click`           | whether the tap counts                  | buttons and ticks react to this event             |
 * | `click`, bubbling | whether the tap has changed its control | the page has just handled the click               |
 * | `keydown`         | that the next tap on a tick is intended | the user has done something else                  |
 */
import { forgetTick, isSecondTick } from './secondTick'
import { RADIUS_PX, SECOND_TAP_MS } from './stack/tapBlock'

// Without `tabindex`, so that a map is not a control: the next corner of a shape may be close to the last one.
const CONTROLS =
  'a, button, input, label, select, textarea, [role=button], [role=checkbox], [role=option], [role=radio]'
const controlAt = (x: number, y: number) => document.elementFromPoint(x, y)?.closest(CONTROLS)
/** Returns the text of a control, and whether it is open. A button with only an icon has its text in its label. */
const contentOf = (control?: Element | null) =>
  ['aria-expanded', 'aria-label'].map((name) => control?.getAttribute(name)).join() + control?.textContent

/** If a tap seems to have waited longer, its time is wrong, for example because the browser uses another clock. */
const MAX_WAIT_MS = 5000

/** Keeps an event from the page, and from moving the focus. */
function ignore(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/**
 * `onTap` gets the place of each tap, and how long the tap has waited for a busy phone. If it returns `true`, this is a
 * second tap, and does nothing. `onChange` is called if a tap on a control has put another control at its place, or has
 * changed the text of the control.
 */
export function watchTaps(onTap: (x: number, y: number, waitMs: number) => boolean, onChange: () => void) {
  /** The last touch. `time`: when the finger has left the screen, or has touched it if it is still there. */
  let lastTouch: { x: number; y: number; time: number } | undefined
  /**
   * When the tap has ended, and whether it is a second tap. `decide` sets both at `pointerdown`, and again at
   * `mousedown`. The `click` of the tap comes after these events, and reads what was decided last.
   */
  let tapTime = 0
  let isSecondTap = false
  /** The control that was clicked last, as it was before the click; `undefined` after the search for its change. */
  let lastClick: { x: number; y: number; control: Element; content: string } | undefined

  function findChange() {
    if (!lastClick) return
    const control = controlAt(lastClick.x, lastClick.y)
    if (control === lastClick.control && contentOf(control) === lastClick.content) return
    lastClick = undefined
    onChange()
  }
  function decide({ clientX, clientY }: MouseEvent, time: number) {
    // Look now: while a slow phone handles the first tap, the second tap waits, and then arrives before the timer.
    findChange()
    const now = performance.now()
    tapTime = time > now || now - time > MAX_WAIT_MS ? now : time
    isSecondTap = onTap(clientX, clientY, now - tapTime)
  }

  const listen = <T extends keyof WindowEventMap>(name: T, listener: (event: WindowEventMap[T]) => void) =>
    window.addEventListener(name, listener, { capture: true })
  listen('pointerdown', (event) => {
    lastTouch = { x: event.clientX, y: event.clientY, time: event.timeStamp }
    decide(event, lastTouch.time)
    // Don't prevent `mousedown`: after a long press, it decides again.
    if (isSecondTap) event.stopImmediatePropagation()
  })
  listen('pointerup', ({ timeStamp }) => lastTouch && (lastTouch.time = timeStamp))
  listen('pointercancel', () => (lastTouch = undefined))
  listen('mousedown', (event) => {
    // On an iPhone, only events of the touch have its time. A screen reader sends no touch.
    const isOfTouch = lastTouch && Math.hypot(event.clientX - lastTouch.x, event.clientY - lastTouch.y) < RADIUS_PX
    decide(event, isOfTouch ? lastTouch!.time : event.timeStamp)
    if (isSecondTap) ignore(event)
  })
  listen('click', (event) => {
    const { clientX: x, clientY: y, detail, target } = event
    const touchOfClick = lastTouch
    // Later presses of a screen reader at this place must not get the time of the touch.
    setTimeout(() => lastTouch === touchOfClick && (lastTouch = undefined), SECOND_TAP_MS)
    // A click by keyboard has `detail` 0, and no place.
    if (detail && isSecondTap) return ignore(event)
    if (isSecondTick(target as Element, detail ? tapTime : performance.now())) return ignore(event)
    const control = detail && controlAt(x, y)
    if (!control) return
    lastClick = { x, y, control, content: contentOf(control) }
    // Later changes at this place have other reasons, such as a response of the server.
    setTimeout(() => {
      findChange()
      lastClick = undefined
    })
  })
  // Look for a change before the next `mousedown`, too. In a local web page that event is too late for the pane: the
  // browser has already sent the tap to the frame.
  window.addEventListener('click', findChange)
  listen('keydown', forgetTick)
}
