/*
 * How a form saves on the phone, where the upload finds it. What was sent with a network and never answered is noted with
 * it: without that the upload would take those words for a colleague's, and ask their own person whose stand.
 */
import { localRecords } from '@/common/script/db/localRecords'
import { database } from '@/platform/db'
import type { Row } from '@/platform/types'
import { keepBeside, readBeside, TRIED } from './beside'

export const SAVED_HERE = '已保存在手机上，有网络后请上传！'

/**
 * The row as it lies there from now on; nothing: it was not written. `loaded`: the row that it changes; `tried`: what
 * was sent in vain, in the columns of the table.
 */
export async function saveOnPhone(
  table: string,
  record: Row,
  loaded: Row | null | undefined,
  tried: Row[],
): Promise<Row | undefined> {
  const { ok, guid } = await localRecords.save(table, record, loaded)
  if (!ok) return undefined
  if (tried.length) {
    const before = await readBeside<Row[]>(TRIED, guid).catch(() => undefined)
    await database.batch([keepBeside(TRIED, guid, [...(before ?? []), ...tried])])
  }
  return (await localRecords.find(table, 'GUID', guid)) ?? { ...record, GUID: guid }
}
