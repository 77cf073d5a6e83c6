import { type Ref, ref } from 'vue'
import { usePage } from '@/platform/pages'

/**
 * Notices the soft keyboard: `buttonShow` is false while it is open, for what stands at the bottom of a page.
 * No page of this app uses it.
 */
export function keyboardMixin(): { buttonShow: Ref<boolean>; screenHeight: Ref<number> } {
  const buttonShow = ref(true)
  const screenHeight = ref(0)
  const page = usePage()
  page.onLoad(() => (screenHeight.value = window.innerHeight))
  page.onResize((w) => (buttonShow.value = !w.keyboardOpen))
  return { buttonShow, screenHeight }
}
