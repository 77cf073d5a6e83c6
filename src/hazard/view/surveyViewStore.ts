/* Decides whether a survey view reads its record from the server or from the phone. */
import type { Query } from '@/platform/types'
import type { RecordStore } from '@/record/store'
import type { ViewTable } from '@/record/view/table'
import type { HazardKind } from '../kinds'
import { readLocalRecord, readServerRecord, type RecordSource } from '../records'

export interface SurveyView extends ViewTable {
  kind: HazardKind
}

/** Where a view reads its record. `undefined`: the view stays empty. */
export type ReadFrom = { from: 'server'; source: RecordSource } | { from: 'phone'; UNIFIEDCODE: string } | undefined

const fromPhone = (UNIFIEDCODE = ''): ReadFrom => ({ from: 'phone', UNIFIEDCODE })

/**
 * Decides for a view that is a separate page. If its query has `loginStatus`, it reads from the phone even when online.
 */
export function pageReadsFrom({ sjly, sjlyid, UNIFIEDCODE, loginStatus }: Query, online: boolean): ReadFrom {
  if (!online || loginStatus) return fromPhone(UNIFIEDCODE)
  return sjly ? { from: 'server', source: { sjly, sjlyid, UNIFIEDCODE } } : undefined
}

/** Decides for a view within another page. */
export function embeddedReadsFrom(source: RecordSource, online: boolean): ReadFrom {
  if (!online) return fromPhone(source.UNIFIEDCODE)
  return source.UNIFIEDCODE ? { from: 'server', source } : undefined
}

export const surveyViewStore = (kind: HazardKind, reading: NonNullable<ReadFrom>): RecordStore => ({
  async open() {
    const local = reading.from === 'phone'
    const found = await (local ? readLocalRecord(kind, reading.UNIFIEDCODE) : readServerRecord(kind, reading.source))
    if (!found || found.refused) return found && { refused: found.refused }
    return { record: found.record, key: found.mediaKey, onPhone: local }
  },
})
