/*
 * Saves a form on the phone, where the upload finds it. Changes that were sent online without a response are stored
 * with the row. Otherwise the upload would take them for changes of a colleague and report a conflict.
 */
import { localRecords } from '@/common/script/db/localRecords'
import { database } from '@/platform/db'
import type { Row } from '@/platform/types'
import { saveMetadataStatement, readMetadata, UNCONFIRMED_SAVES_MARK } from './rowMetadata'

export const SAVED_ON_PHONE_MESSAGE = '已保存在手机上，有网络后请上传！'

/**
 * Returns the row as it is stored. `undefined`: it could not be written. `loaded`: the existing row that is changed.
 * `tried`: the changes that got no response, by table column.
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
    const earlier = await readMetadata<Row[]>(UNCONFIRMED_SAVES_MARK, guid).catch(() => undefined)
    await database.batch([saveMetadataStatement(UNCONFIRMED_SAVES_MARK, guid, [...(earlier ?? []), ...tried])])
  }
  return (await localRecords.find(table, 'GUID', guid)) ?? { ...record, GUID: guid }
}
