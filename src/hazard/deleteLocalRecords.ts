/*
 * Deletes hazard points, tasks and checks from the phone, also with pending changes: the pages warn the user first.
 *
 * | what is deleted with it | how it is found                                     |
 * | ----------------------- | --------------------------------------------------- |
 * | survey of a point       | code of the point; without a code, key of the point |
 * | ranges of a point       | code of the point                                   |
 * | patrol of a task        | key of the task                                     |
 * | files and metadata      | key of the survey, task, patrol or check            |
 *
 * Drafts and other unsaved input are deleted only in two cases:
 * - with a point that was never sent to the server (`findNeverSentPoint`)
 * - with a task whose patrol has a pending upload
 */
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
const RANGES = 'tbl_spatialinfo_history'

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
  const surveyTable = kindByName(DISASTERTYPE)?.localTable
  // The code connects a point with its survey. Without a code, both have the same key.
  const [column, value] = UNIFIEDCODE ? ['UNIFIEDCODE', UNIFIEDCODE] : ['GUID', GUID]
  const surveyKeys = surveyTable ? await keysOf(surveyTable, column, value) : []
  if (!surveyKeys) return false
  const neverSentPoint = await findNeverSentPoint(UNIFIEDCODE)
  if (UNIFIEDCODE && !neverSentPoint) await rememberCode(UNIFIEDCODE)
  const statements = [deleteStatement(POINTS, column, value)]
  if (UNIFIEDCODE) statements.push(deleteStatement(RANGES, 'SUBCODE', UNIFIEDCODE))
  if (surveyTable) statements.push(deleteStatement(surveyTable, column, value))
  const done = await deleteWithFiles(surveyKeys, statements)
  if (done && neverSentPoint) await deleteUnsavedInput(neverSentPoint)
  return done
}
/** Returns the survey of the point with this code if the server can't have the point, because it was never sent. */
async function findNeverSentPoint(code: string): Promise<Survey | undefined> {
  const newPoint = await findNewPoint(code)
  return newPoint && !(await readSentVersions(newPoint)).length ? newPoint : undefined
}
/**
 * Deletes the unsaved input and ranges of a point that was never sent. Its code is free again: the next new point can
 * get the code, and would be offered this input.
 */
async function deleteUnsavedInput(neverSentPoint: Survey): Promise<void> {
  const drafts = await findPageDrafts(surveyDraftKeys(neverSentPoint, {})[0]!)
  const ranges = await findUnsavedRanges(neverSentPoint, session.userId())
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
export async function deleteLocalTask(taskKey: string): Promise<boolean> {
  const patrolKeys = await keysOf(PATROLS, 'TASKGUID', taskKey)
  if (!patrolKeys) return false
  const { hasPendingUpload } = await import('./offline/pendingUploads')
  const isPatrolPending = await hasPendingUpload(PATROLS, taskKey)
  const done = await deleteWithFiles(
    [taskKey, ...patrolKeys],
    [deleteStatement(TASKS, 'GUID', taskKey), deleteStatement(PATROLS, 'TASKGUID', taskKey)],
  )
  // After the upload of the patrol, keep its drafts: the user still has to complete and send the declaration.
  if (done && isPatrolPending) await Promise.all((await findDraftsByPrefix(taskKey)).map(deleteStoredDraft))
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
