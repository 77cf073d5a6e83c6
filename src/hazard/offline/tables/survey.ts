/*
 * Uploads surveys of all hazard kinds, with their files.
 *
 * The data source (`SJLY`) of a survey decides which key the server needs:
 *
 * | `SJLY`                                 | family    | key to read the survey                | key to save it |
 * | -------------------------------------- | --------- | ------------------------------------- | -------------- |
 * | '3': survey project, also a new point  | 'project' | `F_DCXMID`, or `SJLYID` if empty      | the same       |
 * | '1': quick report (速报); '2': patrol  | 'history' | `SJLYID`: key of the report or declaration | `GUID`         |
 * | all others                             | 'base'    | `UNIFIEDCODE`: code of the point      | the same       |
 *
 * The user can change the code of a point on the phone. Until the upload, the server knows the point by the code in the
 * base version.
 */
import { toColumnText } from '@/common/script/db/db'
import { hazardBasicInfoApi } from '@/common/hazard/hazardBasicInfoApi'
import { regionCodeApi } from '@/common/script/regionCodeApi'
import { session } from '@/common/script/session'
import type { Survey } from '@/core/records'
import type { Statement } from '@/platform/types'
import { isEditable, NOT_EDITABLE_MESSAGE } from '@/common/hazard/approval'
import { hazardToken } from '@/common/script/hazardToken'
import { findUnsavedRanges, isRangePageOpen } from '../../map/openRangeDrawingPage'
import { surveyFormName } from '../../review/patrolForm'
import { recordToSave } from '../../survey/recordToSave'
import { surveyDraftKeys } from '../../survey/surveyRecords'
import { hazardKinds, type HazardKind } from '../../kinds'
import {
  checkCode,
  recordFamilyOf,
  serverKeyOf,
  readSurveyFromServer,
  saveSurveyOnServer,
  type RecordSource,
} from '../../records'
import { findNextFreeSerial, padSerial } from '../../unifiedCode'
import { runStatementsOrThrow, readRowsOrThrow } from '../rowMetadata'
import { findNewPointOnServer } from '../samePoint'
import { loadSurveyFieldRules } from '../surveyFieldRules'
import {
  DELETED_ON_SERVER_MESSAGE,
  deletionHint,
  noResponseError,
  NOT_SAVED_ON_SERVER_MESSAGE,
  throwIfUnsavedInput,
  UploadError,
  WaitingError,
  type Author,
  type PendingRow,
  type UploadTable,
} from '../uploadTable'

const LISTED = 'tbl_hazardbasicinfo_history'

// ---- A new code for a point
/** How many codes an upload tries for a point. If all of them are taken, the server probably calls every code taken. */
const MAX_CODES_TO_TRY = 50

/**
 * Returns the next free code on the server. If a point on this phone already has that code, returns the code after the
 * highest code on the phone.
 */
async function findFreeCode(kind: HazardKind, county: string): Promise<string> {
  const next = await regionCodeApi.GetMaxCodeNew(hazardToken(), county)
  if (!next?.Success || !next.Result) throw noResponseError()
  const ofKind = county + kind.typeCode
  const sql = `select UNIFIEDCODE from ${LISTED} where substr(UNIFIEDCODE, 1, 8) = ?`
  const localCodes = (await readRowsOrThrow(sql, [ofKind])).map(({ UNIFIEDCODE }) => UNIFIEDCODE)
  let code = ofKind + padSerial(next.Result)
  // The server may propose the code of a declared point.
  for (let tries = 1; localCodes.includes(code) || (await checkCode(code)) === 'taken'; tries++) {
    if (tries === MAX_CODES_TO_TRY)
      throw new UploadError(`统一编号已被其他灾害点使用，到 ${code} 为止的新编号也都被占用，请联系管理员`)
    localCodes.push(code)
    const serial = findNextFreeSerial(localCodes)
    if (!serial) throw new UploadError('该区县的顺序号已用完')
    code = ofKind + serial
  }
  return code
}

/**
 * Checks before a point gets another code that nothing unsaved is stored with the old code. After the change, the other
 * point with this code would get it.
 */
async function throwIfAnythingUnsaved(kind: HazardKind, row: PendingRow): Promise<void> {
  const { local, author } = row
  if (isRangePageOpen(local)) throw new WaitingError('这个灾害点的地图还开着。请返回地图，保存范围并关闭地图，再上传')
  const draftKey = surveyDraftKeys(local, {})[0]!
  // `undefined`: the current user, who may have changed the point of a colleague.
  for (const user of new Set([undefined, author])) {
    await throwIfUnsavedInput({ ...row, author: user }, surveyFormName(kind), draftKey, '离线数据')
    if ((await findUnsavedRanges(local, user?.id ?? session.userId())).length)
      throw new WaitingError(`这个灾害点的范围还没有保存。请${user?.name ?? ''}先在“离线数据”中点“范围”，保存后再上传`)
  }
}

/** Changes the code of a point in all its rows on the phone. */
async function changeCode(kind: HazardKind, oldCode: string, newCode: string): Promise<void> {
  const changeIn = (table: string): Statement => ({
    sql: `update ${table} set UNIFIEDCODE = ? where UNIFIEDCODE = ?`,
    values: [newCode, oldCode],
  })
  await runStatementsOrThrow(changeIn(kind.localTable), changeIn(LISTED), {
    // A range with another source, such as a check, belongs to the other point with this code.
    sql: `update tbl_spatialinfo_history set SUBCODE = ?1, SJLYID = ?1
      where SUBCODE = ?2 and coalesce(SJLYID, '') in ('', ?2)`,
    values: [newCode, oldCode],
  })
}

// ---- The survey on the server
/**
 * Data source (`SJLY`) of survey projects. Every new point belongs to such a project, whether it is added online or
 * offline.
 */
const PROJECT_SOURCE = '3'

/** How the server knows a survey that the phone has downloaded or uploaded. */
interface KnownSurvey {
  /** Data source, key and code with which the server returns the survey. */
  source: Required<RecordSource>
  /** Key with which the server saves the survey. */
  key: string
}
function knownSurveyOf({ local, baseVersion }: PendingRow): KnownSurvey {
  // The user may have changed the code on the phone since. The server still has the code and the keys of the base
  // version.
  const known = baseVersion ?? local
  const key = serverKeyOf(known)
  const sjly = toColumnText(local.SJLY)
  const sjlyid = recordFamilyOf(sjly) === 'history' ? toColumnText(known.SJLYID || key) : key
  return { source: { sjly, sjlyid, UNIFIEDCODE: known.UNIFIEDCODE || local.UNIFIEDCODE }, key }
}

/** Reads the server version of a survey. Throws an `UploadError` if there is none. */
async function readServerVersion(kind: HazardKind, source: RecordSource): Promise<Survey> {
  const onServer = await readSurveyFromServer(kind, source)
  if (!onServer) throw noResponseError()
  if (onServer.refused) throw new UploadError(onServer.refused)
  if (!onServer.record) throw new UploadError(DELETED_ON_SERVER_MESSAGE)
  // The phone always fills both county fields, but the server may leave the second field empty. Fill it here, too, so
  // that it does not count as a difference.
  const { COUNTY, COUNTYCODE } = onServer.record
  return { ...onServer.record, ...(COUNTY && COUNTY !== COUNTYCODE && { COUNTYCODE: COUNTY }) }
}

/** Returns a new point as it is sent to the server. */
function newPointToSend(record: Survey, author: Author | undefined): Survey {
  const body = recordToSave(record, { sjly: PROJECT_SOURCE })
  if (author) body.CREATEUSER ||= author.name
  return body
}

const uploadTableOf = (kind: HazardKind): UploadTable => ({
  table: kind.localTable,
  groupColumn: 'UNIFIEDCODE',
  listTable: { table: LISTED, by: 'UNIFIEDCODE' },
  title: (row) => row.DISASTERUNITNAME || kind.name,
  fieldRules: () => loadSurveyFieldRules(kind),
  recordKeyForFiles: serverKeyOf,
  savesSeveralRecords: true,

  async checkBeforeUpload(row) {
    if (!row.wasOnServer) return undefined
    const { source } = knownSurveyOf(row)
    const listed = await hazardBasicInfoApi.GetEntityByUNIFIEDCODE(hazardToken(), source.UNIFIEDCODE)
    if (!listed) throw noResponseError()
    return isEditable(listed.Result?.resultdata ?? {}) ? undefined : NOT_EDITABLE_MESSAGE + deletionHint()
  },

  async findOnServer(row) {
    const { local, wasOnServer } = row
    if (!local.UNIFIEDCODE) throw new UploadError('没有统一编号，请补充后再上传')
    if (wasOnServer) {
      const { source, key } = knownSurveyOf(row)
      return { key, serverVersion: await readServerVersion(kind, source) }
    }
    const found = await findNewPointOnServer(kind, local)
    if (typeof found !== 'object') return found
    const { key } = found
    return { key, serverVersion: await readServerVersion(kind, { sjly: PROJECT_SOURCE, sjlyid: key }) }
  },

  async renumber(row) {
    const { local, askYesNo, addNotice } = row
    await throwIfAnythingUnsaved(kind, row)
    const oldCode: string = local.UNIFIEDCODE
    const newCode = await findFreeCode(kind, oldCode.slice(0, 6))
    const text = `“${local.DISASTERUNITNAME}”的统一编号 ${oldCode} 已被其他灾害点使用，改用 ${newCode} 上传？`
    if (!(await askYesNo(text, '改用新编号', '全部改用新编号'))) throw new UploadError('统一编号已被其他灾害点使用')
    await changeCode(kind, oldCode, newCode)
    addNotice(`统一编号改为 ${newCode}`)
    return { ...local, UNIFIEDCODE: newCode }
  },

  async saveOnServer(record, { local, wasOnServer, author }, existing) {
    const sjly = wasOnServer ? toColumnText(local.SJLY) : PROJECT_SOURCE
    const body = wasOnServer ? record : newPointToSend(record, author)
    const family = recordFamilyOf(sjly)
    const serverCode = toColumnText(existing?.serverVersion.UNIFIEDCODE ?? '')
    const sent = await saveSurveyOnServer(kind, family, existing?.key ?? '', body, serverCode)
    if (!sent.ok)
      throw sent.noResponse ? noResponseError() : new UploadError(sent.message || NOT_SAVED_ON_SERVER_MESSAGE)
    const { keys } = sent
    // Stop if the response contains no key, because the photos need it. The next upload looks for the record again.
    if (!keys[0]) throw noResponseError()
    // The row keeps its local GUID, which its files on the phone refer to. So the key of a survey in a project is stored
    // in `SJLYID`.
    const row: Survey = { ...body, SJLY: sjly, GUID: local.GUID }
    if (family === 'project') row.SJLYID = keys[0]
    return { keys, row }
  },
})

export default hazardKinds.map(uploadTableOf)
