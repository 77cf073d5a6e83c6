import type { CallOutcome } from '@/common/hazard/hazardCall'
import { hazardToken } from '@/common/script/hazardToken'
import { parseResult, reasonOf } from '@/common/script/request'
import type { HazardResult } from '@/common/types'
import type { RecordStore } from '@/record/store'

type Ask = (token: string, key: string) => Promise<CallOutcome<HazardResult<string>>>
const FAILED = '详情请求失败！'

/** Reads a record that the server sends as JSON text. `refused`: why it could not be read. */
export async function askText<T>(ask: Ask, key: string): Promise<{ found?: T; refused?: string }> {
  const { success, data } = await ask(hazardToken(), key)
  return success && data.Success !== false
    ? { found: parseResult<T>(data.Result) }
    : { refused: FAILED + reasonOf(data) }
}

/** A store for a record that the server sends as JSON text. */
export const textStore = (ask: Ask, key: string): RecordStore => ({
  async open() {
    const { found, refused } = await askText<Record<string, unknown>>(ask, key)
    return refused ? { refused } : { record: found, key }
  },
})
