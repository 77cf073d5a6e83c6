/*
 * Reads and saves survey records: on the server, which has different tables for different data sources, or on the
 * phone.
 */
import { hazardBasicInfoApi } from '@/common/hazard/hazardBasicInfoApi'
import { hazardFormApi } from '@/common/hazard/hazardFormApi'
import { saveAndUpdateRangeCodes } from '@/common/hazard/updateRangeCodes'
import { localRecords } from '@/common/script/db/localRecords'
import { hazardToken } from '@/common/script/hazardToken'
import { regionCodeApi } from '@/common/script/regionCodeApi'
import { refusalReasonOrDefault } from '@/common/script/request'
import { session } from '@/common/script/session'
import type { HazardResult, SaveResult } from '@/common/types'
import { readNonZeroPosition } from '@/core/mapSymbols'
import type { Survey } from '@/core/records'
import { notSentOutcome, outcomeOf, stoppedOutcome, type Outcome, type SearchResult } from '@/record/form/store'
import type { HazardKind } from './kinds'

/** Identifies a survey record by its data source (`SJLY`), its key in that source, and the code of its point. */
export interface RecordSource {
  sjly?: string
  sjlyid?: string
  UNIFIEDCODE?: string
}
export interface ReadSurvey {
  /** `undefined`: the point has no such record yet, or the server refused to return it. */
  record?: Survey
  /** Key of the record's files. */
  mediaKey: string
  /** Reason why the server refused to return the record. */
  refused?: string
}

/**
 * The server has three families of survey tables. 'history': surveys from quick reports and patrols. 'project': surveys
 * from survey projects. 'base': the current survey of each point. All other data sources use 'base', too.
 */
export type RecordFamily = 'history' | 'project' | 'base'
const FAMILY_BY_SOURCE: Record<string, RecordFamily> = { '1': 'history', '2': 'history', '3': 'project' }
export const recordFamilyOf = (sjly: unknown): RecordFamily => FAMILY_BY_SOURCE[String(sjly ?? '')] ?? 'base'

type AsyncResult<T> = Promise<HazardResult<T> | undefined>
const families: {
  [family in RecordFamily]: {
    key: keyof Survey
    read(
      kind: HazardKind,
      token: string,
      source: Required<RecordSource>,
    ): Promise<{ reply?: HazardResult; record?: Survey | null }>
    save(kind: HazardKind, token: string, key: string, record: Survey): AsyncResult<SaveResult>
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
/** Name of the field that holds the key of a record in this family. */
export const keyFieldOf = (family: RecordFamily): keyof Survey => families[family].key

const text = (value: unknown) => String(value ?? '')

/** Returns the key that a record has on the server; '' if it has none. */
export function serverKeyOf(record: Survey): string {
  const family = recordFamilyOf(record.SJLY)
  return text(record[keyFieldOf(family)] || (family === 'project' && record.SJLYID) || '')
}

/** Reads a survey record from the server. `undefined`: no response. */
export async function readSurveyFromServer(kind: HazardKind, source: RecordSource): Promise<ReadSurvey | undefined> {
  const { key, read } = families[recordFamilyOf(source.sjly)]
  const { reply, record } = await read(kind, hazardToken(), { sjly: '', sjlyid: '', UNIFIEDCODE: '', ...source })
  if (!reply) return undefined
  if (!reply.Success) return { mediaKey: '', refused: refusalReasonOrDefault(reply) }
  return { record: record ?? undefined, mediaKey: text(record?.[key]) }
}

/** Returns the position of a point as text, so that positions can be compared. `undefined`: the position is invalid. */
export const comparablePositionOf = ({ LONGITUDE, LATITUDE }: Survey) =>
  readNonZeroPosition(LONGITUDE, LATITUDE)?.join()
const hasSamePosition = (serverVersion: Survey, sent: Survey) =>
  !!comparablePositionOf(sent) && comparablePositionOf(serverVersion) === comparablePositionOf(sent)
export const hasSameKey = (serverVersion: Survey, record: Survey): boolean => serverVersion.GUID === record.GUID
/**
 * Whether a record on the server is the record that this phone sent. The server may have given the record another key,
 * and colleagues may have edited the record.
 */
export function isSameSurveyAsSent(serverVersion: Survey, sent: Survey): boolean {
  if (hasSameKey(serverVersion, sent)) return true
  const author = serverVersion.CREATORUSERID
  const ownIds = [sent.CREATORUSERID, session.userId()].map(text)
  if (author && !ownIds.includes(text(author))) return false
  const hasSameName = !!sent.DISASTERUNITNAME && serverVersion.DISASTERUNITNAME === sent.DISASTERUNITNAME
  return hasSameName || hasSamePosition(serverVersion, sent)
}

/**
 * Looks on the server for a survey that this phone has sent as a new record. Its save may have got no response, or a
 * response without the key. 'codeTaken': another point has the same code. 'noResponse': also if the server refused to
 * return the survey. `isSame`: recognises the survey.
 */
export async function findOwnSurveyOnServer(
  kind: HazardKind,
  record: Survey,
  isSame = isSameSurveyAsSent,
): Promise<SearchResult<{ key: string; record: Survey }> | 'codeTaken'> {
  const { UNIFIEDCODE } = record
  const reply = await hazardBasicInfoApi.GetEntityByUNIFIEDCODE(hazardToken(), UNIFIEDCODE)
  if (!reply) return 'noResponse'
  const listed = reply.Result?.resultdata
  if (!listed) return 'absent'
  const found = await readSurveyFromServer(kind, { sjly: text(listed.SJLY), sjlyid: text(listed.SJLYID), UNIFIEDCODE })
  if (!found || found.refused) return 'noResponse'
  const { record: serverVersion, mediaKey: key } = found
  if (!serverVersion || !isSame(serverVersion, record)) return 'codeTaken'
  return key ? { key, record: serverVersion } : 'absent'
}

/**
 * Finds out whether a point on the server has this code. Unlike `findOwnSurveyOnServer`, this also finds points that are
 * declared and not approved yet. 'noResponse': also if the server refused the request.
 */
export async function checkCode(code: string): Promise<'free' | 'taken' | 'noResponse'> {
  const reply = await regionCodeApi.IsRepeatedUNIFIEDCODE(hazardToken(), code)
  if (!reply?.Success) return 'noResponse'
  return String(reply.Result) === '0' ? 'free' : 'taken'
}
/**
 * Finds out directly before a save whether a colleague has taken the code since the user chose it. Otherwise the
 * approval of one point would replace the other. Returns the outcome if the save has to stop. `mayUseTakenCode`: whether
 * the save can go on although the code is taken, because it may be taken by this very point.
 */
export async function stopIfCodeTaken(
  code: string,
  mayUseTakenCode: () => Promise<boolean | 'noResponse'>,
): Promise<Outcome | undefined> {
  const codeState = await checkCode(code)
  if (codeState === 'noResponse') return notSentOutcome
  if (codeState === 'free') return undefined
  const mayUse = await mayUseTakenCode()
  if (mayUse === 'noResponse') return notSentOutcome
  return mayUse ? undefined : stoppedOutcome(`统一编号 ${code} 已被其他灾害点使用，请重新选择编号`)
}

/** Reads a survey record from the phone. `undefined`: the phone database can't be read. */
export async function readSurveyFromPhone(kind: HazardKind, UNIFIEDCODE: string): Promise<ReadSurvey | undefined> {
  const record = UNIFIEDCODE ? await localRecords.find<Survey>(kind.localTable, 'UNIFIEDCODE', UNIFIEDCODE) : undefined
  return record === null ? undefined : { record, mediaKey: text(record?.GUID) }
}

/** Sends a survey record. Some servers don't return the key of a new record: then looks for the record by its code. */
async function sendSurvey(kind: HazardKind, family: RecordFamily, key: string, record: Survey): Promise<Outcome> {
  const reply = await families[family].save(kind, hazardToken(), key, record)
  const outcome = outcomeOf(reply, ({ Result }) => ({
    keys: text(Result.resultdata || key)
      .split(',')
      .filter(Boolean),
  }))
  if (!outcome.ok || outcome.keys.length) return outcome
  const newRecord = await findOwnSurveyOnServer(kind, record)
  return { ...outcome, keys: [typeof newRecord === 'object' ? newRecord.key : ''] }
}

/**
 * Saves a survey record on the server. `key`: key of the record to change; '' for a new record. `code`: the point's
 * current code on the server. The outcome contains the key of the saved record.
 */
export async function saveSurveyOnServer(
  kind: HazardKind,
  family: RecordFamily,
  key: string,
  record: Survey,
  code: string,
): Promise<Outcome> {
  const newCode = text(record.UNIFIEDCODE)
  // The survey of a patrol has the code of its own declaration.
  if (family !== 'history' && newCode !== code) {
    const stopped = await stopIfCodeTaken(newCode, async () => {
      // The server itself refuses the codes of listed points, so let it decide about them.
      const listed = await hazardBasicInfoApi.GetEntityByUNIFIEDCODE(hazardToken(), newCode)
      return listed ? !!listed.Result?.resultdata : 'noResponse'
    })
    if (stopped) return stopped
  }
  return saveAndUpdateRangeCodes(code, newCode, () => sendSurvey(kind, family, key, record))
}
