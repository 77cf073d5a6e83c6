/*
 * Database access for the upload. Also reads and writes metadata: information about single rows, which the table
 * `local_extra` stores. The functions that run statements throw an `UploadError` if a statement fails.
 */
import { LOCAL_READ_FAILED_MESSAGE } from '@/common/script/db/db'
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import { UploadError } from './uploadTable'

export async function readRowsOrThrow(sql: string, values: unknown[] = []): Promise<Row[]> {
  const found = await database.run({ sql, values })
  if (!found.ok) throw new UploadError(LOCAL_READ_FAILED_MESSAGE)
  return found.rows
}
export async function runStatementsOrThrow(...statements: Statement[]): Promise<void> {
  if (!(await database.batch(statements)).ok) throw new UploadError('本地数据写入失败')
}

/**
 * SQL condition on a table named `t`: the row does not have the status “uploaded”. This is also true for downloaded
 * rows without changes, which `unchangedCondition` finds.
 */
export const notUploadedCondition = "coalesce(t.ISUPLOAD, '') <> '2'"

/**
 * Returns a statement that stores information about a row as JSON in `local_extra`. `type`: the type of information,
 * such as `BASE_VERSION_TYPE`.
 */
export const saveMetadataStatement = (type: string, guid: string, value: unknown): Statement => ({
  sql: 'insert or replace into local_extra (tbl, guid, json) values (?, ?, ?)',
  values: [type, guid, JSON.stringify(value)],
})
/** Metadata type for the base version: see `PendingRow` in uploadTable.ts. */
export const BASE_VERSION_TYPE = 'came'
/** Type of the metadata that lists the unconfirmed saves of a row, each with the fields that it changed. */
export const UNCONFIRMED_SAVES_TYPE = 'tried'
/**
 * Metadata type for the keys of all records that the last upload of a row created or changed on the server. Each of
 * these records gets the files of the row. Phones have stored this value, so it can't change.
 */
export const SAVED_KEYS_TYPE = 'sent'

/**
 * Metadata type for the key that the server has given to an uploaded record in place of the phone's key. Phones have
 * stored this value, so it can't change.
 */
export const NEW_KEY_TYPE = 'moved'

/** Moves files to the new keys of their records. A form that is still open may add files under the old key. */
export const moveFilesToNewKeysStatement: Statement = {
  sql: `update mediaTable as m set unifiedcode = k.json ->> '$' from local_extra k
    where k.tbl = '${NEW_KEY_TYPE}' and k.guid = m.unifiedcode`,
}

/** Whether the record has ever been on the server, because it was downloaded or uploaded. */
export const hasBeenOnServer = async (table: string, guid: string): Promise<boolean> =>
  (await readRowsOrThrow('select 1 from local_downloads where tbl = ? and guid = ?', [table, guid])).length > 0

export async function readMetadata<T>(type: string, guid: string): Promise<T | undefined> {
  const [metadata] = await readRowsOrThrow('select json from local_extra where tbl = ? and guid = ?', [type, guid])
  return metadata && JSON.parse(metadata.json)
}
/**
 * Returns a statement that deletes information about a row. `types`: the types to delete; without them, all information
 * is deleted.
 */
export const deleteMetadataStatement = (guid: string, ...types: string[]): Statement => ({
  sql: `delete from local_extra where guid = ? ${types.length ? `and tbl in (${types.map(() => '?').join()})` : ''}`,
  values: [guid, ...types],
})
