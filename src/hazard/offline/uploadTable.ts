/*
 * The words in which a table of the phone tells how its rows go to the server. Each file of tables/ brings one or more;
 * the run itself (upload.ts) knows none of them.
 */
import type { Row } from '@/platform/types'
import type { FieldWords } from '@/record/choices'
import { isTyped } from '@/record/form/draft'

/** Why something stays on the phone. `lost`: the server gave no usable answer, which may pass. */
export class Trouble extends Error {
  constructor(
    readonly reason: string,
    readonly lost = false,
  ) {
    super(reason)
  }
}
/** All of it is there but for files that can never go, or, where that is `lost`, may go with the next upload. */
export class Incomplete extends Trouble {}
export const noAnswer = () => new Trouble('服务器没有应答', true)
export const REFUSED = '服务器没有保存这条记录'
export const UNCHOSEN = '服务器上也改过，还没有选择保留哪一个'
/** Said with what may never go up. `list`: not the one that comes first there. */
export const mayGo = (list = '') => `不再需要时可以在离线数据${list}中删除。`
export const DELETED_THERE = '服务器上已经没有这条记录，可以在离线数据中删除'

/**
 * A question with two answers; false as well when the person puts it off. `all`: the answer that holds for all questions of
 * that kind in this run.
 */
export type Ask = (text: string, yes: string, all?: string) => Promise<boolean>

export interface Person {
  id: string
  name: string
}

export interface Sending {
  /** The row with what the phone keeps beside it. */
  own: Row
  /** The record as it was when the phone last heard of it, or tried to send it. */
  came?: Row
  /** It has been on the server: it came from there, or went there. */
  known: boolean
  /** Who wrote it, when that is not who sends it. */
  author?: Person
  ask: Ask
  /** What the person reads about it at the end of the run. */
  tell(text: string): void
}

/**
 * What its writer has typed over a row since he saved it: once the row is up, no page may offer that again. `list`: where
 * the form is opened.
 */
export async function waitForSave({ author }: Sending, form: string, record: string, list: string): Promise<void> {
  if (await isTyped(form, record, author?.id))
    throw new Trouble(`还有填写的内容没有保存，请${author?.name ?? ''}先在“${list}”中打开并保存，再上传`)
}

/** What the server has of a row. */
export interface There {
  /** What the server calls the record; '': it has none yet. */
  key: string
  /** As it is there now; nothing: this one is sent whole. */
  record?: Row
}

export interface UploadTable {
  /** As the phone's database calls it. */
  table: string
  title(row: Row): string | Promise<string>
  /** Column that tells which rows of several tables belong together. */
  of: string
  /** Another table lists what it belongs to, by this column of its own, and its state follows. */
  listed?: { table: string; by: string }
  /** It has a list of its own among what lies on the phone: its name there, and the columns with title and date. */
  shown?: { as: string; name: string; date: string }
  /** Tables that go first; a row waits while one of theirs that it belongs to has to stay. */
  after?: string[]
  /** Column with the id of who wrote the row, for tables that others than `localRecords` write. */
  writtenBy?: string
  /** Why the record must not be changed now. */
  refuses?(row: Sending): Promise<string | undefined>
  /** Looks for the record before anything is sent, also for a new one: its answer may have been lost. */
  find(row: Sending): Promise<There>
  /**
   * What it resolves with is the row from now on; `keys`: all records that the save made or changed. `theirs`: what the
   * server had until then.
   */
  sends(key: string, record: Row, row: Sending, theirs?: Row): Promise<{ row: Row; keys: string[] }>
  /** It has files, and they belong to this key when no save has told others. */
  filesOf?(row: Row): string
  words?(): Promise<FieldWords>
}
