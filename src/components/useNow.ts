import { onScopeDispose, ref } from 'vue'

/**
 * Returns the current time, which is updated every `intervalMs` milliseconds until the calling component is removed.
 */
export function useNow(intervalMs = 1000) {
  const now = ref(Date.now())
  const timer = setInterval(() => (now.value = Date.now()), intervalMs)
  onScopeDispose(() => clearInterval(timer))
  return now
}
