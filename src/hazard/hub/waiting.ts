/* How much of the work on this phone has not gone to the server yet, for the pages that say so. */
import { ref } from 'vue'

export const waiting = ref(0)

let turn = 0
/** Fetches much code the first time. */
export async function countAgain(): Promise<number> {
  const mine = ++turn
  const phone = await import('@/hazard/offline/waiting').catch(() => undefined)
  const counted = (await phone?.countWaiting()) ?? waiting.value
  if (mine === turn) waiting.value = counted
  return counted
}
