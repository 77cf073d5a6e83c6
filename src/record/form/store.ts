/*
 * Where the record of a form lives. A store only says where it is read and written; that a colleague's words stay, that
 * a lost answer stores nothing twice, that the form follows the network and keeps a draft is the engine's part.
 */
import { reasonOf, saved } from '@/common/script/request'
import type { Option } from '@/core/options'
import type { Row } from '@/platform/types'
import type { Opened, Places } from '../store'
import type { SaveWords, Source } from './table'

/** Its record holds what the form does not show as well: it goes back untouched. */
export interface OpenedForm extends Opened {
  /** Nobody has saved it yet. */
  isNew?: boolean
  /** Why it can only be looked at now. */
  held?: string
  /** What the record says where the form begins with an answer of its own. */
  given?: Row
  /** Taken over from other records as the form opens: it counts as changed here. */
  filled?: Row
  /** What nobody waits for: it goes into the fields that are still empty when it comes. */
  late?: Promise<Row | undefined>[]
  /**
   * The record that a new one begins with. Others may change that until this one is saved: a draft keeps only what was
   * typed over it, and what the phone had of it is read anew with a network.
   */
  copied?: Row
  /** What was left for another record stands in it: it goes there from here, whatever the network does. */
  stays?: boolean
}

export type Outcome =
  /** `keys`: of all records that take its files; `record`: what the saving itself has changed. `added` is told by the engine. */
  | {
      ok: true
      keys: string[]
      record?: Row
      added?: boolean
      /** Still to be done by the person: said together with the success. */
      left?: string
    }
  | {
      ok: false
      /** The server's reason. */
      message: string
      /** Said by itself: it was not the saving that failed. */
      alone?: true
      /** There was no answer: nothing has been sent yet, or nobody knows whether it has arrived. */
      silence?: 'unsent' | 'sent'
      /** The record itself is there; what goes with it failed. */
      arrived?: true
      /** Keys of an earlier one that had arrived and can't be changed: it stands, and takes the files. */
      stands?: string[]
      /** The page shows another record by now, or one to look at only, when it is opened again. */
      overtaken?: true
    }

/** What was sent and never answered. */
export interface Sent<T = Row> {
  data: T
  /** When, as `Saving.at` told it. */
  at: string
}
/** The key of what was sent; false: it is not there. Nothing: no answer. */
export type Find<T, K = string> = (sent: Sent<T>) => Promise<K | false | undefined>

/** A record that was found, as it is there by now: what others have written into it stays. */
export interface Found {
  key: string
  record: Row
}

/** What a save knows besides the record. */
export interface Saving {
  /** As it came or was saved last. */
  opened: OpenedForm
  /** Key of a new record that an earlier try has made, although its answer was lost: now it is changed. '' otherwise. */
  made: string
  /** Time of this try. */
  at: string
  /** What was sent before and never answered, for a place that will send it later. */
  tried: Row[]
  /**
   * One step of several. What it achieved is kept with the draft: a later try goes on behind it, or repeats it when its
   * data has changed. `before` is what an earlier run achieved, so that it changes that instead of making another;
   * `find` looks for what an earlier run has sent in vain, as it seems. Nothing: it failed; false: it was refused, so
   * that there is nothing to look for.
   */
  step<D, T>(
    name: string,
    data: D,
    run: (before: T | undefined) => Promise<T | false | undefined>,
    find?: Find<D, T>,
  ): Promise<T | undefined>
  /**
   * What goes out otherwise than the form has it, said before it is sent: found on the server after a lost answer, it is
   * this person's own.
   */
  sentAs(fields: Row): Promise<void>
  /** The form shows these from here on, whatever becomes of the save. */
  take(fields: Row): void
  /** A list of the form's rows, also one that was asked for. */
  options(from: Source): Option[]
}

/** How a record gets there. */
export interface Way {
  save(record: Row, saving: Saving): Promise<Outcome>
  /** Looks for a new record whose answer was lost; brings it as it is, where it can be changed. */
  find?: Find<Row, string | Found>
  /** What was saved can't be changed from here any more. 'one': and there can be no other. */
  onlyAdds?: 'many' | 'one'
  /** What was sent, as its person calls it: said when it stands against a later wording. */
  called?(sent: Row): string
}

export interface FormStore extends Way {
  /** Names the record among all that are filled in on the same form: what is typed is kept under it. '' keeps nothing. */
  keptAs: string
  /** Other names under which this new record may have been begun. */
  begunAs?: string[]
  /** Other records are begun under those names as well: whether what was typed there is of this one. */
  isBegun?(typed: Row): boolean
  /** `id`: for a new record, and the same again when its draft is taken up. Nothing: no answer. */
  open(id: string): Promise<OpenedForm | undefined>
  /**
   * The record as it is now, for a save that keeps what others have changed; it is opened again where this is missing.
   * Without a record in the answer there is nothing to keep. `opened`: as the form has it, with the key that its own save
   * has brought.
   */
  again?: (opened: OpenedForm) => Promise<Opened | undefined>
  /** What is said around a save here, in place of the words of the form. */
  words?(isNew: boolean): SaveWords
  /**
   * It is the phone's: what it opens has its files there too, a new one as well, under the record's key unless `open` says
   * another, and nobody else changes it.
   */
  onPhone?: true
  /** Without a network it begins a new record with what the phone has: that is saved with one. */
  copies?: boolean
  /** Puts a record that was opened with a network where this store will find it. false: it can't be there. */
  takeAlong?(opened: OpenedForm): Promise<boolean>
  /** Where the photos belong that stand in the record: they are sent once it is saved, and are no part of it. */
  photos?: { moduleId: string; typeCode: string }
  /** Told once the record is there, before its page goes. */
  stored?(): void
}
export type FormPlaces = Places<FormStore>

export const refused = (message = ''): Outcome => ({ ok: false, message })
/** Something stands against the save; nothing was sent. */
export const stopped = (message: string): Outcome => ({ ok: false, message, alone: true })
/** Somebody else was there first. What was typed is offered where the page is opened again. */
export const overtaken = (message: string): Outcome => ({ ok: false, message, alone: true, overtaken: true })
/** The server could not be asked what has to be known first. */
export const unsent: Outcome = { ok: false, message: '', silence: 'unsent' }

/** What the answer to a save means. `made`: what it has brought; `done`: whether the server has taken it. */
export function answered<R extends object>(
  reply: R | undefined,
  made: (reply: R) => { keys?: unknown[]; record?: Row } = () => ({}),
  done = saved(reply),
): Outcome {
  if (!reply) return { ok: false, message: '', silence: 'sent' }
  if (!done) return refused(reasonOf(reply))
  // Some servers say no more than that it went well.
  const { keys = [], record } = made({ ...reply, Result: (reply as Row).Result ?? {} })
  return { ok: true, keys: keys.map((key) => String(key ?? '')), record }
}

/** The key of the first row that passes; for a list that was asked for. */
export const keyIn = <T extends Row>(
  rows: T[] | undefined,
  passes: (row: T) => boolean,
  key = 'GUID',
): string | false | undefined => rows && (rows.find(passes)?.[key] ?? false)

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
