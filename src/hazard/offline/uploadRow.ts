/*
 * Uploads one row of a local table: first its record, then its files.
 *
 * The phone notes each step as soon as the server has confirmed it. Before the phone sends a record, it looks for that
 * record on the server. So an upload can stop at any point, and the next upload continues from there. `mergeRow.ts`
 * merges the row with the server version.
 */
import { LOCAL_READ_FAILED_MESSAGE, toColumnText } from '@/common/script/db/db'
import {
  AUTHOR_ROW_TYPE,
  FAILURE_ROW_TYPE,
  runInWriteQueue,
  localRecords,
  noteAuthorStatement,
  overwriteStatements,
  replaceNulls,
} from '@/common/script/db/localRecords'
import { readMediaRows } from '@/components/m-video/localMedia'
import { bus } from '@/platform/bus'
import type { Row, Statement } from '@/platform/types'
import type { FieldRules } from '@/record/choices'
import { changedFieldNames, mergeForSave, pickFieldsWithGroups, type FieldGroups } from '@/record/merge'
import { markDownloadedStatement, uploadStatusStatements } from './downloadMarks'
import { moveRangesToNewCodeStatements } from './drawnRanges'
import { CONFLICT_ANSWERS_TYPE, mergeRow, ReadOnlyError } from './mergeRow'
import type { UploadItem } from './pendingUploads'
import {
  BASE_VERSION_TYPE,
  deleteMetadataStatement,
  hasBeenOnServer,
  moveFilesToNewKeysStatement,
  NEW_KEY_TYPE,
  readMetadata,
  runStatementsOrThrow,
  SAVED_KEYS_TYPE,
  saveMetadataStatement,
  UNCONFIRMED_SAVES_TYPE,
} from './rowMetadata'
import type { UploadDialog } from './uploadDialog'
import { uploadPendingFiles } from './uploadFiles'
import { UploadError, type PendingRow, type SavedRecord, type ServerRecord } from './uploadTable'

/**
 * Metadata type that marks a row whose record is on the server, but perhaps not all of its files. These files are
 * uploaded even if an approval has made the record read-only meanwhile. Phones have stored this value, so it can't
 * change.
 */
const FILES_PENDING_TYPE = 'half'

/** All that the steps of an upload need to know about the row. */
export interface RowToUpload extends UploadItem, UploadDialog, PendingRow {}

/**
 * Uploads the record of a row, then its files. Throws an `UploadError` if the record was not uploaded, or if a request
 * got no response.
 */
export async function uploadRow(item: UploadItem, dialog: UploadDialog): Promise<void> {
  const { uploadTable, guid, isRecordPending } = item
  const row: RowToUpload = {
    ...item,
    ...dialog,
    ...(await readVersions(item)),
    wasOnServer: await hasBeenOnServer(uploadTable.table, guid),
  }
  const hasFilesOfEarlierSave = Boolean(await readMetadata(FILES_PENDING_TYPE, guid))
  if (!isRecordPending) {
    // Only files are pending.
    if (!hasFilesOfEarlierSave) await prepareUploadOfFiles(row)
    return uploadFilesOfRow(row, guid)
  }
  const newGuid = await uploadRecord(row).catch(async (error) => {
    // The record has become read-only, so its new changes stay on the phone. Still upload the files of its earlier
    // save.
    if (error instanceof ReadOnlyError && hasFilesOfEarlierSave) await uploadFilesOfRow(row, guid)
    throw error
  })
  await uploadFilesOfRow(row, newGuid)
}

// ---- Record
const NO_FIELD_RULES: FieldRules = { name: () => undefined, show: (_, value) => toColumnText(value) }

/** A record that is ready for its upload. */
interface PreparedRecord {
  /** The row as the phone had it before the merge. */
  row: RowToUpload
  /** The record on the server that the row was merged with. `undefined`: the record is new. */
  existing?: ServerRecord
  /** The record to send. The phone has stored it. */
  record: Row
  /**
   * 'alreadySaved': an earlier upload has saved the record, but got no response. 'unchanged': the server has the same
   * values.
   */
  state: 'needsSave' | 'alreadySaved' | 'unchanged'
  /** The user has decided about conflicts. `existing` may be outdated by now. */
  hasAsked?: boolean
  /** Why the record is read-only on the server. */
  readOnlyReason: string | undefined
  fieldRules: FieldRules
}

/**
 * Saves the record of a row on the server, and stores the result on the phone. Returns the `GUID` of the row, which the
 * save can change.
 */
async function uploadRecord(row: RowToUpload): Promise<string> {
  let prepared = await prepareRecord(row)
  // While the user decided, a colleague may have changed the record, or an approval may have begun. So begin again: the
  // phone has stored the merged record, and only new conflicts lead to another question.
  while (prepared.hasAsked) prepared = await prepareRecord({ ...row, ...(await readVersions(row)) })
  const { record, existing, state } = prepared
  const saved = state === 'needsSave' ? await row.uploadTable.saveOnServer(record, prepared.row, existing) : undefined
  return storeResult(prepared, saved)
}

/** Looks for the record on the server, merges the row with it, and stores on the phone what will be sent. */
async function prepareRecord(row: RowToUpload): Promise<PreparedRecord> {
  const { uploadTable, guid } = row
  const readOnlyReason = await uploadTable.checkBeforeUpload?.(row)
  const fieldRules = (await uploadTable.fieldRules?.()) ?? NO_FIELD_RULES
  const found = await uploadTable.findOnServer(row)
  if (typeof found === 'object') return mergeAndStore(row, found, readOnlyReason, fieldRules)

  const local = found === 'codeTaken' ? await uploadTable.renumber!(row) : row.local
  reportCodeChange(row.local, local)
  const record = withoutPhoneColumns(local)
  // If the save gets no response, the next upload needs the record as it was sent.
  await runStatementsOrThrow(saveMetadataStatement(BASE_VERSION_TYPE, guid, record))
  const state = found === 'alreadySaved' ? found : 'needsSave'
  return { row: { ...row, local }, record, state, readOnlyReason, fieldRules }
}

/**
 * Reloads the list of points if the code of a point has changed. The save can take long, and a list with the old code
 * would open or delete the other point with this code.
 */
function reportCodeChange(before: Row, after: Row): void {
  if (before.UNIFIEDCODE !== after.UNIFIEDCODE) bus.emit('localCodeChanged')
}

/** Merges the phone's changes into the server version, and stores the merged record on the phone. */
async function mergeAndStore(
  row: RowToUpload,
  existing: ServerRecord,
  readOnlyReason: string | undefined,
  fieldRules: FieldRules,
): Promise<PreparedRecord> {
  const { uploadTable, guid, local } = row
  const { serverVersion } = existing
  const merged = await mergeRow(row, serverVersion, readOnlyReason, fieldRules)
  const { record, knownServerVersion, unconfirmedSaves, hasAsked } = merged
  // Store the merged record before the save, so that the user is not asked again if the save fails.
  const nextSave = pickFieldsWithGroups(changedFieldNames(record, serverVersion), record, serverVersion, fieldRules)
  await overwriteRow(uploadTable.table, { ...record, GUID: guid }, local, fieldRules, () => [
    ...moveRangesToNewCodeStatements(local, record),
    saveMetadataStatement(BASE_VERSION_TYPE, guid, knownServerVersion),
    saveMetadataStatement(UNCONFIRMED_SAVES_TYPE, guid, [...unconfirmedSaves, nextSave]),
    deleteMetadataStatement(guid, CONFLICT_ANSWERS_TYPE),
  ])
  const hasChanges = changedFieldNames(record, knownServerVersion).length > 0
  const needsSave = !readOnlyReason && (hasChanges || (await needsKeysFromServer(row)))
  reportCodeChange(local, record)
  const state = needsSave ? 'needsSave' : 'unchanged'
  return { row, existing, record, state, hasAsked, readOnlyReason, fieldRules }
}

/**
 * Whether the record has to be saved even if the server has the same values. Only the response to a save contains the
 * keys that the pending files need.
 */
async function needsKeysFromServer({ uploadTable, guid, wasOnServer }: RowToUpload): Promise<boolean> {
  if (!wasOnServer) return true
  if (!uploadTable.recordKeyForFiles || (await readMetadata(SAVED_KEYS_TYPE, guid))) return false
  return (await readMediaRows(guid)).some(({ sent }) => !sent)
}

/**
 * Stores on the phone that the record is on the server. `saved`: the result of the save. `undefined`: there was nothing
 * to save. Returns the `GUID` of the row.
 */
async function storeResult(
  { row, record, state, readOnlyReason, fieldRules }: PreparedRecord,
  saved: SavedRecord | undefined,
): Promise<string> {
  const { uploadTable, guid } = row
  /** The row as it is on the phone now, except for what the user has typed during the save. */
  const storedRow = { ...record, GUID: guid }
  const newRow = saved?.row ?? storedRow
  const newGuid: string = newRow.GUID
  // If an earlier upload has saved the record but got no response, there are no new keys. The row still counts as
  // uploaded (`findUploadedRecords`).
  const savedKeys =
    saved?.keys ?? (await readMetadata<string[]>(SAVED_KEYS_TYPE, guid)) ?? (state === 'alreadySaved' ? [] : undefined)
  const outdatedTypes = [BASE_VERSION_TYPE, UNCONFIRMED_SAVES_TYPE, SAVED_KEYS_TYPE, AUTHOR_ROW_TYPE, FAILURE_ROW_TYPE]
  await overwriteRow(uploadTable.table, newRow, storedRow, fieldRules, (isChanged) => [
    deleteMetadataStatement(guid, ...outdatedTypes),
    ...(newGuid === guid ? [] : [saveMetadataStatement(NEW_KEY_TYPE, guid, newGuid), moveFilesToNewKeysStatement]),
    saveMetadataStatement(BASE_VERSION_TYPE, newGuid, withoutPhoneColumns(newRow)),
    ...(savedKeys ? [saveMetadataStatement(SAVED_KEYS_TYPE, newGuid, savedKeys)] : []),
    ...(uploadTable.recordKeyForFiles ? [saveMetadataStatement(FILES_PENDING_TYPE, newGuid, true)] : []),
    markDownloadedStatement(uploadTable.table, newGuid),
    ...(isChanged ? [noteAuthorStatement(newGuid)] : []),
    // Set the status after `markDownloadedStatement`. If the user has changed the row during the upload, this update
    // has to mark the row as changed again: otherwise the next upload leaves out the change.
    ...uploadStatusStatements(uploadTable, newRow, isChanged ? '3' : '2'),
  ])
  const remainingWork = readOnlyReason ? undefined : uploadTable.remainingWork?.(newRow, row.author)
  if (remainingWork) row.addNotice(remainingWork)
  return newGuid
}

// ---- Files
/**
 * Prepares the upload of new files for a record without changes. Throws an `UploadError` if the record is read-only on
 * the server.
 */
async function prepareUploadOfFiles(row: RowToUpload): Promise<void> {
  const { uploadTable, wasOnServer } = row
  const readOnlyReason = await uploadTable.checkBeforeUpload?.(row)
  if (readOnlyReason) throw new UploadError(readOnlyReason)
  if (uploadTable.savesSeveralRecords && wasOnServer) await fetchKeysForFiles(row)
}
/**
 * Saves the server version again, without a change, if the phone doesn't know yet which records get the files. Also
 * notes that files are pending.
 */
async function fetchKeysForFiles(row: RowToUpload): Promise<void> {
  const { uploadTable, guid } = row
  const statements = [saveMetadataStatement(FILES_PENDING_TYPE, guid, true)]
  if (await needsKeysFromServer(row)) {
    // The record was on the server before. So if the search doesn't find it, it throws an error.
    const existing = (await uploadTable.findOnServer(row)) as ServerRecord
    const { keys } = await uploadTable.saveOnServer(existing.serverVersion, row, existing)
    statements.push(saveMetadataStatement(SAVED_KEYS_TYPE, guid, keys))
  }
  await runStatementsOrThrow(...statements)
}

/** Uploads the pending files of a row whose record is on the server. `guid`: the current `GUID` of the row. */
async function uploadFilesOfRow({ uploadTable, local, addFailure }: RowToUpload, guid: string): Promise<void> {
  const { recordKeyForFiles } = uploadTable
  let canRetry = false
  if (recordKeyForFiles) {
    const savedKeys = await readMetadata<string[]>(SAVED_KEYS_TYPE, guid)
    const failures = await uploadPendingFiles(guid, savedKeys ?? [recordKeyForFiles(local)].filter(Boolean))
    if (failures.length) addFailure(failures.map(({ reason }) => reason).join('；'))
    canRetry = failures.some((failure) => failure.canRetry)
  }
  await runStatementsOrThrow(deleteMetadataStatement(guid, FAILURE_ROW_TYPE, ...(canRetry ? [] : [FILES_PENDING_TYPE])))
}

// ---- Local row
const readVersions = async ({ uploadTable, guid }: UploadItem) => ({
  local: await readRow(uploadTable.table, guid),
  baseVersion: await readMetadata<Row>(BASE_VERSION_TYPE, guid),
})
async function readRow(table: string, guid: string): Promise<Row> {
  const row = await localRecords.find(table, 'GUID', guid)
  if (row === null) throw new UploadError(LOCAL_READ_FAILED_MESSAGE)
  if (!row) throw new UploadError('已从手机上删除')
  return row
}

/** Returns the record without the columns that only the phone has. */
function withoutPhoneColumns(row: Row): Row {
  const record = { ...row }
  for (const column of ['id', 'ISUPLOAD', 'DATASTATUS']) delete record[column]
  return record
}

/**
 * Overwrites a local row with `record`. `rowAsRead`: the row as the upload has read it. Changes that the user has made
 * since then (`isChanged`) are kept, and sent with the next upload. `moreStatements` returns statements that run in the
 * same transaction.
 */
const overwriteRow = (
  table: string,
  record: Row,
  rowAsRead: Row,
  fieldGroups: FieldGroups,
  moreStatements: (isChanged: boolean) => Statement[],
) =>
  runInWriteQueue(async () => {
    const current = await readRow(table, rowAsRead.GUID)
    const isChanged = changedFieldNames(current, replaceNulls(rowAsRead)).length > 0
    const merged = isChanged ? { ...mergeForSave(current, rowAsRead, record, fieldGroups), GUID: record.GUID } : record
    await runStatementsOrThrow(...overwriteStatements(table, merged, current), ...moreStatements(isChanged))
  })
