/*
 * Answers the question whether a code means the same hazard point on the phone and on the server. That is uncertain for
 * a new point, which was added on this phone and which the server has not confirmed yet: a colleague may have added
 * another point with this code. The upload then gives the new point another code.
 *
 * | function                 | question                                            | decided by                      |
 * | ------------------------ | --------------------------------------------------- | ------------------------------- |
 * | `findNewPoint`           | Does the phone have a new point with this code?     | `hasBeenOnServer`               |
 * | `compareWithNewPoint`    | Is this point of the server the new point?          | the key, then the sent versions |
 * | `findNewPointOnServer`   | Before its upload: is the new point on the server?  | the sent versions, then the key |
 * | `mayBelongToOtherPoint`  | May this downloaded row belong to another point?    | the key, then pending changes   |
 * | `isDeclaredPointOnPhone` | Does the phone have the point of this declaration?  | the name, and code or author    |
 *
 * - The same key (`GUID`) always means the same point. Different keys say nothing: a point can have one key in the list
 *   of points, another in its survey, and the server may replace the key that the phone has sent.
 * - Sent versions: the new point as the phone has sent it, in requests that got no response. A point on the server is
 *   the new point if it has the name or the position of a sent version, and its author is not a colleague.
 */
import { localRecords } from '@/common/script/db/localRecords'
import { session } from '@/common/script/session'
import type { NewPointComparison } from '@/core/ranges'
import type { Declaration, Survey } from '@/core/records'
import { database } from '@/platform/db'
import { kindByName, type HazardKind } from '../kinds'
import { checkCode, findOwnSurveyOnServer, hasSameKey, isSameSurveyAsSent } from '../records'
import type { DownloadedRow } from './downloadedRows'
import { changeTrackingStatements, hasPendingChanges } from './downloadMarks'
import { BASE_VERSION_TYPE, hasBeenOnServer, readMetadata, UNCONFIRMED_SAVES_TYPE } from './rowMetadata'
import { noResponseError } from './uploadTable'

/** The list of hazard points. */
const LISTED = 'tbl_hazardbasicinfo_history'

/**
 * Returns the survey that the phone has for this code, and its table. `undefined`: there is no survey, or the phone
 * database can't be read.
 */
async function findLocalSurvey(code: string): Promise<{ table: string; survey: Survey } | undefined> {
  if (!code) return undefined
  const listed = await localRecords.find(LISTED, 'UNIFIEDCODE', code)
  const table = kindByName(listed?.DISASTERTYPE)?.localTable
  if (!table) return undefined
  const survey = await localRecords.find(table, 'UNIFIEDCODE', code)
  return survey ? { table, survey } : undefined
}

/**
 * Returns the survey of the new point that has this code on the phone. `undefined`: there is no such point, or the
 * phone database can't be read.
 */
export async function findNewPoint(code: string): Promise<Survey | undefined> {
  const found = await findLocalSurvey(code)
  if (!found) return undefined
  const { table, survey } = found
  // `hasBeenOnServer` needs the table that these statements create.
  await database.batch(changeTrackingStatements(table))
  const wasOnServer = await hasBeenOnServer(table, survey.GUID).catch(() => true)
  return wasOnServer ? undefined : survey
}

/**
 * Whether the phone has the point that this unsaved declaration reports. The code alone doesn't tell: it is still free,
 * so another point can get it. So a point with the same name counts if it has the code, or if the user has registered
 * it in the same county, as the same kind, after `lastInputAt`.
 */
export async function isDeclaredPointOnPhone(
  { UNIFIEDCODE, DISASTERUNITNAME }: Declaration,
  lastInputAt?: string,
): Promise<boolean> {
  if (!UNIFIEDCODE || !DISASTERUNITNAME) return false
  const found = await database.run({
    sql: `select 1 from ${LISTED} where DISASTERNAME = ?1 and (UNIFIEDCODE = ?2
      or substr(UNIFIEDCODE, 1, 8) = substr(?2, 1, 8) and CREATETIME >= ?3 and CREATORUSERID = ?4)`,
    values: [DISASTERUNITNAME, UNIFIEDCODE, lastInputAt, session.userId()],
  })
  return found.ok && found.rows.length > 0
}

/** Returns a new point as the phone has sent it, once for each request that got no response. Empty: never sent. */
export async function readSentVersions(newPoint: Survey): Promise<Survey[]> {
  // The first upload of a new point stores what it sends as the base version.
  const baseVersion = await readMetadata<Survey>(BASE_VERSION_TYPE, newPoint.GUID)
  const unconfirmedSaves = (await readMetadata<Survey[]>(UNCONFIRMED_SAVES_TYPE, newPoint.GUID)) ?? []
  // A save that has changed an existing record contains only the changed fields.
  const unconfirmedVersions = unconfirmedSaves.map((fields) => ({ ...newPoint, ...baseVersion, ...fields }))
  return baseVersion ? [baseVersion, ...unconfirmedVersions] : unconfirmedVersions
}

/** Compares a point, as the server lists it, with the new point that has the same code on the phone. */
export async function compareWithNewPoint(serverPoint: Survey): Promise<NewPointComparison> {
  const newPoint = await findNewPoint(serverPoint.UNIFIEDCODE)
  if (!newPoint) return 'none'
  if (!serverPoint.GUID) return 'unknown'
  if (newPoint.GUID === serverPoint.GUID) return 'same'
  const sentVersions = (await readSentVersions(newPoint)).filter((sent) => sent.UNIFIEDCODE === serverPoint.UNIFIEDCODE)
  // The list of points and the surveys have different names for the field with the name.
  const survey = { ...serverPoint, DISASTERUNITNAME: serverPoint.DISASTERUNITNAME ?? serverPoint.DISASTERNAME }
  return sentVersions.some((sent) => isSameSurveyAsSent(survey, sent)) ? 'same' : 'other'
}

/**
 * Looks for a new point on the server, before its upload. Returns the key of its survey. 'codeTaken': another point has
 * its code. Throws an error if there is no response.
 */
export async function findNewPointOnServer(
  kind: HazardKind,
  newPoint: Survey,
): Promise<{ key: string } | 'absent' | 'codeTaken'> {
  const search = async (survey: Survey, isSame?: typeof hasSameKey) => {
    const found = await findOwnSurveyOnServer(kind, survey, isSame)
    if (found === 'noResponse') throw noResponseError()
    return found
  }
  // First look for the point as it was sent: the user may have changed its code, name and position since.
  for (const sent of await readSentVersions(newPoint)) {
    const found = await search(sent)
    if (typeof found === 'object') return found
  }
  // A point that was never sent can only be recognised by its key. Another point may have the same name.
  const found = await search(newPoint, hasSameKey)
  if (found !== 'absent') return found
  // The search does not find points that are declared and not approved yet.
  const codeState = await checkCode(newPoint.UNIFIEDCODE)
  if (codeState === 'noResponse') throw noResponseError()
  return codeState === 'taken' ? 'codeTaken' : 'absent'
}

/**
 * Whether a downloaded row may belong to another point than the local row with the same code. This matters only while
 * the local point has pending changes: their upload finds out whether it is another point.
 */
export async function mayBelongToOtherPoint({ table, row }: DownloadedRow, localRow: Survey): Promise<boolean> {
  if (localRow.GUID === row.GUID) return false
  if (table !== LISTED) return hasPendingChanges(table, localRow)
  // The row in the list can't show pending changes: it keeps its status if a download has overwritten the survey.
  const found = await findLocalSurvey(row.UNIFIEDCODE)
  if (!found) return false
  // If the phone copied an open survey when the network was lost, the point has another GUID in the phone's list than
  // in the server's list. But both have the same source.
  const hasSameSource = !!row.SJLYID && found.survey.SJLYID === row.SJLYID
  return !hasSameSource && hasPendingChanges(found.table, found.survey)
}
