/* Survey records to look at: where they are read. */
import type { Query } from '@/platform/types'
import type { RecordStore } from '@/record/store'
import type { ViewTable } from '@/record/view/table'
import type { HazardKind } from '../kinds'
import { readLocalRecord, readServerRecord, type RecordSource } from '../records'

export interface SurveyView extends ViewTable {
  kind: HazardKind
}

/** Where a record is read; nothing: an empty view. */
export type Reading = { from: 'server'; source: RecordSource } | { from: 'phone'; UNIFIEDCODE: string } | undefined

const onPhone = (UNIFIEDCODE = ''): Reading => ({ from: 'phone', UNIFIEDCODE })

/** `loginStatus` given: the record lies on the phone, whatever the session. */
export function readByPage({ sjly, sjlyid, UNIFIEDCODE, loginStatus }: Query, online: boolean): Reading {
  // This comes before the check of `sjly`, so a page without a data source can still read from the
  // phone. Any non-empty `loginStatus` counts, even 'off'.
  if (!online || loginStatus) return onPhone(UNIFIEDCODE)
  return sjly ? { from: 'server', source: { sjly, sjlyid, UNIFIEDCODE } } : undefined
}

export function readByHost(source: RecordSource, online: boolean): Reading {
  if (!online) return onPhone(source.UNIFIEDCODE)
  // Unlike a page, an embedded view depends on the code of the point and not on `sjly`.
  return source.UNIFIEDCODE ? { from: 'server', source } : undefined
}

/**
 * `reading` must not be `undefined`, so the caller has to deal with the empty view before it
 * creates a store.
 */
export const surveyViewStore = (kind: HazardKind, reading: NonNullable<Reading>): RecordStore => ({
  async open() {
    const local = reading.from === 'phone'
    const found = await (local ? readLocalRecord(kind, reading.UNIFIEDCODE) : readServerRecord(kind, reading.source))
    // A missing record is passed on as it is, while a refusal is reduced to its `refused` value,
    // so the caller can tell the two apart.
    if (!found || found.refused) return found && { refused: found.refused }
    return { record: found.record, key: found.mediaKey, onPhone: local }
  },
})
