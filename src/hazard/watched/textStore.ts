import type { CallOutcome } from '@/common/hazard/hazardCall'
import { parseResult, reasonOf } from '@/common/script/request'
import { session } from '@/common/script/session'
import type { HazardResult } from '@/common/types'
import type { RecordStore } from '@/record/store'

type Ask = (token: string, key: string) => Promise<CallOutcome<HazardResult<string>>>
const FAILED = '详情请求失败！'

/** What the server sends as JSON text, or why it did not come. */
export async function textOf<T>(ask: Ask, key: string): Promise<{ found?: T; refused?: string }> {
  const { success, data } = await ask(session.hazard().token ?? '', key)
  return success && data.Success !== false
    ? { found: parseResult<T>(data.Result) }
    : { refused: FAILED + reasonOf(data) }
}

/** A record that comes so. */
export const textStore = (ask: Ask, key: string): RecordStore => ({
  async open() {
    const { found, refused } = await textOf<Record<string, unknown>>(ask, key)
    return refused ? { refused } : { record: found, key }
  },
})
