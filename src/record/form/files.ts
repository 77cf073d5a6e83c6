/* The files of a form's record: lists that a component manages, and photos that are stored in fields of the record. */
import { addToOutbox, type StoredFile } from '@/common/script/outbox'
import type { PendingAttachment } from '@/components/m-video/attachments'
import { deletePendingAttachments } from '@/components/m-video/localMedia'
import type { Row } from '@/platform/types'
import type { FormStore, SaveMethod } from './store'
import { allRows, type FormTable } from './table'

/** A list of files in a form, such as the photos and videos of a survey. */
export interface FormFileList {
  /**
   * Assigns the waiting files to the saved records with these keys, and removes them from the waiting files. `only`
   * selects some of these files. The upload continues in the background. A returned promise resolves when the phone has
   * stored which files wait for it.
   */
  assign(recordKeys: string[], only?: (file: PendingAttachment) => boolean): unknown
  /** Number of files that belong to no record until the form is saved. */
  waiting(): number
  /** Returns the waiting files that are sent to the server, not stored on the phone with the record. */
  waitingOnline(): PendingAttachment[]
  resume(files: PendingAttachment[]): void
}
/** `of`: in a form with several records, the field that holds the key of the file's record. */
export type Waiting = PendingAttachment & { of?: string }

const fileNamesOf = ({ kept, fileKey }: PendingAttachment) => [kept, fileKey].filter((name) => name !== undefined)

export function createFormFiles(table: FormTable, record: Row) {
  /** The lists of files, by the field that holds the key of their record. '': the form has only one record. */
  const lists = new Map<string, FormFileList>()
  const photoFields = allRows(table).flatMap((row) => (row.kind === 'photos' ? [row.field] : []))
  const pathFields = allRows(table).flatMap((row) => (row.kind === 'own' && row.photo ? [row.field] : []))
  const photosIn = (values: Row) => photoFields.flatMap((field) => (values[field] ?? []) as StoredFile[])
  const waitingOnline = (): Waiting[] =>
    [...lists].flatMap(([of, list]) => list.waitingOnline().map((file) => (of ? { ...file, of } : file)))

  return {
    lists,
    hasPhotos: (values: Row) => photosIn(values).length > 0 || pathFields.some((field) => !!values[field]),
    waiting: () => [...lists.values()].reduce((sum, list) => sum + list.waiting(), 0),
    waitingOnline,
    resume: (waiting: Waiting[]) =>
      lists.forEach((list, keyField) =>
        list.resume(waiting.flatMap(({ of = '', ...file }) => (of === keyField ? [file] : []))),
      ),
    /**
     * Assigns the files of the lists to the saved records. `saved`: the fields of the form after the save. Does not wait
     * for the upload.
     */
    assign: (recordKeys: string[], saved: Row) =>
      Promise.all(
        [...lists].map(([keyField, list]) => {
          const keys = (keyField ? [String(saved[keyField] ?? '')] : recordKeys).filter(Boolean)
          return keys.length ? list.assign(keys) : undefined
        }),
      ),
    /** Returns the names of the current files. A later save recognises the files by these names. */
    fileNames: () => [...waitingOnline().flatMap(fileNamesOf), ...photosIn(record).map(({ path }) => path)],

    /** Removes photos from the record before it is sent: the outbox uploads them separately. */
    withoutPhotos: (method: SaveMethod): SaveMethod => ({
      ...method,
      save(record, context) {
        const otherFields = Object.entries(record).filter(([field]) => !photoFields.includes(field))
        return method.save(Object.fromEntries(otherFields), context)
      },
    }),
    async sendPhotos(target: FormStore['photoTarget'], [recordKey = '']: string[], photos = photosIn(record)) {
      if (target && photos.length) await addToOutbox(photos.map((file) => ({ file, owner: recordKey, ...target })))
    },
    /**
     * For an earlier, unconfirmed save that has created a separate record: moves the files that were sent with that
     * save (`names`) from the current record to the separate record.
     */
    async moveSentFiles(target: FormStore['photoTarget'], recordKey: string, names: string[]) {
      for (const list of lists.values())
        list.assign([recordKey], (file) => fileNamesOf(file).some((name) => names.includes(name)))
      const isEarlier = ({ path }: StoredFile) => names.includes(path)
      const earlier = photosIn(record).filter(isEarlier)
      for (const field of photoFields)
        record[field] = ((record[field] ?? []) as StoredFile[]).filter((photo) => !isEarlier(photo))
      await this.sendPhotos(target, [recordKey], earlier)
    },
    /** Deletes the photos in the fields of a discarded record from the phone's storage. */
    deletePhotos: (discarded: Row) =>
      deletePendingAttachments(photosIn(discarded).map(({ path, ...file }) => ({ ...file, kept: path, node: '' }))),
  }
}
