/* Reads and changes the local table `mediaTable`, which lists the files that records have on the phone.
   `offlineMedia.vue` shows them. */
import { database, hasNeverHadDatabase } from '@/platform/db'
import { files } from '@/platform/files'
import type { Row, Statement } from '@/platform/types'
import { timeText } from '@/core/dates'
import type { PendingAttachment } from './attachments'

/** Groups of a record's files on the phone. */
export const MEDIA_CATEGORIES = [
  { name: '多媒体', typeCode: 'b663a7f9-0870-4e80-aa11-81dfad0c88b2' },
  { name: '照片', typeCode: 'f0f4289a-270a-4fc9-9cfd-0f07839d125e' },
  { name: '平面图', typeCode: '64dd7922-77ec-426c-a3a2-ed6a502a230a' },
  { name: '剖面图', typeCode: '0508fc4a-6761-4e6e-bfc3-3d8680d95712' },
]

/**
 * Creates the table if it doesn't exist. Column `fileKey`: the media server's key of the file, once it is uploaded.
 * Column `sent`: empty until the file is assigned to its record on the server, then '1'; 'small' after the app has also
 * shrunk the local copy; 'refused' if the file can never be uploaded, because it is too large or missing on the
 * phone.
 */
export const ensureMediaTable = () =>
  database.run({
    sql: `create table if not exists mediaTable (id INTEGER PRIMARY KEY AUTOINCREMENT, name varchar(255),
      path varchar(255), unifiedcode varchar(255), type varchar(255), time varchar(255), typeCode varchar(255),
      ext varchar(255), fileName varchar(255), fileKey varchar(255), sent varchar(255))`,
  })

export interface NewMedia {
  path: string
  ext: string
  fileName: string
  fileKey?: string
}
/**
 * Returns the statement that adds a file to a record, unless the record already has it: two forms can open the same
 * record at the same time, and each of them adds the files of its draft.
 */
export const insertMediaStatement = (
  { name, typeCode }: (typeof MEDIA_CATEGORIES)[number],
  recordKey: string,
  type: string,
  { path, ext, fileName, fileKey }: NewMedia,
): Statement => ({
  sql: `insert into mediaTable (name, path, unifiedcode, type, time, typeCode, ext, fileName, fileKey)
    select ?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9
    where not exists (select 1 from mediaTable where unifiedcode = ?3 and sent is null
      and coalesce(nullif(path, ''), fileKey) = coalesce(nullif(?2, ''), ?9))`,
  values: [name, path, recordKey, type, timeText(), typeCode, ext, fileName, fileKey ?? null],
})

/** Value of the column `type` for all files of surveys. It is the same for all hazard kinds. */
export const SURVEY_MEDIA_TYPE = 'landslip'

/**
 * Returns the path of a file on the phone. If the phone was too full for a copy, returns the media server's key of the
 * file instead. The file can be a row of the table (`path`) or a pending attachment (`kept`).
 */
export const fileLocation = ({ path, kept, fileKey }: Row): string => (path ?? kept) || fileKey || ''

/** Converts a table row to a pending attachment of a record on the server. */
export const toPendingAttachment = (row: Row): PendingAttachment => ({
  node: '',
  group: row.name,
  name: row.fileName,
  ext: row.ext,
  fileKey: row.fileKey ?? undefined,
  kept: row.path,
})
/** The reverse of `toPendingAttachment`: returns the statement that adds the file to the table. */
function insertPendingStatement({ group = '', name, ext, kept = '', fileKey }: PendingAttachment, recordKey: string) {
  const category = MEDIA_CATEGORIES.find((one) => group.includes(one.name)) ?? MEDIA_CATEGORIES[0]!
  return insertMediaStatement(category, recordKey, SURVEY_MEDIA_TYPE, { path: kept, ext, fileName: name, fileKey })
}

/**
 * Assigns files to a record. `rows` are already in the table. `pending` are files that were added online; each of them
 * gets a new row, unless `rows` already has the file.
 */
export async function assignFilesToRecord(rows: Row[], pending: PendingAttachment[], recordKey: string): Promise<void> {
  if (!rows.length && !pending.length) return
  await ensureMediaTable()
  // '': neither the phone nor the server has the file.
  const knownLocations = ['', ...rows.map(fileLocation)]
  const newFiles = pending.filter((file) => !knownLocations.includes(fileLocation(file)))
  await database.batch([
    ...rows.map(({ id }) => ({ sql: 'update mediaTable set unifiedcode = ? where id = ?', values: [recordKey, id] })),
    ...newFiles.map((file) => insertPendingStatement(file, recordKey)),
  ])
}

/** Also returns [] if the phone database can't be read. */
export async function readMediaRows(recordKey: string): Promise<Row[]> {
  const found = await database.run({ sql: 'select * from mediaTable where unifiedcode = ?', values: [recordKey] })
  // The read also fails if no file was ever added, because the table doesn't exist yet.
  return found.ok ? found.rows : []
}

/**
 * Returns the table rows of the files at these locations (see `fileLocation`) that do not belong to a record on the
 * server yet. `undefined`: the phone database can't be read. Without locations it returns immediately and doesn't wait
 * for the database.
 */
export async function findUnsentFiles(locations: string[] = []): Promise<Row[] | undefined> {
  if (!locations.length) return []
  await ensureMediaTable()
  const found = await database.run({
    sql: `select * from mediaTable where sent is null
      and coalesce(nullif(path, ''), fileKey) in (select value from json_each(?))`,
    values: [JSON.stringify(locations)],
  })
  if (found.ok) return found.rows
  return hasNeverHadDatabase(found.error) ? [] : undefined
}
/** Deletes the rows but not the files, which have become pending attachments of a record on the server. */
export const deleteMediaRows = (rows: Row[]) =>
  database.batch(rows.map(({ id }) => ({ sql: 'delete from mediaTable where id = ?', values: [id] })))

export async function deleteMediaRowsAndFiles(rows: Row[]): Promise<void> {
  if (!rows.length) return
  const deleted = await deleteMediaRows(rows)
  if (deleted.ok) await Promise.all(rows.map(({ path }) => files.remove(path)))
}
export async function deleteMediaOfRecord(recordKey: string): Promise<void> {
  const rows = await readMediaRows(recordKey)
  const deleted = await database.run({ sql: 'delete from mediaTable where unifiedcode = ?', values: [recordKey] })
  if (deleted.ok) await Promise.all(rows.map(({ path }) => files.remove(path)))
}

export const deletePendingAttachments = (pending: PendingAttachment[]) =>
  Promise.all(pending.flatMap(({ kept }) => (kept ? [files.remove(kept)] : [])))

/** Assigns the files of a record to the record's new key. */
export async function moveLocalMedia(oldKey: string, newKey: string): Promise<void> {
  await database.run({ sql: 'update mediaTable set unifiedcode = ? where unifiedcode = ?', values: [newKey, oldKey] })
}
