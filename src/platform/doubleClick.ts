/*
 * Many people tap everything twice. The second click is meant for what the first one has hit, and never for what has come
 * in its place: a question that nobody has read, or a row of the next page.
 */
export function ignoreSecondClicks(): void {
  let hit: EventTarget | null = null
  window.addEventListener(
    'click',
    (event) => {
      if (event.detail < 2 || event.target === hit) return void (hit = event.target)
      event.preventDefault()
      event.stopPropagation()
    },
    { capture: true },
  )
}
