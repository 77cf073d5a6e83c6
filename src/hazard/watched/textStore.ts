import type { CallOutcome } from '@/common/hazard/hazardCall'
import { hazardToken } from '@/common/script/hazardToken'
import { parseResult, reasonOf } from '@/common/script/request'
import type { HazardResult } from '@/common/types'
import type { RecordStore } from '@/record/store'

type Ask = (token: string, key: string) => Promise<CallOutcome<HazardResult<string>>>
const FAILED = '详情请求失败！'

/** What the server sends as JSON text, or why it did not come. */
export async function askText<T>(ask: Ask, key: string): Promise<{ found?: T; refused?: string }> {
  const { success, data } = await ask(hazardToken(), key)
  return success && data.Success !== false
    ? { found: parseResult<T>(data.Result) }
    : { refused: FAILED + reasonOf(data) }
}

/** A record that comes so. */
export const textStore = (ask: Ask, key: string): RecordStore => ({
  async open() {
    const { found, refused } = await askText<Record<string, unknown>>(ask, key)
    return refused ? { refused } : { record: found, key }
  },
})
