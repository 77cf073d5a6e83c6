import { updateStatement, insertStatement } from '@/common/script/db/db'
import { localRecords } from '@/common/script/db/localRecords'
import { NewGuid } from '@/core/ids'
import { statusAfterEdit } from '@/core/uploadStatus'
import { moveLocalMedia } from '@/components/m-video/localMedia'
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import { isSameValue } from '@/record/merge'
import { hazardKinds } from '../kinds'
import type { DownloadedRow } from './downloadedRows'
import { BASE_VERSION_TYPE, deleteMetadataStatement, saveMetadataStatement } from './rowMetadata'
import { hasPendingChanges, markDownloadedStatement, changeTrackingStatements } from './downloadMarks'
import { moveRangesToNewCodeStatements } from './drawnRanges'
import type { DownloadedRowWriter, StoreResult } from './downloads'
import { findNewPoint, mayBelongToOtherPoint } from './samePoint'

/**
 * Fields that the user does not fill in. Rows that differ only in these fields count as equal. For example, the local
 * copy of a record that was saved online contains times that the phone has set.
 */
const STAMPS = /^(id|ISUPLOAD|DATASTATUS|(CREATOR|UPDATE|MODIFY)(TIME|USERID))$/
/**
 * The list of hazard points. Its rows have the same GUID as the survey of their point. The metadata and files under
 * that GUID belong to the survey.
 */
const LISTED = 'tbl_hazardbasicinfo_history'
const TASKS = 'tbl_task_assignment'
const RANGES = 'tbl_spatialinfo_history'
/** Tables with one row for each point. Tables of tasks, patrols, checks and ranges may have several. */
const TABLES_OF_POINTS = [LISTED, ...hazardKinds.map(({ localTable }) => localTable)]
/**
 * Gives the task that was just inserted the lowest id. Offline, tasks are listed in the order of their ids, and the new
 * task has to come first.
 */
const moveToFrontStatement: Statement = {
  sql: `update ${TASKS} set id = (select min(id) - 1 from ${TASKS}) where id = last_insert_rowid()`,
}

/**
 * Returns the local row with the same key or for the same point. `undefined`: there is no such row. `null`: the phone
 * database can't be read.
 */
async function findLocal({ table, row }: DownloadedRow): Promise<Row | undefined | null> {
  const keys = [['GUID', row.GUID]]
  if (TABLES_OF_POINTS.includes(table)) keys.push(['UNIFIEDCODE', row.UNIFIEDCODE])
  for (const [column, value] of keys.filter(([, value]) => value)) {
    const local = await localRecords.find(table, column!, value)
    if (local !== undefined) return local
  }
  return undefined
}

/** Whether the phone already has all values of a downloaded row. */
const isStored = ({ row, extra }: DownloadedRow, local: Row): boolean =>
  Object.entries({ ...extra, ...row }).every(([key, value]) => STAMPS.test(key) || isSameValue(value, local[key]))

/**
 * Returns a function that writes a downloaded row. Before it replaces a local row with other values, it calls
 * `mayOverwrite`, which may ask the user. `losesChanges`: the local row has changes that were not uploaded.
 */
export const createDownloadedRowWriter =
  (mayOverwrite: (row: DownloadedRow, losesChanges: boolean) => Promise<boolean>): DownloadedRowWriter =>
  async (downloaded) => {
    const { table, row } = downloaded
    const local = await findLocal(downloaded)
    if (local === null) return 'failed'
    if (!local) {
      // The range belongs to the server's point with this code, not to the new point on the phone.
      const isOfOtherPoint = table === RANGES && (await findNewPoint(row.SUBCODE))
      return isOfOtherPoint ? 'codeTaken' : writeRow(downloaded)
    }
    if (isStored(downloaded, local)) return 'stored'
    if (await mayBelongToOtherPoint(downloaded, local)) return 'codeTaken'
    const losesChanges = await hasPendingChanges(table, local)
    // After the upload of a range, the phone and the server still have different keys and authors for the range. If the
    // shapes are the same, nothing is lost.
    const isSameRange = table === RANGES && isSameValue(row.BOUNDARY, local.BOUNDARY)
    if (isSameRange && !losesChanges) return writeRow(downloaded, local)
    const writeIfAllowed = async (): Promise<StoreResult> =>
      (await mayOverwrite(downloaded, losesChanges)) ? writeRow(downloaded, local) : 'refused'
    return { answer: writeIfAllowed() }
  }

/** Writes a row in place of `local`. `undefined`: the phone does not have the row yet. */
async function writeRow({ table, row, extra, baseVersion }: DownloadedRow, local?: Row): Promise<StoreResult> {
  const GUID = row.GUID || local?.GUID || NewGuid()
  const isListTable = table === LISTED
  const done = await database.batch([
    ...changeTrackingStatements(table),
    ...(local ? replaceStatements(table, { ...row, GUID }, local) : addStatements(table, { ...row, GUID })),
    saveMetadataStatement(table.toLowerCase(), GUID, extra),
    ...(isListTable ? [] : [saveMetadataStatement(BASE_VERSION_TYPE, GUID, baseVersion)]),
    markDownloadedStatement(table, GUID),
  ])
  if (!done.ok) return 'failed'
  if (local && local.GUID !== GUID && !isListTable) await moveLocalMedia(local.GUID, GUID)
  return 'stored'
}

const addStatements = (table: string, row: Row): Statement[] => [
  insertStatement(table, { ...row, ISUPLOAD: '1', DATASTATUS: '1' }),
  ...(table === TASKS ? [moveToFrontStatement] : []),
]
const replaceStatements = (table: string, row: Row, local: Row): Statement[] => [
  // Use the status of `row`, not of `local`: the download also overwrites the user's changes, which `local` may have.
  updateStatement(table, { ...row, ...statusAfterEdit(row) }, 'GUID', local.GUID),
  ...moveRangesToNewCodeStatements(local, row),
  // Delete the metadata of the overwritten row. For a row of the list of points, keep the metadata of the survey, which
  // has the same GUID.
  deleteMetadataStatement(local.GUID, ...(table === LISTED ? [table] : [])),
]
