/*
 * Form stores. A store reads and saves the record of a form, and does nothing else. The form's engine keeps changes by
 * colleagues, avoids duplicates after a lost response, changes between the online and the offline store, and keeps
 * drafts.
 */
import { refusalReason, isSaved } from '@/common/script/request'
import type { Option } from '@/core/options'
import type { Row } from '@/platform/types'
import type { OpenedRecord, StoreOrSelector } from '../store'
import type { SaveMessages, OptionSource } from './table'

/** A record that was opened in a form. A save also sends the fields that the form does not show, unchanged. */
export interface OpenedForm extends OpenedRecord {
  /** The record was never saved. */
  isNew?: boolean
  /** Why the record is read-only now. */
  readOnlyBecause?: string
  /** The stored values of fields in which the form shows a default value instead. */
  originalValues?: Row
  /** Values that were taken from other records when the form was opened. They are saved like the user's input. */
  prefilled?: Row
  /** Values that load later. They are set only in fields that are still empty. */
  lateFields?: Promise<Row | undefined>[]
  /**
   * The original from which this new record was copied. Colleagues may change the original before the new record is
   * saved. So a draft stores only the user's input, and the copied values are read again when the form goes online.
   */
  copiedFrom?: Row
  /**
   * The record contains input from the draft of another record. So the form keeps using the offline store for it, even
   * after the session goes online.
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
      /** The reason, as the user reads it. '': no reason is known. */
      message: string
      /** Show the message alone, without "save failed" before it: the message already says what happened. */
      withoutPrefix?: true
      /** There was no response. 'unsent': the record itself was not sent. 'sent': the record may have arrived. */
      noResponse?: 'unsent' | 'sent'
      /** The record was saved, but something that belongs to it was not. */
      isPartlySaved?: true
      /**
       * Set if an earlier attempt has already created the record, and the record can't be changed any more: its record
       * keys. The files are assigned to that record.
       */
      earlierKeys?: string[]
      /**
       * The record can't be saved, because a colleague has saved first, or because the record has become read-only. The
       * user has to open the page again to see the current record.
       */
      outdated?: true
    }

/** A request that got no response. */
export interface UnconfirmedRequest<T = Row> {
  data: T
  /** Time of the request (`SaveContext.at`). */
  at: string
}
/**
 * What a search on the server has found. 'absent': the server does not have it. 'noResponse': the server may have it, or
 * not.
 */
export type SearchResult<T extends object> = T | 'absent' | 'noResponse'
/** A sent record that was found on the server. */
export interface FoundRecord {
  key: string
  /** The record with later changes by colleagues. Missing if the record can't be changed any more. */
  record?: Row
}
/** Looks on the server for a record that was sent. */
export type FindSent<T, Found extends object = FoundRecord> = (
  sent: UnconfirmedRequest<T>,
) => Promise<SearchResult<Found>>

/** Information and functions that a store gets for a save, besides the record. */
export interface SaveContext {
  /** The record as it was opened or last saved. */
  opened: OpenedForm
  /**
   * Key of the record that an earlier attempt to save this new record has already created. This save must then change
   * that record. '': there is no such record.
   */
  existingKey: string
  /** Time of this attempt. */
  at: string
  /** Earlier attempts without a response, for a store that uploads the record later. */
  unconfirmedRecords: Row[]
  /**
   * Runs one step of a save with several steps, and returns its result. `undefined`: the step failed. The result is
   * stored with the draft: a later attempt skips the step, or repeats it if `data` has changed.
   * - `send` sends the request. `earlierResult`: the result of an earlier run; change that record instead of creating
   *   another.
   *   Returns `false` if the server refused the request, and `undefined` after any other failure: the request may have
   *   arrived.
   * - `find` looks for the result of an earlier run whose response was lost.
   */
  runStep<D, T>(
    name: string,
    data: D,
    send: (earlierResult: T | undefined) => Promise<T | false | undefined>,
    find?: FindSent<D, { result: T }>,
  ): Promise<T | undefined>
  /**
   * Call this before the store sends other values than the form has. If the response is lost, the next save then knows
   * that these values on the server do not come from a colleague.
   */
  noteSentValues(fields: Row): Promise<void>
  /** Sets fields in the form, whatever the outcome of the save. */
  setFields(fields: Row): void
  /** Returns the options of a row, including lists that were read from a server. */
  options(from: OptionSource): Option[]
}

/** Saves a record, and finds out after a lost response whether the record was saved. */
export interface SaveMethod {
  save(record: Row, context: SaveContext): Promise<Outcome>
  /** After a lost response, looks for the new record on the server. */
  find?: FindSent<Row>
  /**
   * Set if a saved record can't be changed any more. 'many': the user can send further records. 'one': only one such
   * record can exist.
   */
  appendOnly?: 'many' | 'one'
  /**
   * Returns a name for a sent record. A message uses the name to tell the user that this record was saved, and not the
   * current input.
   */
  nameOf?(sent: Row): string
}

export interface FormStore extends SaveMethod {
  /** Draft key: identifies the record among all records that use the same form. '': the form keeps no draft. */
  draftKey: string
  /** Other draft keys under which the phone may have stored a draft of this new record earlier. */
  earlierDraftKeys?: string[]
  /**
   * Whether a draft under an earlier draft key belongs to this record. Needed if other records use the same key.
   */
  ownsEarlierDraft?(typed: Row): boolean | Promise<boolean>
  /**
   * Reads the record. `id`: record key to use if the record is new; with a restored draft, the record key from that
   * draft. `saved`: the record as another page has just saved it, for a store that does not read the record itself.
   * `undefined`: the record could not be read, for example because there was no response.
   */
  open(id: string, saved?: Row): Promise<OpenedForm | undefined>
  /**
   * Returns keys that identify the record in other forms, too, such as its task or its hazard point. The form opens only
   * when no closed page is saving a record with one of these keys. `record`: empty until the record is loaded.
   */
  sharedKeys?(record: Row): string[]
  /**
   * Reads the server version before a save, so that the save keeps changes by colleagues. Default: `open`. If the
   * result contains no record, there are no changes to keep. `opened`: the record as it was opened or last saved.
   */
  reread?: (opened: OpenedForm) => Promise<OpenedRecord | undefined>
  /** Messages during and after a save. They replace the messages of the form table. */
  saveMessages?(isNew: boolean): SaveMessages
  /**
   * The record and its files are stored on the phone, so the engine does not read the record again before a save. The
   * files are stored under the record key, unless `open` returns another key for them.
   */
  onPhone?: true
  /** A new record can be started offline, with a copy of data from the phone. It has to be saved online. */
  startsWithCopy?: boolean
  /**
   * Copies a record that was opened online to the phone, so that this store can continue with it offline. `false`: this
   * store can't save the record. Called a second time if the phone went offline during a save.
   */
  copyToPhone?(opened: OpenedForm): Promise<boolean>
  /** Where photos in fields of the record are sent after the save. The record itself is sent without these fields. */
  photoTarget?: { moduleId: string; typeCode: string }
  /** Called after a successful save, before the page closes. */
  onSaved?(): void
}
export type FormStores = StoreOrSelector<FormStore>

export const refusedOutcome = (message = ''): Outcome => ({ ok: false, message })
/** Outcome of a save that was stopped before anything was sent. `message`: the reason, as the user reads it. */
export const stoppedOutcome = (message: string): Outcome => ({ ok: false, message, withoutPrefix: true })
/**
 * Outcome of a save that came too late: a colleague has saved first, or the record has become read-only. The input
 * stays in the draft, and the user can restore it when they open the page again.
 */
export const outdatedOutcome = (message: string): Outcome => ({
  ok: false,
  message,
  withoutPrefix: true,
  outdated: true,
})
/** Outcome if a request that is needed before the save got no response. The record itself was not sent. */
export const notSentOutcome: Outcome = { ok: false, message: '', noResponse: 'unsent' }

/**
 * Converts the response to a save into an outcome. `readResult` returns the keys and fields that the response
 * contains. `isStored`: whether the server has stored the record.
 */
export function outcomeOf<R extends object>(
  reply: R | undefined,
  readResult: (reply: R) => { keys?: unknown[]; record?: Row } = () => ({}),
  isStored = isSaved(reply),
): Outcome {
  if (!reply) return { ok: false, message: '', noResponse: 'sent' }
  if (!isStored) return refusedOutcome(refusalReason(reply))
  // Some servers return only that the save succeeded. Then add an empty `Result`, so that `readResult` can read it.
  const { keys = [], record } = readResult({ ...reply, Result: (reply as Row).Result ?? {} })
  return { ok: true, keys: keys.map((key) => String(key ?? '')), record }
}

/** Converts the key of a row that was found in a list. Without a key, no save could use the row. */
export const foundRecord = (key: unknown): SearchResult<FoundRecord> => (key ? { key: String(key) } : 'absent')

/**
 * Returns the key of the first row that passes. `rows`: `undefined` if the list did not load. Some servers send `null` for
 * an empty list.
 */
export function findKeyInRows<T extends Row>(
  rows: T[] | null | undefined,
  passes: (row: T) => boolean,
  keyField = 'GUID',
): SearchResult<FoundRecord> {
  return rows === undefined ? 'noResponse' : foundRecord(rows?.find(passes)?.[keyField])
}

// ---- several records in one form
/** Combines several records into one, with fields named "name.FIELD". */
export const combineRecords = (records: { [name: string]: Row | undefined }): Row =>
  Object.fromEntries(
    Object.entries(records).flatMap(([name, record]) =>
      Object.entries(record ?? {}).map(([field, value]) => [`${name}.${field}`, value]),
    ),
  )
/** Returns one of the records that `combineRecords` has combined. */
export const extractRecord = (record: Row, name: string): Row =>
  Object.fromEntries(
    Object.entries(record).flatMap(([field, value]) =>
      field.startsWith(`${name}.`) ? [[field.slice(name.length + 1), value]] : [],
    ),
  )
