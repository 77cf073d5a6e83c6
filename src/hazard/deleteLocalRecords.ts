/* Deletes hazard points, tasks and checks from the phone, also with pending changes: the pages warn the user first. */
import { isEditable } from '@/common/hazard/approval'
import { toColumnText } from '@/common/script/db/db'
import { session } from '@/common/script/session'
import { deleteMediaOfRecord } from '@/components/m-video/localMedia'
import type { HazardPoint } from '@/core/records'
import { database } from '@/platform/db'
import { kept } from '@/platform/kept'
import type { Page, Statement } from '@/platform/types'
import { deleteStoredDraft, findDraftsByPrefix, findPageDrafts } from '@/record/form/storedDrafts'
import { kindByName } from './kinds'
import { findUnsavedRanges } from './map/openRangeDrawingPage'
import { findNewPoint, readSentVersions } from './offline/samePoint'
import { rememberCode } from './rememberedCodes'
import { surveyDraftKeys } from './survey/surveyRecords'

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
    deleteStatement('tbl_hazardbasicinfo_history', column, value),
    ...(UNIFIEDCODE ? [deleteStatement('tbl_spatialinfo_history', 'SUBCODE', UNIFIEDCODE)] : []),
    ...(table ? [deleteStatement(table, column, value)] : []),
  ])
  // Also delete what is not saved: the next new point can get the same code, and would be offered this input.
  if (done && !mayBeOnServer) {
    const drafts = await findPageDrafts(surveyDraftKeys(newPoint, {})[0]!)
    const ranges = await findUnsavedRanges(newPoint, session.userId())
    await Promise.all([...drafts.map(deleteStoredDraft), ...ranges.map((key) => kept.remove(key))])
  }
  return done
}

/**
 * Deletes the local copy of a point that was deleted on the server, unless some of its changes or files were not
 * uploaded.
 */
export async function deleteLocalCopyUnlessPending(point: HazardPoint): Promise<void> {
  const { findFilesOnlyOnPhone: findFiles, findPendingUploadsByRecord: findPending } =
    await import('./offline/pendingUploads')
  const found = [await findPending(), await findFiles()]
  if (found.every((items) => items && !items.has(point.UNIFIEDCODE))) await deleteLocalPoint(point)
}

/** Deletes a check, or a task with its patrol, from the phone. Returns whether that worked. */
export async function deleteLocalTaskOrCheck(table: string, GUID: string): Promise<boolean> {
  const patrols = await keysOf('tbl_xc_record', 'TASKGUID', GUID)
  if (!patrols) return false
  const { hasPendingUpload: hasPending } = await import('./offline/pendingUploads')
  const isPending = await hasPending('tbl_xc_record', GUID)
  const done = await deleteWithFiles(
    [GUID, ...patrols],
    [deleteStatement(table, 'GUID', GUID), deleteStatement('tbl_xc_record', 'TASKGUID', GUID)],
  )
  // If the patrol was not uploaded yet, also delete all its drafts. After an upload, keep them: the user still has to
  // complete and send the declaration.
  if (done && isPending) await Promise.all((await findDraftsByPrefix(GUID)).map((draft) => deleteStoredDraft(draft)))
  return done
}
