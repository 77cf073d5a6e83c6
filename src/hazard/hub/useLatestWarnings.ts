/* The latest warnings, as the hub shows them. */
import { shallowRef } from 'vue'
import { warningResultApi, type WarningResult } from '@/common/hazard/warningResultApi'
import { hazardToken } from '@/common/script/hazardToken'
import { readPage } from '@/common/script/request'
import { session } from '@/common/script/session'

export function useLatestWarnings() {
  const warnings = shallowRef<WarningResult[]>([])
  let requestCount = 0
  /** Number of the request whose warnings are shown. */
  let shownRequest = 0
  async function load(): Promise<void> {
    await session.ensureHazardData()
    const thisRequest = ++requestCount
    const newest = readPage(await warningResultApi.getmessage(1, 3, hazardToken()))?.rows
    // Compare with the shown request, not with the latest one: the latest may get no response.
    if (!newest || session.mode !== 'online' || thisRequest < shownRequest) return
    shownRequest = thisRequest
    warnings.value = newest.slice(0, 3)
  }
  return { warnings, load, clear: () => void (warnings.value = []) }
}
