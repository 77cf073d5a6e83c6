import { onScopeDispose, ref } from 'vue'

/** The time for as long as the page stands open; by the second, or `every` so many milliseconds. */
export function useNow(every = 1000) {
  const now = ref(Date.now())
  const ticking = setInterval(() => (now.value = Date.now()), every)
  onScopeDispose(() => clearInterval(ticking))
  return now
}
