import { onBeforeUnmount, watch, type ShallowRef } from 'vue'
import type { Webview } from '@/platform/types'

/** Keeps a web-view exactly over an element of its page, whatever turns, grows or shrinks. */
export function coverArea(area: Readonly<ShallowRef<HTMLElement | null>>, view: () => Webview | undefined) {
  function place() {
    const page = area.value?.closest('.page')?.getBoundingClientRect()
    // Nothing to measure while the page is covered by another one.
    if (!page || !area.value!.offsetHeight) return
    const box = area.value!.getBoundingClientRect()
    view()?.style({ top: box.top - page.top, left: box.left - page.left, width: box.width, height: box.height })
  }
  const watcher = new ResizeObserver(place)
  watch(area, (element) => element && watcher.observe(element), { flush: 'post' })
  onBeforeUnmount(() => watcher.disconnect())
  return place
}
