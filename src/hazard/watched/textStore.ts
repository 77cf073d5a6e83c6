import type { CallOutcome } from '@/common/hazard/hazardCall'
import { parseResult } from '@/common/script/request'
import { session } from '@/common/script/session'
import type { HazardResult } from '@/common/types'
import type { RecordStore } from '@/record/store'

type Ask = (token: string, key: string) => Promise<CallOutcome<HazardResult<string>>>
export const FAILED = '详情请求失败！'

/** What the server sends as JSON text; nothing: it did not come. */
export async function textOf<T>(ask: Ask, key: string): Promise<{ found?: T } | undefined> {
  const { success, data } = await ask(session.hazard().token ?? '', key)
  return success && data.Success !== false ? { found: parseResult<T>(data.Result) } : undefined
}

/** A record that comes so. */
export const textStore = (ask: Ask, key: string): RecordStore => ({
  async open() {
    const answer = await textOf<Record<string, unknown>>(ask, key)
    return answer ? { record: answer.found, key } : { refused: FAILED }
  },
})
