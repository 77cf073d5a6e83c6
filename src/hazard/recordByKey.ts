import { hazardToken } from '@/common/script/hazardToken'
import { refusalText } from '@/common/script/request'
import type { HazardResult } from '@/common/types'
import type { Row } from '@/platform/types'
import type { RecordStore } from '@/record/store'

export type Read = (token: string, key: string) => Promise<HazardResult<Row | null> | undefined>

/** What a page shows of one record: `read` is the call that finds it by its key. `filesOf`: the key of its files. */
export const recordByKey = (read: Read, id: string, { onlySuccess = true, filesOf = '' } = {}): RecordStore => ({
  async open() {
    const reply = await read(hazardToken(), id)
    if (!reply) return undefined
    const record = (reply.Success || !onlySuccess) && reply.Result ? reply.Result : undefined
    return { record, key: filesOf, ...(!reply.Success && !record && { refused: refusalText(reply) }) }
  },
})
