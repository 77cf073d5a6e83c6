/* The photos in fields of a form's record. They are not sent with the record: the outbox uploads them after the save. */
import { addToOutbox, type StoredFile } from '@/common/script/outbox'
import { deletePendingAttachments } from '@/components/m-video/localMedia'
import type { Row } from '@/platform/types'
import type { FormStore, SaveMethod } from './store'
import { allRows, type FormTable } from './table'

type PhotoTarget = FormStore['photoTarget']

export function createPhotoFields(table: FormTable, record: Row) {
  const photoFields = allRows(table).flatMap((row) => (row.kind === 'photos' ? [row.field] : []))
  /** Fields with the path of a photo that is already on the server. They are sent with the record. */
  const pathFields = allRows(table).flatMap((row) => (row.kind === 'own' && row.photo ? [row.field] : []))
  const photosIn = (values: Row) => photoFields.flatMap((field) => (values[field] ?? []) as StoredFile[])
  async function sendToOutbox(photos: StoredFile[], target: PhotoTarget, recordKey: string): Promise<void> {
    if (target && photos.length) await addToOutbox(photos.map((file) => ({ file, owner: recordKey, ...target })))
  }

  return {
    hasPhotos: (values: Row) => photosIn(values).length > 0 || pathFields.some((field) => !!values[field]),
    /** Returns the paths of the record's photos. A later save recognises the photos by these paths. */
    paths: () => photosIn(record).map(({ path }) => path),
    /** Returns a method that saves the record without its photos. */
    withoutPhotos: (method: SaveMethod): SaveMethod => ({
      ...method,
      save(record, context) {
        const otherFields = Object.entries(record).filter(([field]) => !photoFields.includes(field))
        return method.save(Object.fromEntries(otherFields), context)
      },
    }),
    /** Uploads the photos of the saved record. */
    upload: (target: PhotoTarget, recordKey = '') => sendToOutbox(photosIn(record), target, recordKey),
    /** Removes the photos with these paths, and uploads them for a record that an earlier save has created. */
    uploadEarlierPhotos(target: PhotoTarget, recordKey: string, paths: string[]): Promise<void> {
      const isEarlier = ({ path }: StoredFile) => paths.includes(path)
      const earlier = photosIn(record).filter(isEarlier)
      for (const field of photoFields)
        record[field] = ((record[field] ?? []) as StoredFile[]).filter((photo) => !isEarlier(photo))
      return sendToOutbox(earlier, target, recordKey)
    },
    /** Deletes the photos of a discarded record from the phone's storage. */
    deletePhotos: (discarded: Row) =>
      deletePendingAttachments(photosIn(discarded).map(({ path, ...file }) => ({ ...file, kept: path, node: '' }))),
  }
}
export type PhotoFields = ReturnType<typeof createPhotoFields>
