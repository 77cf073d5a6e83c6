import { onBeforeUnmount, watch, type ShallowRef } from 'vue'
import type { Webview } from '@/platform/types'

/**
 * Keeps a web-view exactly over an element of its page, also when the element changes its size or the phone is rotated.
 * Returns a function that updates the position immediately.
 */
export function keepViewOverElement(area: Readonly<ShallowRef<HTMLElement | null>>, view: () => Webview | undefined) {
  function updatePosition() {
    const page = area.value?.closest('.page')?.getBoundingClientRect()
    // Do nothing while another page covers this page: its elements have no size then.
    if (!page || !area.value!.offsetHeight) return
    const box = area.value!.getBoundingClientRect()
    view()?.style({ top: box.top - page.top, left: box.left - page.left, width: box.width, height: box.height })
  }
  const observer = new ResizeObserver(updatePosition)
  watch(area, (element) => element && observer.observe(element), { flush: 'post' })
  onBeforeUnmount(() => observer.disconnect())
  return updatePosition
}
