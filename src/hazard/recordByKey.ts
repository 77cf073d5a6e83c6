import { hazardToken } from '@/common/script/hazardToken'
import { refusalReasonOrDefault } from '@/common/script/request'
import type { HazardResult } from '@/common/types'
import type { Row } from '@/platform/types'
import type { RecordStore } from '@/record/store'

export type ReadRecordCall = (token: string, key: string) => Promise<HazardResult<Row | null> | undefined>

/**
 * Returns a store for a page that shows one record. `read`: the call that reads the record by its key. `onlySuccess`:
 * whether to ignore a record in a response with `Success: false`. `filesOf`: key of the record's files.
 */
export const recordStoreByKey = (
  read: ReadRecordCall,
  id: string,
  { onlySuccess = true, filesOf = '' } = {},
): RecordStore => ({
  async open() {
    const reply = await read(hazardToken(), id)
    if (!reply) return undefined
    const record = (reply.Success || !onlySuccess) && reply.Result ? reply.Result : undefined
    return { record, key: filesOf, ...(!reply.Success && !record && { refused: refusalReasonOrDefault(reply) }) }
  },
})
