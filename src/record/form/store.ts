/* Where the record of a form lives, and how it is saved there. */
import type { Option } from '@/core/options'
import type { Row } from '@/platform/types'
import type { Opened } from '../store'
import type { Source } from './table'

/** Its record holds what the form does not show as well: it goes back untouched. */
export interface OpenedForm extends Opened {
  /** Nobody has saved it yet. */
  isNew?: boolean
}

export type Outcome =
  | { ok: true; added: boolean; keys: string[]; record?: Row }
  /** '' when there was no answer. */
  | {
      ok: false
      message: string
      /** Said by itself: it was not the saving that failed. */
      alone?: true
    }

/** What a save knows besides the record, and what it may note for the next try. */
export interface Saving {
  /** As it came or was saved last. */
  opened: OpenedForm
  /**
   * One step of several. What it achieved is kept with the draft: a later try goes on behind it, or repeats it when its
   * data has changed. `before` is what an earlier run achieved, so that it changes that instead of making another.
   * Nothing: it failed.
   */
  step<T>(name: string, data: unknown, run: (before: T | undefined) => Promise<T | undefined>): Promise<T | undefined>
  /** Kept with the draft before it resolves: what is awaited before a request is known even if the app ends with it. */
  note(name: string, value: unknown): Promise<unknown>
  noted<T>(name: string): T | undefined
  /** A list of the form's rows, also one that was asked for. */
  options(from: Source): Option[]
}

export interface FormStore {
  /** Names the record among all of its person: what is typed is kept under it. '' keeps nothing. */
  draft: string
  /** `id`: for a new record, and the same again when its draft is taken up. Nothing: no answer. */
  open(id: string): Promise<OpenedForm | undefined>
  save(record: Row, saving: Saving): Promise<Outcome>
}

export const refused = (message = ''): Outcome => ({ ok: false, message })
/** Something stands against the save; nothing was sent. */
export const stopped = (message: string): Outcome => ({ ok: false, message, alone: true })

// ---- several records in one form
/** Fields of several records side by side, as "name.FIELD". */
export const sideBySide = (records: { [name: string]: Row | undefined }): Row =>
  Object.fromEntries(
    Object.entries(records).flatMap(([name, record]) =>
      Object.entries(record ?? {}).map(([field, value]) => [`${name}.${field}`, value]),
    ),
  )
/** The record of that name out of a form of several. */
export const apart = (record: Row, name: string): Row =>
  Object.fromEntries(
    Object.entries(record).flatMap(([field, value]) =>
      field.startsWith(`${name}.`) ? [[field.slice(name.length + 1), value]] : [],
    ),
  )
