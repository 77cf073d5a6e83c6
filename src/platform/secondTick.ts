/* Recognises a second tap on the same tick: it must not clear what the first tap has ticked. Quick taps on other ticks
   count, however close they are. */
import { SECOND_TAP_MS } from './stack/tapBlock'

/** Controls that a second tap can set back. In a native checkbox it is the box, in a rating a star. */
const TICKS = 'input[type=checkbox], [role=checkbox], [role=option], [role=radio], [role=switch], [aria-pressed]'
/** Returns the tick that a tap on this element changes. A tap anywhere on a card changes the tick of the card. */
const tickOf = (element: Element) =>
  element.closest(TICKS) ?? element.closest('article')?.querySelector('[role=checkbox]')

let lastTick: Element | undefined
/** When a tap on the last tick counts again. */
let until = 0

/** Call this after the user has done something else: the next tap on the same tick is then intended. */
export const forgetTick = () => void (lastTick = undefined)

/** Whether a click at `time` is a second tap on the same tick. */
export function isSecondTick(target: Element, time: number): boolean {
  const tick = tickOf(target)
  if (!tick) {
    // If the user taps the text of a native checkbox, the browser also clicks its box. Only that click counts as a tap.
    if (!target.closest('label')) forgetTick()
    return false
  }
  if (tick === lastTick && time < until) return true
  lastTick = tick
  until = Infinity
  // Begin when the browser shows the tick: on a slow phone this can take longer than the second tap.
  requestAnimationFrame(() => (until = performance.now() + SECOND_TAP_MS))
  return false
}
