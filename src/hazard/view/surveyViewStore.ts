/* Reads the record of a survey view, from the server or from the phone. */
import type { Query } from '@/platform/types'
import type { RecordStore } from '@/record/store'
import type { ViewTable } from '@/record/view/table'
import type { HazardKind } from '../kinds'
import { readSurveyFromPhone, readSurveyFromServer, type RecordSource } from '../records'

export interface SurveyViewTable extends ViewTable {
  kind: HazardKind
}

/** Where a view reads its record. `undefined`: there is no record to read. */
export type ReadSource = { from: 'server'; source: RecordSource } | { from: 'phone'; UNIFIEDCODE: string } | undefined

const fromPhone = (UNIFIEDCODE = ''): ReadSource => ({ from: 'phone', UNIFIEDCODE })

/**
 * Decides where a view reads its record if the view is a separate page. The page with the offline data (离线数据) opens the
 * view with `loginStatus`, to show the local copy even when the app is online.
 */
export function chooseReadSourceForPage(
  { sjly, sjlyid, UNIFIEDCODE, loginStatus }: Query,
  online: boolean,
): ReadSource {
  if (!online || loginStatus) return fromPhone(UNIFIEDCODE)
  return sjly ? { from: 'server', source: { sjly, sjlyid, UNIFIEDCODE } } : undefined
}

/** Decides where a view within another page reads its record. */
export function chooseReadSourceForEmbeddedView(source: RecordSource, online: boolean): ReadSource {
  if (!online) return fromPhone(source.UNIFIEDCODE)
  return source.UNIFIEDCODE ? { from: 'server', source } : undefined
}

export const createSurveyViewStore = (kind: HazardKind, reading: NonNullable<ReadSource>): RecordStore => ({
  async open() {
    const local = reading.from === 'phone'
    const found = await (local
      ? readSurveyFromPhone(kind, reading.UNIFIEDCODE)
      : readSurveyFromServer(kind, reading.source))
    if (!found || found.refused) return found && { refused: found.refused }
    return { record: found.record, key: found.mediaKey, onPhone: local }
  },
})
