/* Survey records where they are kept: on the server in a table by the record's source, or on the phone. */
import { hazardBasicInfoApi } from '@/common/hazard/hazardBasicInfoApi'
import { hazardFormApi } from '@/common/hazard/hazardFormApi'
import { withRanges } from '@/common/hazard/newCode'
import { localRecords } from '@/common/script/db/localRecords'
import { hazardToken } from '@/common/script/hazardToken'
import { refusalText } from '@/common/script/request'
import { session } from '@/common/script/session'
import type { HazardResult, SaveResult } from '@/common/types'
import { positionOf } from '@/core/fieldMap'
import type { SurveyHead } from '@/core/records'
import type { Row } from '@/platform/types'
import { answered, type Outcome } from '@/record/form/store'
import type { HazardKind } from './kinds'

/** Which record of a point: what it came from (`SJLY`), its id there, and the point. */
export interface RecordSource {
  sjly?: string
  sjlyid?: string
  UNIFIEDCODE?: string
}
export interface FoundRecord {
  /** Nothing: the point has no such record yet. */
  record?: SurveyHead
  /** The files of the record are kept under it. */
  mediaKey: string
  /** Why the server does not show it. */
  refused?: string
}

/** Quick reports and patrols; survey projects; the point's own record, for all other sources. */
export type Family = 'history' | 'project' | 'base'
export const familyOf = (sjly: unknown): Family =>
  (({ '1': 'history', '2': 'history', '3': 'project' }) as const)[String(sjly ?? '')] ?? 'base'

type Answer<T> = Promise<HazardResult<T> | undefined>
const families: {
  [family in Family]: {
    key: string
    read(
      kind: HazardKind,
      token: string,
      of: Required<RecordSource>,
    ): Promise<{ reply?: HazardResult; record?: SurveyHead | null }>
    save(kind: HazardKind, token: string, key: string, record: Row): Answer<SaveResult>
  }
} = {
  history: {
    key: 'GUID',
    async read(kind, token, { sjlyid }) {
      const reply = await hazardFormApi.GetFormJson(token, kind.name, sjlyid)
      return { reply, record: reply?.Result?.resultdata }
    },
    save: (kind, token, key, record) => hazardFormApi.SaveQuickDataFormDC(token, key, record, kind.tableCode),
  },
  project: {
    key: 'F_DCXMID',
    async read(kind, token, { sjlyid }) {
      const reply = await hazardFormApi.GetDZJson(token, kind.tableCode, sjlyid)
      return { reply, record: reply?.Result }
    },
    save: (kind, token, key, record) => hazardFormApi.SaveDCXMDataFormDC(token, key, record, kind.tableCode),
  },
  base: {
    key: 'UNIFIEDCODE',
    async read(kind, token, { UNIFIEDCODE }) {
      const reply = await kind.api.GetST(token, UNIFIEDCODE)
      return { reply, record: reply?.Result }
    },
    save: (kind, token, key, record) => kind.api.saveDisaster(token, record, key),
  },
}
/** Field that names a record within its family. */
export const keyOf = (family: Family): string => families[family].key

const text = (value: unknown) => String(value ?? '')

/** What the server calls a record that it has. */
export function keyIn(record: Row): string {
  const family = familyOf(record.SJLY)
  return text(record[keyOf(family)] || (family === 'project' && record.SJLYID) || '')
}

/** Nothing: no answer. */
export async function readServerRecord(kind: HazardKind, of: RecordSource): Promise<FoundRecord | undefined> {
  const { key, read } = families[familyOf(of.sjly)]
  const { reply, record } = await read(kind, hazardToken(), { sjly: '', sjlyid: '', UNIFIEDCODE: '', ...of })
  if (!reply) return undefined
  if (!reply.Success) return { mediaKey: '', refused: refusalText(reply) }
  return { record: record ?? undefined, mediaKey: text(record?.[key]) }
}

/** For comparing; nothing: it has no place. */
export const placeOf = ({ LONGITUDE, LATITUDE }: Row) => positionOf(LONGITUDE, LATITUDE)?.join()
const isAt = (there: Row, sent: Row) => !!placeOf(sent) && placeOf(there) === placeOf(sent)
/** Whether the point of that code is the one that was sent: the server may give the keys, and others may add to it. */
function isSent(there: Row, sent: Row): boolean {
  if (there.GUID === sent.GUID) return true
  if (there.CREATORUSERID && ![sent.CREATORUSERID, session.userId()].map(text).includes(text(there.CREATORUSERID)))
    return false
  const { DISASTERUNITNAME: name } = sent
  return (!!name && there.DISASTERUNITNAME === name) || isAt(there, sent)
}

/**
 * A new record that the server may have made already: the answer to its save can be lost on the way. `key`: '' when it has
 * not; `taken`: another point has the code. Nothing: no answer.
 */
export async function findMade(
  kind: HazardKind,
  record: Row,
): Promise<{ key: string; record?: Row; taken?: true } | undefined> {
  const { UNIFIEDCODE } = record
  const reply = await hazardBasicInfoApi.GetEntityByUNIFIEDCODE(hazardToken(), UNIFIEDCODE)
  if (!reply) return undefined
  const there = reply.Result?.resultdata
  if (!there) return { key: '' }
  const found = await readServerRecord(kind, { sjly: text(there.SJLY), sjlyid: text(there.SJLYID), UNIFIEDCODE })
  if (!found || found.refused) return undefined
  const { record: made, mediaKey: key } = found
  return made && isSent(made, record) ? { key, record: made } : { key: '', taken: true }
}

/** Nothing: the phone's tables cannot be read. */
export async function readLocalRecord(kind: HazardKind, UNIFIEDCODE: string): Promise<FoundRecord | undefined> {
  const record = UNIFIEDCODE
    ? await localRecords.find<SurveyHead>(kind.localTable, 'UNIFIEDCODE', UNIFIEDCODE)
    : undefined
  return record === null ? undefined : { record, mediaKey: text(record?.GUID) }
}

/**
 * `key`: of the record to change; '' makes a new one. `code`: which the point has on the server. The keys are those of what
 * was saved.
 */
export const saveOnServer = (
  kind: HazardKind,
  family: Family,
  key: string,
  record: Row,
  code: string,
): Promise<Outcome> =>
  withRanges(code, text(record.UNIFIEDCODE), async () => {
    const reply = await families[family].save(kind, hazardToken(), key, record)
    const outcome = answered(reply, ({ Result }) => ({
      keys: text(Result.resultdata || key)
        .split(',')
        .filter(Boolean),
    }))
    if (!outcome.ok || outcome.keys.length) return outcome
    // It is new, and the server has kept its key to itself.
    const made = await findMade(kind, record)
    return { ...outcome, keys: [made?.key ?? ''] }
  })
