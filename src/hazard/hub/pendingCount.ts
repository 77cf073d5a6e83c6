/* The number of pending uploads, for the pages that show it. */
import { ref } from 'vue'

export const pendingUploadCount = ref(0)

let lastCount = 0
/**
 * Counts the pending uploads. The first call is slow, because it loads the code for uploads. If that code can't be
 * loaded, returns the last known number.
 */
export async function countPendingUploads(): Promise<number> {
  const thisCount = ++lastCount
  const uploads = await import('@/hazard/offline/pendingUploads').catch(() => undefined)
  const counted = (await uploads?.countUploadItems()) ?? pendingUploadCount.value
  if (thisCount === lastCount) pendingUploadCount.value = counted
  return counted
}
