import { parseRecord, refusalReasonOrDefault } from '@/common/script/request'
import { warningResultApi, type WarningResult } from '@/common/hazard/warningResultApi'
import { hazardToken } from '@/common/script/hazardToken'
import type { RecordStore } from '@/record/store'

/** Reads one warning, which the server returns as JSON text. `read` adapts it for the view. */
export const createWarningStore = (GUID: string, read = (warning: WarningResult) => warning): RecordStore => ({
  async open() {
    const reply = await warningResultApi.getdetail(hazardToken(), GUID)
    if (!reply || reply.data?.Success === false) return reply && { refused: refusalReasonOrDefault(reply.data) }
    const record = parseRecord<WarningResult>(reply.data?.Result)
    return { record: record && { ...read(record) } }
  },
})
