/**
 * A wheel tells its value only when it stands, up to a second after the finger has left it. Whoever touches anything
 * else meanwhile has chosen what stands in its middle: for `pointerdown.capture` of what holds wheels.
 */
export function stopWheels({ currentTarget, target, isPrimary }: PointerEvent) {
  for (const wheel of (currentTarget as Element).querySelectorAll('.van-picker-column__wrapper')) {
    const column = wheel.parentElement!
    if (column.contains(target as Node)) continue
    // A thrown one has taken the row where it would come to rest, until a finger holds it. A second finger may do so now.
    for (const type of isPrimary ? ['touchstart', 'touchend'] : [])
      column.dispatchEvent(Object.assign(new Event(type), { touches: [{ clientX: 0, clientY: 0 }] }))
    wheel.dispatchEvent(new Event('transitionend'))
  }
}
