/**
 * Stops every turning picker wheel when the user touches something else. Otherwise a tap on a button could use the old
 * value, because a wheel reports its value only when it stops, up to a second later. Use this function for
 * `pointerdown.capture` on an element with picker wheels.
 */
export function stopPickerWheels({ currentTarget, target, isPrimary }: PointerEvent) {
  for (const wheel of (currentTarget as Element).querySelectorAll('.van-picker-column__wrapper')) {
    const column = wheel.parentElement!
    if (column.contains(target as Node)) continue
    // While a wheel turns, its value is already the row where it would stop. A simulated touch stops it at the row that
    // is visible now. Simulate no touch for a second finger, because the first finger may be holding the wheel.
    for (const type of isPrimary ? ['touchstart', 'touchend'] : [])
      column.dispatchEvent(Object.assign(new Event(type), { touches: [{ clientX: 0, clientY: 0 }] }))
    wheel.dispatchEvent(new Event('transitionend'))
  }
}
