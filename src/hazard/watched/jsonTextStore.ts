import type { CallOutcome } from '@/common/hazard/hazardCall'
import { hazardToken } from '@/common/script/hazardToken'
import { parseRecord, refusalReason } from '@/common/script/request'
import type { HazardResult } from '@/common/types'
import type { RecordStore } from '@/record/store'

type ReadCall = (token: string, key: string) => Promise<CallOutcome<HazardResult<string>>>
const FAILED = '详情请求失败！'

/** Reads a record that the server sends as JSON text. `refused`: why the record could not be read. */
export async function readRecordSentAsJsonText<T>(
  call: ReadCall,
  key: string,
): Promise<{ found?: T; refused?: string }> {
  const { success, data } = await call(hazardToken(), key)
  return success && data.Success !== false
    ? { found: parseRecord<T>(data.Result) }
    : { refused: FAILED + refusalReason(data) }
}

/** A store for a record that the server sends as JSON text. */
export const createViewStoreFromJsonText = (call: ReadCall, key: string): RecordStore => ({
  async open() {
    const { found, refused } = await readRecordSentAsJsonText<Record<string, unknown>>(call, key)
    return refused ? { refused } : { record: found, key }
  },
})
