/*
 * How every save works: it keeps what colleagues have changed since the record was opened, and it never stores a record
 * twice after a lost response. Stores only send. What happens to a save without a response:
 * - Before it is sent, it is noted as an attempt. The next tap first checks whether it has arrived (`find`): this file.
 * - The user reads that the outcome is unknown. They may leave, or continue offline: useFormPage.ts.
 * - The attempts stay with the draft, which is offered when this record, or a new one, is opened again: useDraft.ts.
 * - The attempts distinguish the user's own values on the server from those of a colleague: applyDraft.ts and
 *   ../merge.ts.
 * - If the form continues on the phone, the upload gets the attempts as well: `tried` in store.ts.
 */
import { timeText } from '@/core/dates'
import { alreadySavedText } from '@/core/unconfirmed'
import type { Row } from '@/platform/types'
import { mergeForSave, withFieldGroups, type FieldGroups } from '../merge'
import { changedFields } from './changedFields'
import {
  outdated,
  refused,
  stopped,
  notSent,
  type Found,
  type OpenedForm,
  type Outcome,
  type SaveContext,
  type UnconfirmedRequest,
  type SaveMethod,
} from './store'

/** A save that got no response. */
export interface SaveAttempt extends UnconfirmedRequest {
  /** Fields that the user had changed. */
  typed: Row
  /** Fields that were sent with another value than the form had. */
  as?: Row
  /** Names of the files that waited for the record at that time. */
  files?: string[]
  /** The user has said that the current input is another record. */
  other?: true
  /** The user has been told whether this attempt has arrived. */
  told?: true
}
/** Returns the fields that an attempt may have changed on the server. */
export const fieldsChangedBy = ({ typed, as }: SaveAttempt): Row => ({ ...typed, ...as })
/** Progress of a save, over all its attempts. */
export interface SaveProgress {
  steps: { [name: string]: { data: string; result: unknown } }
  /** By the name of the step: requests that got no response. */
  sent: { [name: string]: UnconfirmedRequest<never>[] }
  /** Attempts to save the record itself. */
  tries: SaveAttempt[]
}
export const noProgress = (): SaveProgress => ({ steps: {}, sent: {}, tries: [] })
export const hasProgress = ({ steps, sent, tries }: SaveProgress): boolean =>
  [steps, sent, tries].some((one) => Object.keys(one).length > 0)
/** Whether something was sent, and the user does not know whether it has arrived. */
export const isUnconfirmed = ({ sent, tries }: SaveProgress): boolean =>
  tries.some(({ told }) => !told) || Object.values(sent).flat().length > 0

/**
 * Stores the progress, so that it survives when the phone closes the app. Await it before a request, because the app
 * may end during that request.
 */
type Keep = () => Promise<unknown>

/** Finds the newest of these that has arrived. `false`: none has. `undefined`: no response. */
export async function findArrived<S, F>(
  tries: S[],
  find: ((sent: S) => Promise<F | false | undefined>) | undefined,
): Promise<{ sent: S; found: F } | false | undefined> {
  for (const sent of find ? [...tries].reverse() : []) {
    const found = await find!(sent)
    if (found !== false) return found && { sent, found }
  }
  return false
}

export const stepRunner =
  (achieved: SaveProgress, keep: Keep): SaveContext['step'] =>
  async (name, data, run, find) => {
    const json = JSON.stringify(data ?? null)
    const last = achieved.steps[name]
    const tries = achieved.sent[name] ?? []
    if (last?.data === json && !tries.length) return last.result as never
    const earlier = await findArrived(tries, find)
    if (earlier === undefined) return undefined
    let result = earlier ? earlier.found : (last?.result as never)
    // The request that arrived may have had other data.
    if (!earlier || JSON.stringify(earlier.sent.data ?? null) !== json) {
      if (find) {
        achieved.sent[name] = [...tries, { data, at: timeText() } as UnconfirmedRequest<never>]
        await keep()
      }
      const outcome = await run(result)
      if (outcome === false && find) {
        achieved.sent[name] = tries
        void keep()
      }
      if (outcome === undefined || outcome === false) return undefined
      result = outcome
    }
    delete achieved.sent[name]
    achieved.steps[name] = { data: json, result }
    void keep()
    return result as never
  }

/** Notes an attempt before it is sent. The note is removed if the server has certainly not stored the record. */
async function sendNoted(
  attempt: SaveAttempt,
  achieved: SaveProgress,
  keep: Keep,
  save: () => Promise<Outcome>,
): Promise<Outcome> {
  achieved.tries.push(attempt)
  await keep()
  const outcome = await save()
  if (!outcome.ok && outcome.noResponse !== 'sent' && !outcome.arrived) {
    achieved.tries = achieved.tries.filter((tried) => tried !== attempt)
    void keep()
  }
  return outcome
}
/** Adds the whole record to the outcome, as it was saved. */
const savedAs = (record: Row, outcome: Outcome): Outcome =>
  outcome.ok ? { ...outcome, record: { ...record, ...outcome.record } } : outcome

export const RECORD_GONE = '服务器上已经没有这条记录，可能已被他人删除。已填写的内容会保留。'

/** An existing record and the user's changes to it. */
export interface RecordChange {
  record: Row
  came: Row
  /** Reads the server version. `gone`: the record was deleted since it was opened. */
  again(): Promise<(OpenedForm & { gone?: boolean }) | undefined>
  together: FieldGroups
}

/**
 * Saves an existing record, together with what colleagues have changed meanwhile. Where both changed a field, the
 * user's value wins.
 */
export async function saveChange(
  way: SaveMethod,
  { record, came, again, together }: RecordChange,
  saving: SaveContext,
  achieved: SaveProgress,
  keep: Keep,
): Promise<Outcome> {
  const current = await again()
  if (!current) return notSent
  if (current.refused) return refused(current.refused)
  if (current.readOnlyBecause) return outdated(current.readOnlyBecause)
  if (current.gone) return stopped(RECORD_GONE)
  const earlier = achieved.tries.map(fieldsChangedBy)
  const merged = current.record ? mergeForSave(record, came, current.record, together, earlier) : record
  const typed = withFieldGroups(Object.keys(changedFields(record, came)), record, came, together)
  const outcome = await sendNoted({ data: {}, typed, at: saving.at }, achieved, keep, () => way.save(merged, saving))
  return savedAs(merged, outcome)
}

export const keyOfFound = (found: string | Found): string => (typeof found === 'object' ? found.key : found)
const recordIn = (found: string | Found) => (typeof found === 'object' ? found.record : undefined)

/** A new record, with the fields that the user has typed. */
export interface RecordToAdd {
  record: Row
  typed: Row
  /** Names of the files that wait for the record. */
  files?: string[]
  /** Fields with photos, which are uploaded separately. */
  apart?: string[]
}
/** Whether the current input is the same as what was sent. */
const isAsSent = ({ record, typed, apart = [] }: RecordToAdd, sent: SaveAttempt) =>
  [changedFields(typed, sent.data), changedFields(sent.typed, record)]
    .flatMap(Object.keys)
    .every((field) => apart.includes(field))

/**
 * For records that can exist only once: an earlier attempt has arrived, and counts. If the input has changed since, the
 * user reads that the change was not submitted.
 */
function firstCounts(
  way: SaveMethod,
  fresh: RecordToAdd,
  { sent, found }: { sent: SaveAttempt; found: string | Found },
): Outcome {
  const keys = [keyOfFound(found)]
  if (isAsSent(fresh, sent)) return { ok: true, keys }
  const name = way.nameOf?.(sent.data) ?? '内容'
  const message = `${alreadySavedText(name)}。这次的修改没有提交。`
  return { ok: false, message, withoutPrefix: true, earlierKeys: keys }
}

/**
 * Saves a new record. If an earlier attempt has arrived, that record is changed, and keeps what colleagues have written
 * into it. If it can't be changed any more, `another` asks the user whether to send a second record, and returns that.
 */
export async function saveNew(
  way: SaveMethod,
  fresh: RecordToAdd,
  savingOf: (madeKey: string, at: string) => SaveContext,
  achieved: SaveProgress,
  keep: Keep,
  another: (key: string, first: SaveAttempt) => Promise<RecordToAdd | false>,
  together: FieldGroups = {},
): Promise<Outcome> {
  const earlier = await findArrived(achieved.tries, way.find)
  if (earlier === undefined) return notSent
  let made = earlier ? keyOfFound(earlier.found) : ''
  let { record } = fresh
  if (earlier && way.appendOnly === 'one') return firstCounts(way, fresh, earlier)
  if (earlier && way.appendOnly) {
    if (!earlier.sent.other && isAsSent(fresh, earlier.sent)) return { ok: true, keys: [made] }
    const next = await another(made, earlier.sent)
    if (!next) {
      for (const attempt of achieved.tries) attempt.told = true
      void keep()
      return stopped('')
    }
    fresh = next
    record = next.record
    // The earlier attempts belong to the first record.
    achieved.tries = []
    made = ''
  } else if (earlier) {
    const current = recordIn(earlier.found)
    const tried = achieved.tries.map(({ data, as }) => ({ ...data, ...as }))
    if (current) record = mergeForSave(record, tried[0]!, current, together, tried)
  }
  const at = timeText()
  const attempt: SaveAttempt = { data: fresh.record, typed: fresh.typed, files: fresh.files, at }
  const save = () => way.save(record, savingOf(made, at))
  if (!way.find) return savedAs(record, await save())
  const outcome = await sendNoted(attempt, achieved, keep, save)
  if (outcome.ok && outcome.keys[0] === '' && fresh.files?.length) {
    // The files need the record key, which some servers do not return.
    const stored = await findArrived([attempt], way.find)
    if (!stored) return { ok: false, message: '', noResponse: 'sent' }
    outcome.keys = [keyOfFound(stored.found)]
  }
  // The server refuses a second record if an earlier attempt has arrived during this one.
  const isRefused = way.appendOnly === 'one' && !outcome.ok && !outcome.noResponse
  const arrivedLate = isRefused && (await findArrived(achieved.tries, way.find))
  return arrivedLate ? firstCounts(way, fresh, arrivedLate) : savedAs(record, outcome)
}
