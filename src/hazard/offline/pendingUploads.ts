/* Finds pending uploads: rows and files that were saved on the phone and are not on the server yet. */
import { toColumnText } from '@/common/script/db/db'
import { AUTHOR_ROW_TYPE, FAILURE_ROW_TYPE } from '@/common/script/db/localRecords'
import { tableDefinitions } from '@/common/script/db/tableDefinitions'
import { isFileMissing } from '@/common/script/missingFiles'
import { session } from '@/common/script/session'
import { ensureMediaTable } from '@/components/m-video/localMedia'
import { database, hasNeverHadDatabase } from '@/platform/db'
import { files } from '@/platform/files'
import type { Row } from '@/platform/types'
import {
  moveFilesToNewKeysStatement,
  notUploadedCondition,
  readRowsOrThrow,
  runStatementsOrThrow,
  SAVED_KEYS_TYPE,
} from './rowMetadata'
import { unchangedCondition, changeTrackingStatements } from './downloadMarks'
import type { Author, UploadTable } from './uploadTable'

const tableModules = import.meta.glob<UploadTable | UploadTable[]>('./tables/*.ts', { eager: true, import: 'default' })

/** Returns the tables in the order of their upload: each comes after the tables in its `uploadedAfter`. */
function sortForUpload(tables: UploadTable[]): UploadTable[] {
  const sorted: UploadTable[] = []
  let remaining = tables
  while (remaining.length) {
    const waitsForOthers = ({ uploadedAfter = [] }: UploadTable) =>
      remaining.some(({ table }) => uploadedAfter.includes(table))
    const next = remaining.filter((table) => !waitsForOthers(table))
    if (!next.length) throw new Error(`These wait for each other: ${remaining.map(({ table }) => table)}`)
    sorted.push(...next)
    remaining = remaining.filter((table) => !next.includes(table))
  }
  return sorted
}
const uploadTables = sortForUpload(Object.values(tableModules).flat())

/** Tables that have a list of their own on the page “离线数据” (offline data). */
export const tablesWithOfflineDataList = uploadTables.flatMap(({ table, ownList }) =>
  ownList ? [{ table, ...ownList }] : [],
)

/**
 * SQL condition: the row has pending files. The subquery does not refer to the row, so the database reads the media
 * table only once, and not once for each row.
 */
const filesPendingCondition = 't.GUID in (select unifiedcode from mediaTable where sent is null)'
/** SQL condition: the record itself is pending. A record that was downloaded and not changed is not pending. */
const recordPendingCondition = (table: string) => `(${notUploadedCondition} and not ${unchangedCondition(table)})`
/** SQL condition: the record or its files are pending. */
const pendingCondition = ({ table, recordKeyForFiles }: UploadTable) =>
  `(${recordPendingCondition(table)} ${recordKeyForFiles ? `or ${filesPendingCondition}` : ''})`
const trackingStatements = () => uploadTables.flatMap(({ table }) => changeTrackingStatements(table))
/** SQL expression on a table named `t`: metadata of the row as JSON. */
const metadataOf = (type: string) => `(select json from local_extra where tbl = '${type}' and guid = t.GUID)`
/**
 * SQL columns with the author of a row: `author` is metadata, which `localRecords` writes. `authorId` is the user id in
 * the row itself.
 */
const authorColumns = ({ authorColumn }: UploadTable) =>
  `${metadataOf(AUTHOR_ROW_TYPE)} as author, ${authorColumn ? `t.${authorColumn}` : 'null'} as authorId`

/**
 * Returns a function that finds the author of a row, which was read with `authorColumns`. That function returns
 * `undefined` if the current user wrote the row, or if the author is unknown.
 */
async function createColleagueLookup() {
  // The table `user` may be missing: it exists only after a user with offline access has signed in.
  const found = await database.run({ sql: 'select userID as id, username as name from user' })
  const users = found.ok ? (found.rows as Author[]) : []
  return (row: Row): Author | undefined => {
    const author: Author | undefined = row.author ? JSON.parse(row.author) : users.find(({ id }) => id === row.authorId)
    return author && author.id !== session.userId() ? author : undefined
  }
}

/** A row to upload, because its record or its files are pending. */
export interface UploadItem {
  uploadTable: UploadTable
  /** `GUID` of the row. */
  guid: string
  /** Name of the record that the user sees during the upload. */
  title: string
  /** Key of the point, task or check that the row belongs to: the value in the column `groupColumn` of its table. */
  groupKey: string
  /** Whether the record itself is pending, not only its files. */
  isRecordPending: boolean
  /** Author of the row, if that is not the current user. */
  author?: Author
  /** Whether the current user has made the latest pending changes. Only the rows of surveys say so. */
  isEditedByUser: boolean
}

/**
 * Creates missing tables, and moves files to the new keys of their records. Also sets the status “uploaded” for
 * downloaded rows without changes, because a download stores them with the status of new rows.
 */
async function prepareRows(): Promise<void> {
  await ensureMediaTable()
  await runStatementsOrThrow(moveFilesToNewKeysStatement)
  for (const { name, DTO } of Object.values(tableDefinitions)) {
    if (!('ISUPLOAD' in DTO)) continue
    const markUnchanged = `update ${name} as t set ISUPLOAD = '2' where ${notUploadedCondition} and ${unchangedCondition(name)}`
    await runStatementsOrThrow(...changeTrackingStatements(name), { sql: markUnchanged })
  }
}
/** Prepares the phone database for an upload, and returns the rows to upload. */
export async function prepareUploadItems(): Promise<UploadItem[]> {
  await prepareRows()
  const colleagueOf = await createColleagueLookup()
  const items: UploadItem[] = []
  for (const uploadTable of uploadTables) {
    const rows = await readRowsOrThrow(
      `select t.*, ${recordPendingCondition(uploadTable.table)} as isRecordPending, ${authorColumns(uploadTable)}
      from ${uploadTable.table} t where ${pendingCondition(uploadTable)} order by t.id`,
    )
    for (const row of rows)
      items.push({
        uploadTable,
        guid: row.GUID,
        title: await uploadTable.title(row),
        groupKey: toColumnText(row[uploadTable.groupColumn]),
        isRecordPending: Boolean(row.isRecordPending),
        author: colleagueOf(row),
        // If only files are pending, the row names the user who made the last change on the server.
        isEditedByUser: Boolean(row.isRecordPending) && row.UPDATEUSERID === session.userId(),
      })
  }
  return items
}

/** Returns the number of rows with a pending upload; 0 if the phone database can't be read. */
export async function countUploadItems(): Promise<number> {
  await ensureMediaTable()
  const count = (uploadTable: UploadTable) =>
    `(select count(*) from ${uploadTable.table} t where ${pendingCondition(uploadTable)})`
  const sql = `select ${uploadTables.map(count).join(' + ')} as number`
  const counted = await database.batch([...trackingStatements(), { sql }])
  return counted.ok ? counted.rows[0]!.number : 0
}

/**
 * Whether the current user has saved changes of a point, task or check on the phone that are not uploaded yet. Until
 * the upload, the user has to edit the record on the phone, even when online. A change on the server would conflict
 * with the upload. `groupKey`: see `UploadItem`.
 */
export async function hasPendingUpload(table: string, groupKey = ''): Promise<boolean> {
  if (!groupKey) return false
  const { groupColumn } = uploadTables.find((uploadTable) => uploadTable.table === table)!
  await database.batch(changeTrackingStatements(table))
  const found = await database.run({
    sql: `select ${metadataOf(AUTHOR_ROW_TYPE)} as author from ${table} t
      where t.${groupColumn} = ? and ${recordPendingCondition(table)}`,
    values: [groupKey],
  })
  return found.ok && found.rows.some(({ author }) => !author || JSON.parse(author).id === session.userId())
}

/** Whether the user, although online, has to edit the local copy, because it has a pending upload. */
export const mustEditOnPhone = async (...args: Parameters<typeof hasPendingUpload>): Promise<boolean> =>
  session.mode === 'online' && hasPendingUpload(...args)

/** What lists show about a point, task or check with pending uploads. */
export interface PendingUpload {
  /** Name of the author, if that is not the current user. */
  author?: string
  /** Why the last attempt to upload these changes failed. */
  reason?: string
}
/**
 * Returns the pending uploads, so that lists can mark them. The map key is the code of the point, or the key of the
 * task or check. `undefined`: the phone database can't be read.
 */
export async function findPendingUploadsByRecord(): Promise<Map<string, PendingUpload> | undefined> {
  await ensureMediaTable()
  await database.batch(trackingStatements())
  const colleagueOf = await createColleagueLookup()
  const pending = new Map<string, PendingUpload>()
  for (const uploadTable of uploadTables) {
    const { table, groupColumn } = uploadTable
    const found = await database.run({
      sql: `select t.${groupColumn} as groupKey, ${authorColumns(uploadTable)}, ${metadataOf(FAILURE_ROW_TYPE)} as reason
        from ${table} t where ${pendingCondition(uploadTable)}`,
    })
    if (!found.ok) return hasNeverHadDatabase(found.error) ? pending : undefined
    for (const row of found.rows) {
      const earlier = pending.get(row.groupKey)
      pending.set(row.groupKey, {
        author: earlier?.author ?? colleagueOf(row)?.name,
        reason: earlier?.reason ?? (row.reason ? JSON.parse(row.reason) : undefined),
      })
    }
  }
  return pending
}

/**
 * Returns the points, tasks and checks that this phone has uploaded something of, with the same keys as
 * `findPendingUploadsByRecord`. `ISUPLOAD` can't show this: an upload sets it for downloaded rows, too.
 */
export async function findUploadedRecords(): Promise<Set<string>> {
  const keysIn = ({ table, groupColumn }: UploadTable) =>
    `select ${groupColumn} as groupKey from ${table}
      where GUID in (select guid from local_extra where tbl = '${SAVED_KEYS_TYPE}')`
  const found = await database.run({ sql: uploadTables.map(keysIn).join(' union ') })
  return new Set(found.ok ? found.rows.map(({ groupKey }) => groupKey) : [])
}

/**
 * Returns the names of files that only the phone has, although the server has their records: the server has refused
 * them, or their upload was interrupted. The map has the same keys as `findPendingUploadsByRecord`. `undefined`: the
 * phone database can't be read.
 */
export async function findFilesOnlyOnPhone(): Promise<Map<string, string> | undefined> {
  await ensureMediaTable()
  const filesIn = ({ table, groupColumn }: UploadTable) =>
    `select t.${groupColumn} as groupKey, m.* from mediaTable m join ${table} t on t.GUID = m.unifiedcode
      where m.sent = 'refused' or (m.sent is null and not ${recordPendingCondition(table)})`
  const sql = uploadTables.filter(({ recordKeyForFiles }) => recordKeyForFiles).map(filesIn)
  const found = await database.batch([...trackingStatements(), { sql: sql.join(' union all ') }])
  const names = new Map<string, string>()
  if (!found.ok) return hasNeverHadDatabase(found.error) ? names : undefined
  for (const { groupKey, path, fileName, sent } of found.rows) {
    // The upload also marks files as refused that are no longer on the phone. Try to read the file first, because
    // `isFileMissing` lists the whole folder.
    if (sent && !(await files.read(path)) && (await isFileMissing(path))) continue
    const name = sent ? `${fileName}（太大）` : fileName
    names.set(groupKey, [names.get(groupKey), name].filter(Boolean).join('、'))
  }
  return names
}
