/* What was typed into a form that ended without a save, as when the phone threw the page away, and the question whether
   to go on with it. */
import { session } from '@/common/script/session'
import type { WaitingFile } from '@/components/m-video/attachments'
import { kept, keepWriting } from '@/platform/kept'
import type { Page, PageRef, Row } from '@/platform/types'
import type { Achieved } from './saving'

/** `of`: field that names its record, in a form of several. */
export type Waiting = WaitingFile & { of?: string }

export interface Draft {
  /** Key of a new record: photos are kept under it. */
  id?: string
  /** Of a new record what the form had set by itself: the time of the first opening is the one that counts. */
  first?: Row
  /** Only what differs from the record that was opened. */
  fields: Row
  /** On the server, but not bound to a record. */
  files?: Waiting[]
  achieved?: Achieved
}

/** Nothing: the page has closed. */
async function askToRestore(page: Page): Promise<boolean | undefined> {
  const title = '提示'
  const text = '上次填写的内容没有保存，是否恢复？'
  const answer = await page.dialog({ title, text, ok: '恢复', cancel: '不恢复' })
  if (answer !== 'cancel') return answer === 'ok' || undefined
  // The back key answers "cancel" as well, perhaps by mistake, and a deleted draft is gone for good.
  const sure = { title, text: '上次填写的内容和照片将被删除，无法找回。', ok: '删除', cancel: '恢复' }
  const given = await page.dialog(sure)
  return given === 'dismissed' ? undefined : given === 'cancel'
}
/** The forms of one page share one question. */
const asked = new WeakMap<PageRef, Promise<boolean | undefined>>()
export function asksToRestore(page: Page) {
  const answer = asked.get(page.ref) ?? askToRestore(page)
  asked.set(page.ref, answer)
  return answer
}

/**
 * The draft of one form, under the form's own name: two forms never share one. `describe` gives what there is to keep.
 * Until `begin` nothing is written: a draft lies untouched while its person is asked about it.
 */
export function draftOf(form: string, record: string, describe: () => Draft | undefined) {
  const placeOf = (record: string) => `draft:${session.userId()}:${form}:${record}`
  const writerAt = (record: string) => keepWriting(placeOf(record), describe)
  let place = record
  let writer = writerAt(record)
  let asleep = true
  return {
    async last(): Promise<Draft | undefined> {
      // Drafts of an earlier build lie under the record's name, without the form's.
      const before = `draft:${session.userId()}:${place}`
      const old = await kept.get<Draft>(before)
      if (old && (await kept.set(placeOf(place), old))) await kept.remove(before)
      return old ?? kept.get<Draft>(placeOf(place))
    },
    begin: () => void (asleep = false),
    changed: () => void (asleep || writer.changed()),
    /** Resolves when it is on the disk. */
    now: async () => void (asleep || (await writer.now())),
    /** The record is known by another name from here on. */
    async moveTo(record: string): Promise<void> {
      if (record === place) return
      const before = writer
      place = record
      writer = writerAt(record)
      if (asleep) return
      await writer.now()
      await before.drop()
    },
    /** Adds fields to the draft of another record: they are offered when this form opens it. */
    async offerTo(record: string, fields: Row): Promise<void> {
      const before = await kept.get<Draft>(placeOf(record))
      await kept.set(placeOf(record), { ...before, fields: { ...before?.fields, ...fields } } satisfies Draft)
    },
  }
}
