/* The files that one record keeps on the phone, seen from outside of their component. */
import { database } from '@/platform/db'
import { files } from '@/platform/files'
import type { Row, Statement } from '@/platform/types'
import { timeText } from '@/core/dates'
import type { WaitingFile } from './attachments'

/** Groups of files on the phone. */
export const CATEGORIES = [
  { name: '多媒体', typeCode: 'b663a7f9-0870-4e80-aa11-81dfad0c88b2' },
  { name: '照片', typeCode: 'f0f4289a-270a-4fc9-9cfd-0f07839d125e' },
  { name: '平面图', typeCode: '64dd7922-77ec-426c-a3a2-ed6a502a230a' },
  { name: '剖面图', typeCode: '0508fc4a-6761-4e6e-bfc3-3d8680d95712' },
]

/**
 * The table comes with the first need of it. `fileKey`: the file is on the media server; `sent`: so is its record, and
 * 'small' once that has made the phone's copy smaller; 'refused': the server will never take it.
 */
export const mediaTable = () =>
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
export const mediaRow = (
  { name, typeCode }: (typeof CATEGORIES)[number],
  owner: string,
  type: string,
  { path, ext, fileName, fileKey }: NewMedia,
): Statement => ({
  sql: `insert into mediaTable (name, path, unifiedcode, type, time, typeCode, ext, fileName, fileKey)
    values (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  values: [name, path, owner, type, timeText(), typeCode, ext, fileName, fileKey ?? null],
})

/** The type under which survey records have theirs, whatever their kind. */
export const SURVEY = 'landslip'

/** Where a file lies. On a full phone it may have no place, but a key on the server. */
export const liesAt = ({ kept, path = kept, fileKey }: Row): string => path || fileKey || ''

/** Files of this record: some are in the table already, others were taken for the server and waited for it. */
export async function takeOver(rows: Row[], waited: WaitingFile[], owner: string): Promise<void> {
  if (!rows.length && !waited.length) return
  await mediaTable()
  const known = rows.map(liesAt)
  await database.batch([
    ...rows.map(({ id }) => ({ sql: 'update mediaTable set unifiedcode = ? where id = ?', values: [owner, id] })),
    ...waited
      .filter((file) => liesAt(file) && !known.includes(liesAt(file)))
      .map(({ group = '', name, ext, kept = '', fileKey }) => {
        const category = CATEGORIES.find((one) => group.includes(one.name)) ?? CATEGORIES[0]!
        return mediaRow(category, owner, SURVEY, { path: kept, ext, fileName: name, fileKey })
      }),
  ])
}
/** The other way: as files that wait for their record on the server. */
export const asWaiting = (row: Row): WaitingFile => ({
  node: '',
  group: row.name,
  name: row.fileName,
  ext: row.ext,
  fileKey: row.fileKey ?? undefined,
  kept: row.path,
})

export async function localMedia(owner: string): Promise<Row[]> {
  const found = await database.run({ sql: 'select * from mediaTable where unifiedcode = ?', values: [owner] })
  // Without a first file there is no table either.
  return found.ok ? found.rows : []
}

/** What of these the server has not got, whatever their record is called by now. Without any, nobody waits for the tables. */
export async function unsentAt(places: string[] = []): Promise<Row[]> {
  if (!places.length) return []
  const found = await database.run({
    sql: `select * from mediaTable where sent is null
      and coalesce(nullif(path, ''), fileKey) in (select value from json_each(?))`,
    values: [JSON.stringify(places)],
  })
  return found.ok ? found.rows : []
}
/** They wait for their record elsewhere. */
export const forgetRows = (rows: Row[]) =>
  database.batch(rows.map(({ id }) => ({ sql: 'delete from mediaTable where id = ?', values: [id] })))

export async function dropRows(rows: Row[]): Promise<void> {
  if (!rows.length) return
  const gone = await forgetRows(rows)
  if (gone.ok) await Promise.all(rows.map(({ path }) => files.remove(path)))
}
export async function dropLocalMedia(owner: string): Promise<void> {
  const kept = await localMedia(owner)
  const gone = await database.run({ sql: 'delete from mediaTable where unifiedcode = ?', values: [owner] })
  if (gone.ok) await Promise.all(kept.map(({ path }) => files.remove(path)))
}

export const dropWaiting = (waited: WaitingFile[]) =>
  Promise.all(waited.flatMap(({ kept }) => (kept ? [files.remove(kept)] : [])))

/** The record got another key. */
export async function moveLocalMedia(from: string, to: string): Promise<void> {
  await database.run({ sql: 'update mediaTable set unifiedcode = ? where unifiedcode = ?', values: [to, from] })
}
