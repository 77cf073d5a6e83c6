/*
 * Saves a form on the phone, where the upload finds it. Also stores the changes that were sent online and got no
 * response. Otherwise the upload would take these changes for changes of a colleague, and report a conflict.
 */
import { localRecords } from '@/common/script/db/localRecords'
import { database } from '@/platform/db'
import type { Row } from '@/platform/types'
import { saveMetadataStatement, readMetadata, UNCONFIRMED_SAVES_TYPE } from './rowMetadata'

export const SAVED_ON_PHONE_MESSAGE = '已保存在手机上，有网络后请上传！'

/**
 * Saves a record in a local table. Returns the stored row, or `undefined` if the phone database fails. `loaded`: the
 * existing row that is changed. `unconfirmedSaves`: the changed columns of each online save that got no response.
 */
export async function saveOnPhone(
  table: string,
  record: Row,
  loaded: Row | null | undefined,
  unconfirmedSaves: Row[],
): Promise<Row | undefined> {
  const { ok, guid } = await localRecords.save(table, record, loaded)
  if (!ok) return undefined
  if (unconfirmedSaves.length) {
    const earlier = await readMetadata<Row[]>(UNCONFIRMED_SAVES_TYPE, guid).catch(() => undefined)
    await database.batch([
      saveMetadataStatement(UNCONFIRMED_SAVES_TYPE, guid, [...(earlier ?? []), ...unconfirmedSaves]),
    ])
  }
  return (await localRecords.find(table, 'GUID', guid)) ?? { ...record, GUID: guid }
}
