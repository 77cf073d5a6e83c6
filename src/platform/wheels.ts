/**
 * A wheel tells its value only when it stands, up to a second after the finger has left it. Whoever touches anything
 * else meanwhile has chosen what stands in its middle: for `pointerdown.capture` of what holds wheels.
 */
export function stopWheels({ currentTarget, target }: Event) {
  for (const wheel of (currentTarget as Element).querySelectorAll('.van-picker-column__wrapper'))
    if (!wheel.parentElement!.contains(target as Node)) wheel.dispatchEvent(new Event('transitionend'))
}
