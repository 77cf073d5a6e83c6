/* Finds pending uploads: rows and files that were saved on the phone and are not on the server yet. */
import { textOf } from '@/common/script/db/db'
import { AUTHOR_TYPE, FAILURE_TYPE } from '@/common/script/db/localRecords'
import { session } from '@/common/script/session'
import { ensureMediaTable } from '@/components/m-video/localMedia'
import { database } from '@/platform/db'
import { notUploadedCondition, readRowsOrThrow } from './rowMetadata'
import { unchangedCondition, changeTrackingStatements } from './downloadMarks'
import type { Author, UploadTable } from './uploadTable'

const tableModules = import.meta.glob<UploadTable | UploadTable[]>('./tables/*.ts', { eager: true, import: 'default' })

/** All tables, in the order of their upload. A table comes after the tables in its `uploadedAfter`. */
const uploadTables: UploadTable[] = []
for (let remaining = Object.values(tableModules).flat(); remaining.length;) {
  const isFree = ({ uploadedAfter = [] }: UploadTable) => !remaining.some(({ table }) => uploadedAfter.includes(table))
  const next = remaining.filter(isFree)
  if (!next.length) throw new Error(`These wait for each other: ${remaining.map(({ table }) => table)}`)
  uploadTables.push(...next)
  remaining = remaining.filter((table) => !next.includes(table))
}

/** Tables that have a list of their own on the page “离线数据” (offline data). */
export const tablesWithOfflineDataList = uploadTables.flatMap(({ table, ownList }) =>
  ownList ? [{ table, ...ownList }] : [],
)

/**
 * SQL condition: the row has pending files. The subquery does not refer to the row, so the database reads the media
 * table only once, and not once for each row.
 */
const hasPendingFiles = 't.GUID in (select unifiedcode from mediaTable where sent is null)'
/** SQL condition for pending rows. Rows that were downloaded and not changed are not pending. */
const pendingCondition = ({ table, recordKeyForFiles }: UploadTable) =>
  `((${notUploadedCondition} and not ${unchangedCondition(table)}) ${recordKeyForFiles ? `or ${hasPendingFiles}` : ''})`
const trackingStatements = () => uploadTables.flatMap(({ table }) => changeTrackingStatements(table))
const metadataOf = (what: string) => `(select json from local_extra where tbl = '${what}' and guid = t.GUID)`
const authorColumn = ({ authorColumn }: UploadTable) => (authorColumn ? `t.${authorColumn}` : 'null')

/**
 * Returns a function that finds the author of a row. That function returns `undefined` if the current user wrote the
 * row, or if the author is unknown.
 */
async function makeAuthorLookup() {
  // The table `user` may be missing: it exists only after a user with offline access has signed in.
  const ran = await database.run({ sql: 'select userID as id, username as name from user' })
  const users = ran.ok ? (ran.rows as Author[]) : []
  return (author: string | null, writer: string | null): Author | undefined => {
    const person: Author | undefined = author ? JSON.parse(author) : users.find(({ id }) => id === writer)
    return person && person.id !== session.userId() ? person : undefined
  }
}

export interface UploadItem {
  uploadTable: UploadTable
  guid: string
  title: string
  /** Key of the point, task or check that the row belongs to: the value in the column `groupColumn` of its table. */
  groupKey: string
  /** The row itself is pending, not only its files. */
  isRecordPending: boolean
  /** Author of the row, if that is not the current user. */
  author?: Author
}
export async function findUploadItems(): Promise<UploadItem[]> {
  await ensureMediaTable()
  const colleagueOf = await makeAuthorLookup()
  const items: UploadItem[] = []
  for (const uploadTable of uploadTables) {
    const rows = await readRowsOrThrow(
      `select t.*, ${notUploadedCondition} as changed, ${metadataOf(AUTHOR_TYPE)} as author, ${authorColumn(uploadTable)} as writer
      from ${uploadTable.table} t where ${pendingCondition(uploadTable)} order by t.id`,
    )
    for (const row of rows)
      items.push({
        uploadTable,
        guid: row.GUID,
        title: await uploadTable.title(row),
        groupKey: textOf(row[uploadTable.groupColumn]),
        isRecordPending: Boolean(row.changed),
        author: colleagueOf(row.author, row.writer),
      })
  }
  return items
}

/** Returns the number of rows with a pending upload; 0 if the phone database can't be read. */
export async function countUploadItems(): Promise<number> {
  await ensureMediaTable()
  const count = (from: UploadTable) => `(select count(*) from ${from.table} t where ${pendingCondition(from)})`
  const ran = await database.batch([
    ...trackingStatements(),
    { sql: `select ${uploadTables.map(count).join(' + ')} as number` },
  ])
  return ran.ok ? ran.rows[0]!.number : 0
}

/**
 * Whether the current user has saved changes of this point, task or check on the phone that are not uploaded yet. Until
 * the upload, the user has to edit the record on the phone, even when online. A change on the server would conflict
 * with the upload.
 */
export async function hasPendingUpload(table: string, groupKey = ''): Promise<boolean> {
  if (!groupKey) return false
  await database.batch(changeTrackingStatements(table))
  const found = await database.run({
    sql: `select ${metadataOf(AUTHOR_TYPE)} as author from ${table} t
      where t.${uploadTables.find((one) => one.table === table)!.groupColumn} = ? and ${notUploadedCondition} and not ${unchangedCondition(table)}`,
    values: [groupKey],
  })
  return found.ok && found.rows.some(({ author }) => !author || JSON.parse(author).id === session.userId())
}

/** Whether the user, although online, has to edit the local copy, because it has a pending upload. */
export const mustEditOnPhone = async (...args: Parameters<typeof hasPendingUpload>): Promise<boolean> =>
  session.mode === 'online' && hasPendingUpload(...args)

export interface PendingUpload {
  /** Name of the author, if that is not the current user. */
  author?: string
  reason?: string
}
/**
 * Returns the pending uploads, so that lists can mark them. The map key is the code of the point, or the key of the
 * task or check.
 */
export async function findPendingUploadsByRecord(): Promise<Map<string, PendingUpload>> {
  await ensureMediaTable()
  await database.batch(trackingStatements())
  const colleagueOf = await makeAuthorLookup()
  const pending = new Map<string, PendingUpload>()
  for (const from of uploadTables) {
    const ran = await database.run({
      sql: `select t.${from.groupColumn} as of, ${metadataOf(AUTHOR_TYPE)} as author, ${authorColumn(from)} as writer, ${metadataOf(FAILURE_TYPE)} as reason
        from ${from.table} t where ${pendingCondition(from)}`,
    })
    for (const { of, author, writer, reason } of ran.ok ? ran.rows : []) {
      const earlier = pending.get(of)
      pending.set(of, {
        author: earlier?.author ?? colleagueOf(author, writer)?.name,
        reason: earlier?.reason ?? (reason ? JSON.parse(reason) : undefined),
      })
    }
  }
  return pending
}
