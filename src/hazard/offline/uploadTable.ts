/*
 * Describes how the rows of a local table are uploaded. Each file in `tables/` exports one or more of these
 * descriptions; `upload.ts` and `uploadRow.ts` use them without knowing any table.
 */
import type { Row } from '@/platform/types'
import type { FieldRules } from '@/record/choices'
import { hasStoredInput } from '@/record/form/storedDrafts'

/** Why a record was not uploaded. `isNoResponse`: the server gave no usable response. */
export class UploadError extends Error {
  constructor(
    readonly reason: string,
    readonly isNoResponse = false,
  ) {
    super(reason)
  }
}
/**
 * The record was not uploaded because something else has to be saved or uploaded first. The list of the page “离线数据”
 * never shows this reason: it can end without a change of the record.
 */
export class WaitingError extends UploadError {}
export const noResponseError = () => new UploadError('服务器没有应答', true)
export const NOT_SAVED_ON_SERVER_MESSAGE = '服务器没有保存这条记录'
export const OPEN_CONFLICT_MESSAGE = '服务器上也改过，还没有选择保留哪一个'
/**
 * Hint for records that can perhaps never be uploaded: the user may delete them. `listName`: the list of the page
 * “离线数据” that has the record; '' for the first list.
 */
export const deletionHint = (listName = '') => `不再需要时可以在离线数据${listName}中删除。`
export const DELETED_ON_SERVER_MESSAGE = '服务器上已经没有这条记录，可以在离线数据中删除'

/**
 * Asks the user a yes/no question. Also returns `false` if the user postpones the answer. `yesToAllLabel`:
 * label of the button that says yes to all questions of this type.
 */
export type AskUser = (text: string, yesLabel: string, yesToAllLabel?: string) => Promise<boolean>

export interface Author {
  id: string
  name: string
}

/** What is known about a local row when its upload starts. */
export interface PendingRow {
  /** The local row, including fields that have no column. */
  local: Row
  /** Base version: the record as the phone last read it from the server, or last tried to send it. */
  baseVersion?: Row
  /** The record has been on the server: it was downloaded or uploaded. */
  wasOnServer: boolean
  /** Author of the row, if that is not the current user. */
  author?: Author
  askYesNo: AskUser
  /** Shows a message about this record when the upload has ended. */
  addNotice(text: string): void
}

/**
 * Stops the upload of a row if its author has unsaved input for the same record: after the upload no form would restore
 * that input. `tileTitle`: the tile of the hub that leads to the form.
 */
export async function throwIfUnsavedInput(
  { author }: PendingRow,
  formName: string,
  draftKey: string,
  tileTitle: string,
): Promise<void> {
  if (await hasStoredInput(formName, draftKey, author?.id))
    throw new WaitingError(
      `还有填写的内容没有保存，请${author?.name ?? ''}先在“应用”页的“${tileTitle}”中打开并保存，再上传`,
    )
}

/** The record on the server that a local row belongs to. */
export interface ServerRecord {
  key: string
  /** The record as the server has it now. The local row is merged with it. */
  serverVersion: Row
}
export type ServerSearchResult =
  | ServerRecord
  /** The server does not have the record yet, so the whole row is sent. */
  | 'absent'
  /** Like 'absent', but another point has the code of this new point. So the new point first gets another code. */
  | 'codeTaken'
  /** The server already has everything that the row contains, so the row is not sent. */
  | 'alreadySaved'

/** What a save on the server returns. */
export interface SavedRecord {
  /** The row as the phone has to store it. */
  row: Row
  /** Keys of all records that the save created or changed. */
  keys: string[]
}

export interface UploadTable {
  /** Name of the local table. */
  table: string
  /** Returns the name of the record that the user sees during the upload. */
  title(row: Row): string | Promise<string>
  /**
   * Column whose value is the same in all rows that belong together, also in other tables. For example, the code of
   * their point.
   */
  groupColumn: string
  /**
   * Local table with the point or task that a row belongs to, and the column that finds it there. The upload status of
   * the point or task is changed whenever the status of the row changes.
   */
  listTable?: { table: string; by: string }
  /** For a table with its own list on the page “离线数据”: title of the list, and the columns for name and date. */
  ownList?: { listTitle: string; name: string; date: string }
  /**
   * Tables that are uploaded first. If one of their rows can't be uploaded, rows of this table with the same value in
   * `groupColumn` stay on the phone, too.
   */
  uploadedAfter?: string[]
  /** Column with the user id of the author, for tables that are not written through `localRecords`. */
  authorColumn?: string
  /**
   * Checks whether the record can be uploaded now. Returns why it is read-only on the server, or `undefined` if it can be
   * changed there. Throws a `WaitingError` if its author has to save other input first. May also add a notice.
   */
  checkBeforeUpload?(row: PendingRow): Promise<string | undefined>
  /**
   * Looks for the record on the server before anything is sent. New rows are looked for, too: the server may have saved
   * them although the response was lost. Throws an `UploadError` if there is no response, or if the row can't be uploaded.
   */
  findOnServer(row: PendingRow): Promise<ServerSearchResult>
  /**
   * Gives a new point another code. Called if `findOnServer` returns 'codeTaken'. Asks the user first. Returns the changed
   * local row.
   */
  renumber?(row: PendingRow): Promise<Row>
  /** Saves the record on the server. `existing`: the record that the save changes. `undefined`: the record is new. */
  saveOnServer(record: Row, row: PendingRow, existing?: ServerRecord): Promise<SavedRecord>
  /**
   * Returns what the author still has to do after the upload of a record that is not read-only. Also called if the
   * server already had everything that the row contains.
   */
  remainingWork?(row: Row, author?: Author): string | undefined
  /** For tables with files: key of the record that gets the files, if no save has returned other keys. */
  recordKeyForFiles?(row: Row): string
  /** A save can change several records, which all get the files. Only its response contains their keys. */
  savesSeveralRecords?: boolean
  /**
   * Returns how the fields are merged and how questions about conflicts show them. Without this function, the server's
   * value is kept in a conflict.
   */
  fieldRules?(): Promise<FieldRules>
}
