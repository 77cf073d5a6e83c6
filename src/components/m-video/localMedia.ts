/* The files that one record keeps on the phone, seen from outside of their component. */
import { database } from '@/platform/db'
import { files } from '@/platform/files'
import type { Row } from '@/platform/types'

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
