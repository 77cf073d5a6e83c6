/* What every page of the map side needs from its surroundings. */
import { onMounted, onUnmounted, ref } from 'vue'
import type { Row } from '@/platform/types'
import { setStorage } from '../web/common'

/** Pages with work on the server or the database leave the person's record for their requests. */
export function keepUser(userInfo: Row | undefined) {
  setStorage('MD5Token', userInfo?.token ?? '')
  setStorage('userInfo', JSON.stringify(userInfo ?? {}))
}

export function useWindowHeight() {
  const height = ref(innerHeight)
  // Hidden web-views have none.
  const measure = () => void (height.value = innerHeight || height.value)
  onMounted(() => addEventListener('resize', measure))
  onUnmounted(() => removeEventListener('resize', measure))
  return height
}
