/* Uploads surveys of all hazard kinds, with their files. */
import { toColumnText } from '@/common/script/db/db'
import { hazardBasicInfoApi } from '@/common/hazard/hazardBasicInfoApi'
import { regionCodeApi } from '@/common/script/regionCodeApi'
import { session } from '@/common/script/session'
import type { Statement } from '@/platform/types'
import { isEditable, NOT_EDITABLE_MESSAGE } from '@/common/hazard/approval'
import { hazardToken } from '@/common/script/hazardToken'
import { findUnsavedRanges, isRangePageOpen } from '../../map/openRangeDrawingPage'
import { surveyFormName } from '../../review/patrolForm'
import { recordToSave } from '../../survey/recordToSave'
import { surveyDraftKeys } from '../../survey/surveyRecords'
import { hazardKinds, type HazardKind } from '../../kinds'
import { checkCode, recordFamilyOf, serverKeyOf, readSurveyFromServer, saveSurveyOnServer } from '../../records'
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
  type PendingRow,
  type ServerRecord,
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
/** Returns the data source that the survey has on the server. */
const sourceOf = ({ local, wasOnServer }: PendingRow) => (wasOnServer ? toColumnText(local.SJLY) : PROJECT_SOURCE)

/** Reads the survey that the row belongs to. `key`: key of the survey on the server. */
async function readServerVersion(kind: HazardKind, row: PendingRow, key: string): Promise<ServerRecord> {
  const { local, baseVersion } = row
  const sjly = sourceOf(row)
  // Read the survey of a quick report (速报) or a patrol by the key of that report or patrol. Only the save uses the
  // survey's own key.
  const sjlyid = recordFamilyOf(sjly) === 'history' ? toColumnText((baseVersion ?? local).SJLYID || key) : key
  const UNIFIEDCODE = baseVersion?.UNIFIEDCODE || local.UNIFIEDCODE
  const onServer = await readSurveyFromServer(kind, { sjly, sjlyid, UNIFIEDCODE })
  if (!onServer) throw noResponseError()
  if (onServer.refused) throw new UploadError(onServer.refused)
  if (!onServer.record) throw new UploadError(DELETED_ON_SERVER_MESSAGE)
  // The phone always fills both county fields, but the server may leave the second field empty. Fill it here, too, so
  // that it does not count as a difference.
  const { COUNTY, COUNTYCODE } = onServer.record
  return {
    key,
    serverVersion: { ...onServer.record, ...(COUNTY && COUNTY !== COUNTYCODE && { COUNTYCODE: COUNTY }) },
  }
}

const uploadTableOf = (kind: HazardKind): UploadTable => ({
  table: kind.localTable,
  groupColumn: 'UNIFIEDCODE',
  listTable: { table: LISTED, by: 'UNIFIEDCODE' },
  title: (row) => row.DISASTERUNITNAME || kind.name,
  fieldRules: () => loadSurveyFieldRules(kind),
  recordKeyForFiles: serverKeyOf,
  savesSeveralRecords: true,

  async checkBeforeUpload({ local, baseVersion, wasOnServer }) {
    if (!wasOnServer) return undefined
    const listed = await hazardBasicInfoApi.GetEntityByUNIFIEDCODE(
      hazardToken(),
      baseVersion?.UNIFIEDCODE || local.UNIFIEDCODE,
    )
    if (!listed) throw noResponseError()
    return isEditable(listed.Result?.resultdata ?? {}) ? undefined : NOT_EDITABLE_MESSAGE + deletionHint()
  },

  async findOnServer(row) {
    const { local, baseVersion, wasOnServer } = row
    if (!local.UNIFIEDCODE) throw new UploadError('没有统一编号，请补充后再上传')
    if (wasOnServer) return readServerVersion(kind, row, serverKeyOf(baseVersion ?? local))
    const found = await findNewPointOnServer(kind, local)
    return typeof found === 'object' ? readServerVersion(kind, row, found.key) : found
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

  async saveOnServer(record, row, existing) {
    const { local, wasOnServer, author } = row
    const sjly = sourceOf(row)
    const family = recordFamilyOf(sjly)
    const body = wasOnServer ? record : recordToSave(record, { sjly })
    if (!wasOnServer && author) body.CREATEUSER ||= author.name
    const serverCode = toColumnText(existing?.serverVersion.UNIFIEDCODE ?? '')
    const sent = await saveSurveyOnServer(kind, family, existing?.key ?? '', body, serverCode)
    if (!sent.ok)
      throw sent.noResponse ? noResponseError() : new UploadError(sent.message || NOT_SAVED_ON_SERVER_MESSAGE)
    const { keys } = sent
    // Stop if the response contains no key, because the photos need it. The next upload looks for the record again.
    if (!keys[0]) throw noResponseError()
    const source = family === 'project' && { SJLYID: keys[0] }
    // The row keeps its local GUID, which its files on the phone refer to. `SJLYID` holds the key of the survey in its
    // project.
    return { keys, row: { ...body, SJLY: sjly, ...source, GUID: local.GUID } }
  },
})

export default hazardKinds.map(uploadTableOf)
