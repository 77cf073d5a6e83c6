/* Helpers of the map pages: the signed-in user and the window height. */
import { onMounted, onUnmounted, ref } from 'vue'
import type { Row } from '@/platform/types'
import { setStorage } from '../web/common'

/** Stores the signed-in user and their token, which the requests of web pages read. */
export function storeUserAndToken(userInfo: Row | undefined) {
  setStorage('MD5Token', userInfo?.token ?? '')
  setStorage('userInfo', JSON.stringify(userInfo ?? {}))
}

export function useWindowHeight() {
  const height = ref(innerHeight)
  // The height of a hidden web-view is 0: keep the previous height.
  const measure = () => void (height.value = innerHeight || height.value)
  onMounted(() => addEventListener('resize', measure))
  onUnmounted(() => removeEventListener('resize', measure))
  return height
}
