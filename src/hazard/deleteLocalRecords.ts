/* Deletes hazard points, tasks and checks from the phone, also with pending changes: the pages warn the user first. */
import { isEditable } from '@/common/hazard/approval'
import { toColumnText } from '@/common/script/db/db'
import { session } from '@/common/script/session'
import { deleteMediaOfRecord } from '@/components/m-video/localMedia'
import type { HazardPoint, Survey } from '@/core/records'
import { database } from '@/platform/db'
import { kept } from '@/platform/kept'
import type { Page, Row, Statement } from '@/platform/types'
import { deleteStoredDraft, findDraftsByPrefix, findPageDrafts } from '@/record/form/storedDrafts'
import { kindByName } from './kinds'
import { findUnsavedRanges } from './map/openRangeDrawingPage'
import { findNewPoint, readSentVersions } from './offline/samePoint'
import { rememberCode } from './rememberedCodes'
import { surveyDraftKeys } from './survey/surveyRecords'

const POINTS = 'tbl_hazardbasicinfo_history'
const TASKS = 'tbl_task_assignment'
const PATROLS = 'tbl_xc_record'

const deleteStatement = (table: string, column: string, value: unknown): Statement => ({
  sql: `delete from ${table} where ${column} = ?`,
  values: [toColumnText(value)],
})

/**
 * Runs `statements`, which delete rows. Also deletes the metadata and the files of the records with the keys `keys`.
 */
async function deleteWithFiles(keys: string[], statements: Statement[]): Promise<boolean> {
  const done = await database.batch([
    ...statements,
    ...keys.map((guid) => deleteStatement('local_extra', 'guid', guid)),
  ])
  if (done.ok) for (const guid of keys) await deleteMediaOfRecord(guid)
  return done.ok
}

/** Returns the keys of the records that have `value` in a column. `undefined`: the phone database can't be read. */
async function keysOf(table: string, column: string, value: unknown): Promise<string[] | undefined> {
  const selected = await database.run({
    sql: `select GUID from ${table} where ${column} = ?`,
    values: [toColumnText(value)],
  })
  return selected.ok ? selected.rows.map((row) => row.GUID) : undefined
}

/**
 * Warns the user if a point is under approval or was already approved or written off, because the server may refuse the
 * upload. Returns whether the user wants to edit the point.
 */
export async function confirmEditing(page: Pick<Page, 'dialog'>, point: HazardPoint): Promise<boolean> {
  const warning = '此灾害点存在审核数据，修改后可能无法上传。是否继续编辑？'
  return isEditable(point) || (await page.dialog({ title: '提示', text: warning })) === 'ok'
}

/**
 * Deletes a point from the phone, with its survey, ranges and files. Returns `false` if that failed and nothing was
 * deleted.
 */
export async function deleteLocalPoint({ GUID, UNIFIEDCODE, DISASTERTYPE }: HazardPoint): Promise<boolean> {
  // The unified code connects a point with its survey and its ranges. If a point has no code, its survey has the same
  // key as the point.
  const [column, value] = UNIFIEDCODE ? ['UNIFIEDCODE', UNIFIEDCODE] : ['GUID', GUID]
  const table = kindByName(DISASTERTYPE)?.localTable
  const keys = table ? await keysOf(table, column, value) : []
  if (!keys) return false
  const newPoint = await findNewPoint(UNIFIEDCODE)
  const mayBeOnServer = !newPoint || (await readSentVersions(newPoint)).length > 0
  if (UNIFIEDCODE && mayBeOnServer) await rememberCode(UNIFIEDCODE)
  const done = await deleteWithFiles(keys, [
    deleteStatement(POINTS, column, value),
    ...(UNIFIEDCODE ? [deleteStatement('tbl_spatialinfo_history', 'SUBCODE', UNIFIEDCODE)] : []),
    ...(table ? [deleteStatement(table, column, value)] : []),
  ])
  if (done && !mayBeOnServer) await deleteUnsavedInput(newPoint)
  return done
}
/**
 * Deletes the unsaved input and ranges of a new point. Otherwise the next new point, which can get the same code, would
 * be offered this input.
 */
async function deleteUnsavedInput(newPoint: Survey): Promise<void> {
  const drafts = await findPageDrafts(surveyDraftKeys(newPoint, {})[0]!)
  const ranges = await findUnsavedRanges(newPoint, session.userId())
  await Promise.all([...drafts.map(deleteStoredDraft), ...ranges.map((key) => kept.remove(key))])
}

/**
 * Deletes the local copy of a point that was deleted on the server, unless some of its changes or files were not
 * uploaded.
 */
export async function deleteLocalCopyUnlessPending(point: HazardPoint): Promise<void> {
  const { findFilesOnlyOnPhone, findPendingUploadsByRecord } = await import('./offline/pendingUploads')
  const pendingUploads = await findPendingUploadsByRecord()
  const filesOnlyOnPhone = await findFilesOnlyOnPhone()
  // The phone database can't be read, so the point may have a pending upload.
  if (!pendingUploads || !filesOnlyOnPhone) return
  const { UNIFIEDCODE } = point
  if (!pendingUploads.has(UNIFIEDCODE) && !filesOnlyOnPhone.has(UNIFIEDCODE)) await deleteLocalPoint(point)
}

/** Deletes a task from the phone, with its patrol. Returns whether that worked. */
export async function deleteLocalTask(GUID: string): Promise<boolean> {
  const patrolKeys = await keysOf(PATROLS, 'TASKGUID', GUID)
  if (!patrolKeys) return false
  const { hasPendingUpload } = await import('./offline/pendingUploads')
  const isPatrolPending = await hasPendingUpload(PATROLS, GUID)
  const done = await deleteWithFiles(
    [GUID, ...patrolKeys],
    [deleteStatement(TASKS, 'GUID', GUID), deleteStatement(PATROLS, 'TASKGUID', GUID)],
  )
  // If the patrol was not uploaded yet, also delete all its drafts. After an upload, keep them: the user still has to
  // complete and send the declaration.
  if (done && isPatrolPending) await Promise.all((await findDraftsByPrefix(GUID)).map(deleteStoredDraft))
  return done
}

/**
 * Deletes a record from the phone, with everything that belongs to it. `table`: the local table that lists the record.
 * Returns whether that worked.
 */
export async function deleteLocalRecord(table: string, record: Row): Promise<boolean> {
  if (table === POINTS) return deleteLocalPoint(record)
  if (table === TASKS) return deleteLocalTask(record.GUID)
  return deleteWithFiles([record.GUID], [deleteStatement(table, 'GUID', record.GUID)])
}
