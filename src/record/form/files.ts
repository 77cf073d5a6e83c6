/* The files of a form's record: lists that a component of their own looks after, and photos that stand in the record. */
import { post, type KeptFile } from '@/common/script/outbox'
import type { WaitingFile } from '@/components/m-video/attachments'
import { dropWaiting } from '@/components/m-video/localMedia'
import type { Row } from '@/platform/types'
import type { FormStore, Way } from './store'
import { allRows, type FormTable } from './table'

/** The files of one record. */
export interface RecordFiles {
  /** `only`: not all that wait, but these. */
  bind(key: string, only?: (file: WaitingFile) => boolean): void
  /** What waits for a record to belong to; on the phone it is kept already. */
  waiting(): number
  waitingOnline(): WaitingFile[]
  resume(files: WaitingFile[]): void
}
/** `of`: field that names its record, in a form of several. */
export type Waiting = WaitingFile & { of?: string }

const namesOf = ({ kept, fileKey }: WaitingFile) => [kept, fileKey].filter((name) => name !== undefined)

export function filesOf(table: FormTable, record: Row) {
  /** By the field that names their record. */
  const lists = new Map<string, RecordFiles>()
  const fields = allRows(table).flatMap((row) => (row.kind === 'photos' ? [row.field] : []))
  const pictures = allRows(table).flatMap((row) => (row.kind === 'own' && row.photo ? [row.field] : []))
  const photosIn = (of: Row) => fields.flatMap((field) => (of[field] ?? []) as KeptFile[])
  const waitingOnline = (): Waiting[] =>
    [...lists].flatMap(([of, list]) => list.waitingOnline().map((file) => (of ? { ...file, of } : file)))

  return {
    lists,
    hasPhotos: (of: Row) => photosIn(of).length > 0 || pictures.some((field) => !!of[field]),
    waiting: () => [...lists.values()].reduce((sum, list) => sum + list.waiting(), 0),
    waitingOnline,
    resume: (waiting: Waiting[]) =>
      lists.forEach((list, name) =>
        list.resume(waiting.flatMap(({ of = '', ...file }) => (of === name ? [file] : []))),
      ),
    bind: (keys: string[], saved: Row, only?: (file: WaitingFile) => boolean) =>
      lists.forEach((list, name) =>
        (name ? [String(saved[name] ?? '')] : keys).forEach((key) => key && list.bind(key, only)),
      ),
    /** By which those of now are known later. */
    names: () => [...waitingOnline().flatMap(namesOf), ...photosIn(record).map(({ path }) => path)],

    /** Photos that stand in the record are sent apart from it, by the outbox. */
    without: (way: Way): Way => ({
      ...way,
      save: (record, saving) =>
        way.save(Object.fromEntries(Object.entries(record).filter(([field]) => !fields.includes(field))), saving),
    }),
    async sendPhotos(as: FormStore['photos'], [owner = '']: string[], chosen = photosIn(record)) {
      if (as && chosen.length) await post(chosen.map((file) => ({ file, owner, ...as })))
    },
    /** These belong to an earlier record, and no more to the one that is filled in. */
    async part(as: FormStore['photos'], key: string, names: string[]) {
      lists.forEach((list) => list.bind(key, (file) => namesOf(file).some((name) => names.includes(name))))
      const isEarlier = ({ path }: KeptFile) => names.includes(path)
      const earlier = photosIn(record).filter(isEarlier)
      for (const field of fields)
        record[field] = ((record[field] ?? []) as KeptFile[]).filter((photo) => !isEarlier(photo))
      await this.sendPhotos(as, [key], earlier)
    },
    /** Nobody wants them any more. */
    drop: (from: Row) => dropWaiting(photosIn(from).map(({ path, ...file }) => ({ ...file, kept: path, node: '' }))),
  }
}
