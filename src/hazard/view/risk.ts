/* Records that came from elsewhere and are only looked at: risk surveys, write-offs, quick reports. */
import { session } from '@/common/script/session'
import type { HazardResult } from '@/common/types'
import type { Row } from '@/platform/types'
import { dict } from '@/record/codes'
import type { RecordStore } from '@/record/store'
import { named, type Settings, type ViewRow, type ViewTable } from '@/record/view/table'

type Read = (token: string, key: string) => Promise<HazardResult<Row | null> | undefined>

export interface RiskView extends ViewTable {
  read: Read
  /** Some tables send a record with a refusal, which counts all the same; this one's does not. */
  onlySuccess?: true
}

/** One code of the server's list; several show nothing. */
export const code = (label: string, field: string, list: string, more: Settings = {}): ViewRow =>
  named(label, field, dict(list), { whole: true, ...more })

export const sourceStore = (read: Read, id: string, { onlySuccess = true, filesOf = '' } = {}): RecordStore => ({
  async open() {
    const reply = await read(session.hazard().token ?? '', id)
    if (!reply) return undefined
    const record = (reply.Success || !onlySuccess) && reply.Result ? reply.Result : undefined
    return { record, key: filesOf, ...(!reply.Success && !record && { refused: reasonOf(reply) }) }
  },
})
/** A gateway on the way may answer with a page of its own in place of the server. */
const reasonOf = (reply: Row | string) => String((typeof reply === 'object' && reply.Message) || '加载失败')
