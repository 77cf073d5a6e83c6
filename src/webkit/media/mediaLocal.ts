/* Reads and deletes the attached files of a record in the phone database, for web pages that work offline. */
import { safeDisplayName } from '@/components/m-video/fileKinds'
import { getAppBridge } from '../host'
import { $mediaUpload, type MediaItem } from './mediaUpload'

/** Pages set `isOnline` to false to make the components use the files on the phone instead of the media server. */
export const mediaNetwork = { isOnline: true }

/** Functions for the attached files in the phone database. `$mediaUpload` has those for the media server. */
export const $mediaLocal = {
  async select(_module: unknown, key: string, _type: unknown, done: (items?: MediaItem[]) => void) {
    const found = await getAppBridge().db.run({ sql: 'select * from mediaTable where unifiedcode = ?', values: [key] })
    // A failed query means that the table does not exist yet, because no file was stored: return an empty list.
    const rows = found.ok ? found.rows : []
    done(
      rows.map(({ id, typeCode, fileName, ext, path }) => ({
        id: String(id),
        pId: typeCode,
        name: fileName,
        PATH: path,
        ExtName: `.${ext}`,
        FILENAME: String(fileName).replace(/\.[^.]*$/, ''),
      })),
    )
  },
  async del({ FILEINFOGUID }: { FILEINFOGUID: string }, done: (gone: boolean) => void) {
    const result = await getAppBridge().db.run({ sql: 'delete from mediaTable where id = ?', values: [FILEINFOGUID] })
    done(result.ok && result.changes > 0)
  },
}

export async function readMediaItems(moduleId: string, key: string): Promise<MediaItem[] | undefined> {
  const items = await new Promise<MediaItem[] | undefined>((done) =>
    mediaNetwork.isOnline ? $mediaUpload.getMultimediaList(moduleId, key, done) : $mediaLocal.select('', key, '', done),
  )
  return items?.map((item) => ({ ...item, name: safeDisplayName(item.name) }))
}
