import { type Ref, ref } from 'vue'
import { usePage } from '@/platform/pages'

/**
 * Tracks the on-screen keyboard: `buttonShow` is false while the keyboard is open, so that a page can hide its bottom
 * buttons. No page of this app uses this function.
 */
export function keyboardMixin(): { buttonShow: Ref<boolean>; screenHeight: Ref<number> } {
  const buttonShow = ref(true)
  const screenHeight = ref(0)
  const page = usePage()
  page.onLoad(() => (screenHeight.value = window.innerHeight))
  page.onResize((w) => (buttonShow.value = !w.keyboardOpen))
  return { buttonShow, screenHeight }
}
