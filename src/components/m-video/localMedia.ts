/* The files that one record keeps on the phone, seen from outside of their component. */
import { database } from '@/platform/db'
import { files } from '@/platform/files'
import type { Row } from '@/platform/types'

/** The table comes with the first need of it. `fileKey`: the file is on the media server; `sent`: so is its record. */
export const mediaTable = () =>
  database.run({
    sql: `create table if not exists mediaTable (id INTEGER PRIMARY KEY AUTOINCREMENT, name varchar(255),
      path varchar(255), unifiedcode varchar(255), type varchar(255), time varchar(255), typeCode varchar(255),
      ext varchar(255), fileName varchar(255), fileKey varchar(255), sent varchar(255))`,
  })

export async function localMedia(owner: string): Promise<Row[]> {
  const found = await database.run({ sql: 'select * from mediaTable where unifiedcode = ?', values: [owner] })
  // Without a first file there is no table either.
  return found.ok ? found.rows : []
}

export async function dropLocalMedia(owner: string): Promise<void> {
  const kept = await localMedia(owner)
  const gone = await database.run({ sql: 'delete from mediaTable where unifiedcode = ?', values: [owner] })
  if (gone.ok) await Promise.all(kept.map(({ path }) => files.remove(path)))
}

/** The record got another key. */
export async function moveLocalMedia(from: string, to: string): Promise<void> {
  await database.run({ sql: 'update mediaTable set unifiedcode = ? where unifiedcode = ?', values: [to, from] })
}
