/*
 * Uploads one row of a local table: first its record, then its files.
 *
 * An upload can stop at any point: the network fails, or the phone closes the app. So each step stores on the phone what
 * the next upload needs:
 *
 * | step               | stores on the phone                                          | after a stop, the next upload |
 * | ------------------ | ------------------------------------------------------------ | ----------------------------- |
 * | `prepareRecord`    | what is sent (`BASE_VERSION_TYPE`, `UNCONFIRMED_SAVES_TYPE`) | searches for it on the server |
 * | `saveOnServer`     | nothing: the response can get lost                           | searches for it on the server |
 * | `storeResult`      | the saved record (`SAVED_KEYS_TYPE`, `FILES_PENDING_TYPE`)   | uploads only the files        |
 * | `uploadFilesOfRow` | which files were uploaded                                    | uploads the remaining files   |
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
import { changedFieldNames, mergeForSave, pickFieldsWithGroups } from '@/record/merge'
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
import { UploadError, type PendingRow, type SavedRecord, type ServerRecord, type UploadTable } from './uploadTable'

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
  if (isRecordPending) {
    const newGuid = await uploadRecord(row).catch(async (error) => {
      // The record has become read-only, so its new changes stay on the phone. Still upload the files of its earlier
      // save.
      if (error instanceof ReadOnlyError && hasFilesOfEarlierSave) await uploadFilesOfRow(row, guid)
      throw error
    })
    await uploadFilesOfRow(row, newGuid)
  } else {
    if (!hasFilesOfEarlierSave) await prepareUploadOfFiles(row)
    await uploadFilesOfRow(row, guid)
  }
}

// ---- Record
const NO_FIELD_RULES: FieldRules = { name: () => undefined, show: (_, value) => toColumnText(value) }

/** A row that was checked before its upload. */
interface CheckedRow extends RowToUpload {
  /** Why the record is read-only on the server. `undefined`: it can be changed. */
  readOnlyReason: string | undefined
  fieldRules: FieldRules
}

/** A record that is ready for its upload. */
interface PreparedRecord {
  /** The row as the phone had it before the merge. */
  row: CheckedRow
  /** The record on the server that the row was merged with. `undefined`: the record is new. */
  existing?: ServerRecord
  /** The record to send. The phone has stored it. */
  record: Row
  /**
   * 'alreadySaved': an earlier upload has saved the record, but got no response. 'unchanged': the server has the same
   * values, or the record is read-only.
   */
  state: 'needsSave' | 'alreadySaved' | 'unchanged'
}

/**
 * Saves the record of a row on the server, and stores the result on the phone. Returns the `GUID` of the row, which the
 * save can change.
 */
async function uploadRecord(rowAtStart: RowToUpload): Promise<string> {
  let prepared = await prepareRecord(rowAtStart)
  // While the user decided, a colleague may have changed the record, or an approval may have begun. So begin again: the
  // phone has stored the merged record, and only new conflicts lead to another question.
  while (prepared === 'userHasDecided')
    prepared = await prepareRecord({ ...rowAtStart, ...(await readVersions(rowAtStart)) })
  const { row, record, existing, state } = prepared
  const saved = state === 'needsSave' ? await row.uploadTable.saveOnServer(record, row, existing) : undefined
  return storeResult(prepared, saved)
}

/**
 * Looks for the record on the server, and stores on the phone what will be sent. 'userHasDecided': the user has decided
 * about conflicts, so the answers of the server may be outdated.
 */
async function prepareRecord(uncheckedRow: RowToUpload): Promise<PreparedRecord | 'userHasDecided'> {
  const { uploadTable } = uncheckedRow
  const readOnlyReason = await uploadTable.checkBeforeUpload?.(uncheckedRow)
  const fieldRules = (await uploadTable.fieldRules?.()) ?? NO_FIELD_RULES
  const row: CheckedRow = { ...uncheckedRow, readOnlyReason, fieldRules }
  const found = await uploadTable.findOnServer(row)
  switch (found) {
    case 'absent':
      return prepareWithoutMerge(row, 'needsSave')
    case 'alreadySaved':
      return prepareWithoutMerge(row, 'alreadySaved')
    case 'codeTaken': {
      const local = await uploadTable.renumber!(row)
      reportCodeChange(row.local, local)
      return prepareWithoutMerge({ ...row, local }, 'needsSave')
    }
    default:
      return mergeWithServer(row, found)
  }
}

/** Stores the whole record as it is sent. If the save gets no response, the next upload recognises the record by it. */
async function prepareWithoutMerge(row: CheckedRow, state: PreparedRecord['state']): Promise<PreparedRecord> {
  const record = withoutPhoneColumns(row.local)
  await runStatementsOrThrow(saveMetadataStatement(BASE_VERSION_TYPE, row.guid, record))
  return { row, record, state }
}

/**
 * Merges the phone's changes into the server version, and stores the merged record on the phone. So the user is not asked
 * again if the save fails.
 */
async function mergeWithServer(row: CheckedRow, existing: ServerRecord): Promise<PreparedRecord | 'userHasDecided'> {
  const { guid, local, readOnlyReason, fieldRules } = row
  const { serverVersion } = existing
  const merged = await mergeRow(row, serverVersion, readOnlyReason, fieldRules)
  const { record, knownServerVersion, unconfirmedSaves, hasAsked } = merged
  // If the next save gets no response, a later merge must not take its changes for changes of a colleague.
  const nextSave = pickFieldsWithGroups(changedFieldNames(record, serverVersion), record, serverVersion, fieldRules)
  await overwriteRow(row, { rowAsRead: local, newRow: { ...record, GUID: guid } }, () => [
    ...moveRangesToNewCodeStatements(local, record),
    saveMetadataStatement(BASE_VERSION_TYPE, guid, knownServerVersion),
    saveMetadataStatement(UNCONFIRMED_SAVES_TYPE, guid, [...unconfirmedSaves, nextSave]),
    deleteMetadataStatement(guid, CONFLICT_ANSWERS_TYPE),
  ])
  const hasChanges = changedFieldNames(record, knownServerVersion).length > 0
  const needsSave = !readOnlyReason && (hasChanges || (await needsKeysFromServer(row)))
  reportCodeChange(local, record)
  return hasAsked ? 'userHasDecided' : { row, existing, record, state: needsSave ? 'needsSave' : 'unchanged' }
}

/**
 * Reloads the list of points if the code of a point has changed. The save can take long, and a list with the old code
 * would open or delete the other point with this code.
 */
function reportCodeChange(before: Row, after: Row): void {
  if (before.UNIFIEDCODE !== after.UNIFIEDCODE) bus.emit('localCodeChanged')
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
async function storeResult(prepared: PreparedRecord, saved: SavedRecord | undefined): Promise<string> {
  const { row, record } = prepared
  const { uploadTable, guid, readOnlyReason, author } = row
  /** The row as it is on the phone now, except for what the user has typed during the save. */
  const storedRow = { ...record, GUID: guid }
  const newRow = saved?.row ?? storedRow
  const savedKeys = saved?.keys ?? (await findEarlierSavedKeys(prepared))
  await overwriteRow(row, { rowAsRead: storedRow, newRow }, (isChanged) => [
    ...replaceMetadataStatements(row, newRow, savedKeys),
    ...markUploadedStatements(uploadTable, newRow, isChanged),
  ])
  const remainingWork = readOnlyReason ? undefined : uploadTable.remainingWork?.(newRow, author)
  if (remainingWork) row.addNotice(remainingWork)
  return newRow.GUID
}

/** Returns the keys that an earlier save of the record has returned. `undefined`: there was no such save. */
async function findEarlierSavedKeys({ row, state }: PreparedRecord): Promise<string[] | undefined> {
  const savedKeys = await readMetadata<string[]>(SAVED_KEYS_TYPE, row.guid)
  // The response with the keys was lost. The empty list shows that the row was uploaded (`findUploadedRecords`).
  if (!savedKeys && state === 'alreadySaved') return []
  return savedKeys
}

/** Metadata that is outdated as soon as the server has saved the record. */
const OUTDATED_AFTER_SAVE = [
  BASE_VERSION_TYPE,
  UNCONFIRMED_SAVES_TYPE,
  SAVED_KEYS_TYPE,
  AUTHOR_ROW_TYPE,
  FAILURE_ROW_TYPE,
]
/** Returns statements that replace the metadata of a row after the save of its record. `newRow` can have a new `GUID`. */
function replaceMetadataStatements(
  { uploadTable, guid }: RowToUpload,
  newRow: Row,
  savedKeys: string[] | undefined,
): Statement[] {
  const newGuid: string = newRow.GUID
  // Delete first: without a new `GUID`, the new metadata replaces some of the same types.
  const statements = [deleteMetadataStatement(guid, ...OUTDATED_AFTER_SAVE)]
  if (newGuid !== guid) statements.push(saveMetadataStatement(NEW_KEY_TYPE, guid, newGuid), moveFilesToNewKeysStatement)
  statements.push(saveMetadataStatement(BASE_VERSION_TYPE, newGuid, withoutPhoneColumns(newRow)))
  if (savedKeys) statements.push(saveMetadataStatement(SAVED_KEYS_TYPE, newGuid, savedKeys))
  if (uploadTable.recordKeyForFiles) statements.push(saveMetadataStatement(FILES_PENDING_TYPE, newGuid, true))
  return statements
}

/**
 * Returns statements that mark a row as uploaded. `isChanged`: the user has changed the row during the upload, so it is
 * pending again.
 */
function markUploadedStatements(uploadTable: UploadTable, row: Row, isChanged: boolean): Statement[] {
  const markDownloaded = markDownloadedStatement(uploadTable.table, row.GUID)
  if (!isChanged) return [markDownloaded, ...uploadStatusStatements(uploadTable, row, '2')]
  // The status has to come last: this update marks the row as changed again. Otherwise the next upload leaves out the
  // change.
  return [markDownloaded, noteAuthorStatement(row.GUID), ...uploadStatusStatements(uploadTable, row, '3')]
}

// ---- Files
/**
 * Prepares the upload of new files for a record without changes. Throws an `UploadError` if the record is read-only on
 * the server.
 */
async function prepareUploadOfFiles(row: RowToUpload): Promise<void> {
  const { uploadTable, guid, wasOnServer } = row
  const readOnlyReason = await uploadTable.checkBeforeUpload?.(row)
  if (readOnlyReason) throw new UploadError(readOnlyReason)
  if (!uploadTable.savesSeveralRecords || !wasOnServer) return
  const statements = [saveMetadataStatement(FILES_PENDING_TYPE, guid, true)]
  if (await needsKeysFromServer(row)) {
    // Save the server version again, without a change: the response contains the keys. The record was on the server
    // before. So if the search doesn't find it, it throws an error.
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
 * Overwrites a local row with `newRow`. `rowAsRead`: the row as the upload has read it. Changes that the user has made
 * since then (`isChanged`) are kept, and sent with the next upload. `moreStatements` returns statements that run in the
 * same transaction.
 */
const overwriteRow = (
  { uploadTable: { table }, fieldRules }: CheckedRow,
  { rowAsRead, newRow }: { rowAsRead: Row; newRow: Row },
  moreStatements: (isChanged: boolean) => Statement[],
) =>
  runInWriteQueue(async () => {
    const current = await readRow(table, rowAsRead.GUID)
    const isChanged = changedFieldNames(current, replaceNulls(rowAsRead)).length > 0
    const rowToStore = isChanged
      ? { ...mergeForSave(current, rowAsRead, newRow, fieldRules), GUID: newRow.GUID }
      : newRow
    await runStatementsOrThrow(...overwriteStatements(table, rowToStore, current), ...moreStatements(isChanged))
  })
