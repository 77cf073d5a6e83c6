/*
 * Form stores. A store reads and saves the record of a form, and does nothing else. The form's engine keeps changes by
 * colleagues, avoids duplicates after a lost response, changes between the online and the offline store, and keeps
 * drafts.
 */
import { refusalReason, isSaved } from '@/common/script/request'
import type { Option } from '@/core/options'
import type { Row } from '@/platform/types'
import type { OpenedRecord, StoreOrSelector } from '../store'
import type { SaveMessages, Source } from './table'

/** A record that was opened in a form. It also has fields that the form does not show; they are saved unchanged. */
export interface OpenedForm extends OpenedRecord {
  /** The record was never saved. */
  isNew?: boolean
  /** Why the record is read-only now. */
  readOnlyBecause?: string
  /** The record's own values of fields in which the form shows a default instead. */
  originalValues?: Row
  /** Values that were taken from other records when the form was opened. They count as changes of this record. */
  prefilled?: Row
  /** Values that load later. They are set only in fields that are still empty. */
  lateFields?: Promise<Row | undefined>[]
  /**
   * The record from which this new record was copied. Colleagues may change the original before the new record is
   * saved. So a draft stores only the user's input, and data that was copied on the phone is read again online.
   */
  copied?: Row
  /**
   * The record contains input from the draft of another record. It stays in the phone's store, even after the form goes
   * online.
   */
  staysOnPhone?: boolean
}

export type Outcome =
  /**
   * `keys`: record keys of all records that the files belong to. `record`: fields that the save has changed. `added`:
   * the record was new; the engine sets this.
   */
  | {
      ok: true
      keys: string[]
      record?: Row
      added?: boolean
      /** Something that the user still has to do. This text is added to the success message. */
      todo?: string
    }
  | {
      ok: false
      /** The server's reason. */
      message: string
      /** Show the message alone, without "save failed": nothing went wrong with the save itself. */
      withoutPrefix?: true
      /** There was no response. 'unsent': nothing was sent yet; 'sent': the record may have arrived. */
      noResponse?: 'unsent' | 'sent'
      /** The record was saved, but something that belongs to it was not. */
      arrived?: true
      /**
       * Record keys of an earlier attempt that has arrived and can't be changed. That attempt counts as the save, and
       * the files are assigned to it.
       */
      earlierKeys?: string[]
      /**
       * A colleague has saved first. If the page is opened again, it shows the colleague's record, or this record
       * read-only.
       */
      outdated?: true
    }

/** A request that got no response. */
export interface UnconfirmedRequest<T = Row> {
  data: T
  /** Time of the request (`SaveContext.at`). */
  at: string
}
/** Looks for a record that was sent, and returns its key. `false`: it has not arrived. `undefined`: no response. */
export type FindSent<T, K = string> = (sent: UnconfirmedRequest<T>) => Promise<K | false | undefined>

/** A record that was found on the server, with what colleagues have written into it since. */
export interface Found {
  key: string
  record: Row
}

/** Information and functions that a store gets for a save, besides the record. */
export interface SaveContext {
  /** The record as it was opened or last saved. */
  opened: OpenedForm
  /**
   * Key of a new record that an earlier attempt has created without a response: that record is changed now. Otherwise
   * ''.
   */
  existingKey: string
  /** Time of this attempt. */
  at: string
  /** Earlier attempts without a response, for a store that uploads the record later. */
  unconfirmed: Row[]
  /**
   * Runs one step of a save with several steps. Its result is stored with the draft, so a later attempt skips the step,
   * or repeats it if the data has changed. `before` is the result of an earlier run, which is to be changed instead of
   * creating another record. `find` checks whether an earlier run without a response has arrived. `run` returns
   * `undefined` if it failed, and `false` if it was refused, so that nothing can have arrived.
   */
  step<D, T>(
    name: string,
    data: D,
    run: (before: T | undefined) => Promise<T | false | undefined>,
    find?: FindSent<D, T>,
  ): Promise<T | undefined>
  /**
   * Notes fields that are sent with other values than the form has. Call it before sending: if such a value is found on
   * the server after a lost response, it counts as the user's own.
   */
  noteSentValues(fields: Row): Promise<void>
  /** Sets fields in the form, whatever the outcome of the save. */
  setFields(fields: Row): void
  /** Returns the options of a row, including lists that were read from a server. */
  options(from: Source): Option[]
}

/** How a record is saved. */
export interface SaveMethod {
  save(record: Row, saving: SaveContext): Promise<Outcome>
  /**
   * Looks for a new record that was sent without a response. Returns its key, and the record itself if it can still be
   * changed.
   */
  find?: FindSent<Row, string | Found>
  /**
   * Set if a saved record can't be changed any more. 'many': the user can send further records. 'one': only one such
   * record can exist.
   */
  appendOnly?: 'many' | 'one'
  /**
   * What the user calls the record that was sent. The name is shown when an earlier save counts instead of the current
   * input.
   */
  nameOf?(sent: Row): string
}

export interface FormStore extends SaveMethod {
  /** Draft key: identifies the record among all records that use the same form. '': the form keeps no draft. */
  draftKey: string
  /** Earlier draft keys, under which this new record may have been started. */
  earlierDraftKeys?: string[]
  /**
   * Whether input found under an earlier draft key belongs to this record, where other records use that key as well.
   */
  ownsEarlierDraft?(typed: Row): boolean
  /**
   * Reads the record. `id`: record key to use if the record is new; with a restored draft, the record key from that
   * draft. `undefined`: no response.
   */
  open(id: string): Promise<OpenedForm | undefined>
  /**
   * Reads the server version before a save, to keep what colleagues have changed. If this is missing, `open` is called
   * again. If the result has no record, there is nothing to keep. `opened`: the record as the form has it, with the key
   * from its own save.
   */
  reread?: (opened: OpenedForm) => Promise<OpenedRecord | undefined>
  /** Messages around a save, in place of those in the form's table. */
  saveMessages?(isNew: boolean): SaveMessages
  /**
   * The record and its files are stored on the phone, where no colleague can change them. The files are stored under
   * the record key, unless `open` returns another key for them.
   */
  onPhone?: true
  /** A new record can be started offline, with a copy of data from the phone. It has to be saved online. */
  startsWithCopy?: boolean
  /**
   * Copies a record that was opened online to the phone, so that this store can continue with it offline. `false`: this
   * store can't save the record.
   */
  copyToPhone?(opened: OpenedForm): Promise<boolean>
  /** Where photos in fields of the record are sent after the save. They are not part of the record itself. */
  photoTarget?: { moduleId: string; typeCode: string }
  /** Called after a successful save, before the page closes. */
  onSaved?(): void
}
export type FormStores = StoreOrSelector<FormStore>

export const refused = (message = ''): Outcome => ({ ok: false, message })
/** Outcome of a save that was stopped before anything was sent. `message`: the reason, as the user reads it. */
export const stopped = (message: string): Outcome => ({ ok: false, message, withoutPrefix: true })
/**
 * Outcome of a save that came too late: a colleague has saved first. The input is kept as a draft, which is offered
 * when the page is opened again.
 */
export const outdated = (message: string): Outcome => ({ ok: false, message, withoutPrefix: true, outdated: true })
/** Outcome if a request that is needed before the save got no response. The record itself was not sent. */
export const notSent: Outcome = { ok: false, message: '', noResponse: 'unsent' }

/**
 * Converts the response to a save into an outcome. `made` returns the keys and fields that the response contains.
 * `done`: whether the server has stored the record.
 */
export function outcomeOf<R extends object>(
  reply: R | undefined,
  made: (reply: R) => { keys?: unknown[]; record?: Row } = () => ({}),
  done = isSaved(reply),
): Outcome {
  if (!reply) return { ok: false, message: '', noResponse: 'sent' }
  if (!done) return refused(refusalReason(reply))
  // Add an empty `Result` if it is missing: some servers return only that the save succeeded.
  const { keys = [], record } = made({ ...reply, Result: (reply as Row).Result ?? {} })
  return { ok: true, keys: keys.map((key) => String(key ?? '')), record }
}

/** Returns the key of the first row that passes. `false`: there is none. `undefined`: the list got no response. */
export const findKey = <T extends Row>(
  rows: T[] | undefined,
  passes: (row: T) => boolean,
  key = 'GUID',
): string | false | undefined => rows && (rows.find(passes)?.[key] ?? false)

// ---- several records in one form
/** Combines several records into one, with fields named "name.FIELD". */
export const combineRecords = (records: { [name: string]: Row | undefined }): Row =>
  Object.fromEntries(
    Object.entries(records).flatMap(([name, record]) =>
      Object.entries(record ?? {}).map(([field, value]) => [`${name}.${field}`, value]),
    ),
  )
/** Takes one record out of a combined one. */
export const extractRecord = (record: Row, name: string): Row =>
  Object.fromEntries(
    Object.entries(record).flatMap(([field, value]) =>
      field.startsWith(`${name}.`) ? [[field.slice(name.length + 1), value]] : [],
    ),
  )
