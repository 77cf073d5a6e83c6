/*
 * How every save goes: it keeps what others have changed since the record was opened, and it stores once what was sent
 * and never answered. The stores only send. What becomes of a save without an answer:
 * - It was noted as a try before it went out. The next tap first looks whether it has arrived (`find`): here.
 * - Its person reads that nobody knows, may leave, and is offered to go on without a network: formPage.ts.
 * - The tries stay with the draft, which is offered when a new record, or this one, is opened again: typing.ts.
 * - By them his own words on the server are told from a colleague's: laidOver.ts, and ../merge.ts for all.
 * - When the form goes on on the phone, the upload gets them as well: `tried` in store.ts.
 */
import { timeText } from '@/core/dates'
import { firstStands } from '@/core/unheard'
import type { Row } from '@/platform/types'
import { overTheirs, withUnits, type Together } from '../merge'
import { changes } from './changes'
import {
  overtaken,
  refused,
  stopped,
  unsent,
  type Found,
  type OpenedForm,
  type Outcome,
  type Saving,
  type Sent,
  type Way,
} from './store'

/** A save that got no answer. */
export interface Try extends Sent {
  /** What the person had changed. */
  typed: Row
  /** What went out otherwise than the form had it. */
  as?: Row
  /** Files that waited for the record by then. */
  files?: string[]
  /** The person has said that the record of now is another one. */
  other?: true
  /** He has been told whether it has arrived. */
  told?: true
}
/** What a try may have changed on the server. */
export const changedBy = ({ typed, as }: Try): Row => ({ ...typed, ...as })
/** What tries to save have achieved so far. */
export interface Achieved {
  steps: { [name: string]: { data: string; result: unknown } }
  /** Sent and not answered, by the name of the step. */
  sent: { [name: string]: Sent<never>[] }
  /** The record itself. */
  tries: Try[]
}
export const nothing = (): Achieved => ({ steps: {}, sent: {}, tries: [] })
export const hasAny = ({ steps, sent, tries }: Achieved): boolean =>
  [steps, sent, tries].some((one) => Object.keys(one).length > 0)
/** Something was sent of which its person does not know whether it is there. */
export const isUnanswered = ({ sent, tries }: Achieved): boolean =>
  tries.some(({ told }) => !told) || Object.values(sent).flat().length > 0

/** Notes what was achieved where it outlives the app; what is awaited is known even if the app ends with the request. */
type Keep = () => Promise<unknown>

/** The newest of these that has arrived, with what it was found as; false: none. Nothing: no answer. */
export async function arrived<S, F>(
  tries: S[],
  find: ((sent: S) => Promise<F | false | undefined>) | undefined,
): Promise<{ sent: S; found: F } | false | undefined> {
  for (const sent of find ? [...tries].reverse() : []) {
    const found = await find!(sent)
    if (found !== false) return found && { sent, found }
  }
  return false
}

export const stepsOf =
  (achieved: Achieved, keep: Keep): Saving['step'] =>
  async (name, data, run, find) => {
    const now = JSON.stringify(data ?? null)
    const last = achieved.steps[name]
    const tries = achieved.sent[name] ?? []
    if (last?.data === now && !tries.length) return last.result as never
    const there = await arrived(tries, find)
    if (there === undefined) return undefined
    let result = there ? there.found : (last?.result as never)
    // What has arrived may be an earlier wording.
    if (!there || JSON.stringify(there.sent.data ?? null) !== now) {
      if (find) {
        achieved.sent[name] = [...tries, { data, at: timeText() } as Sent<never>]
        await keep()
      }
      const made = await run(result)
      if (made === false && find) {
        achieved.sent[name] = tries
        void keep()
      }
      if (made === undefined || made === false) return undefined
      result = made
    }
    delete achieved.sent[name]
    achieved.steps[name] = { data: now, result }
    void keep()
    return result as never
  }

/** Sends what is noted as a try until the answer tells what has become of it. */
async function send(one: Try, achieved: Achieved, keep: Keep, save: () => Promise<Outcome>): Promise<Outcome> {
  achieved.tries.push(one)
  await keep()
  const outcome = await save()
  if (!outcome.ok && outcome.silence !== 'sent' && !outcome.arrived) {
    achieved.tries = achieved.tries.filter((tried) => tried !== one)
    void keep()
  }
  return outcome
}
/** The outcome brings the whole record as it was saved. */
const savedAs = (record: Row, outcome: Outcome): Outcome =>
  outcome.ok ? { ...outcome, record: { ...record, ...outcome.record } } : outcome

export const RECORD_GONE = '服务器上已经没有这条记录，可能已被他人删除。已填写的内容会保留。'

/** How a record that is there already is changed. */
export interface Change {
  record: Row
  came: Row
  /** The record as it is by now. `gone`: it was there when it was opened. */
  again(): Promise<(OpenedForm & { gone?: boolean }) | undefined>
  together: Together
}

/** Sends the record with what others have changed of it meanwhile; where both did, this person's word stands. */
export async function change(
  way: Way,
  { record, came, again, together }: Change,
  saving: Saving,
  achieved: Achieved,
  keep: Keep,
): Promise<Outcome> {
  const there = await again()
  if (!there) return unsent
  if (there.refused) return refused(there.refused)
  if (there.held) return overtaken(there.held)
  if (there.gone) return stopped(RECORD_GONE)
  const tried = achieved.tries.map(changedBy)
  const whole = there.record ? overTheirs(record, came, there.record, together, tried) : record
  const typed = withUnits(Object.keys(changes(record, came)), record, came, together)
  const outcome = await send({ data: {}, typed, at: saving.at }, achieved, keep, () => way.save(whole, saving))
  return savedAs(whole, outcome)
}

export const foundKey = (found: string | Found): string => (typeof found === 'object' ? found.key : found)
const recordIn = (found: string | Found) => (typeof found === 'object' ? found.record : undefined)

/** A new record, and what of it the person has typed. */
export interface New {
  record: Row
  typed: Row
  /** Names of the files that wait for it. */
  files?: string[]
  /** Fields whose photos go up apart from it, at any time. */
  apart?: string[]
}
/** What is typed now is what was sent. */
const isAsSent = ({ record, typed, apart = [] }: New, sent: Try) =>
  [changes(typed, sent.data), changes(sent.typed, record)].flatMap(Object.keys).every((field) => apart.includes(field))

/** Of what there can be no other, this one had arrived: it counts, and it stands against another wording. */
function firstCounts(way: Way, fresh: New, { sent, found }: { sent: Try; found: string | Found }): Outcome {
  const keys = [foundKey(found)]
  if (isAsSent(fresh, sent)) return { ok: true, keys }
  const first = way.called?.(sent.data) ?? '内容'
  const message = `${firstStands(first)}。这次的修改没有提交。`
  return { ok: false, message, alone: true, stands: keys }
}

/**
 * Sends a new record. An earlier try may have arrived unanswered: then that one is changed, and keeps what others have
 * written into it. Where it can't be changed any more, `another` asks the person whether to send a second one, and gives
 * that.
 */
export async function add(
  way: Way,
  fresh: New,
  savingOf: (made: string, at: string) => Saving,
  achieved: Achieved,
  keep: Keep,
  another: (key: string, first: Try) => Promise<New | false>,
  together: Together = {},
): Promise<Outcome> {
  const there = await arrived(achieved.tries, way.find)
  if (there === undefined) return unsent
  let made = there ? foundKey(there.found) : ''
  let { record } = fresh
  if (there && way.onlyAdds === 'one') return firstCounts(way, fresh, there)
  if (there && way.onlyAdds) {
    if (!there.sent.other && isAsSent(fresh, there.sent)) return { ok: true, keys: [made] }
    const next = await another(made, there.sent)
    if (!next) {
      for (const one of achieved.tries) one.told = true
      void keep()
      return stopped('')
    }
    fresh = next
    record = next.record
    // The first is done with.
    achieved.tries = []
    made = ''
  } else if (there) {
    const theirs = recordIn(there.found)
    const tried = achieved.tries.map(({ data, as }) => ({ ...data, ...as }))
    if (theirs) record = overTheirs(record, tried[0]!, theirs, together, tried)
  }
  const at = timeText()
  const one: Try = { data: fresh.record, typed: fresh.typed, files: fresh.files, at }
  const save = () => way.save(record, savingOf(made, at))
  if (!way.find) return savedAs(record, await save())
  const outcome = await send(one, achieved, keep, save)
  if (outcome.ok && outcome.keys[0] === '' && fresh.files?.length) {
    // Its files go by its key, and some servers say no more than that it went well.
    const there = await arrived([one], way.find)
    if (!there) return { ok: false, message: '', silence: 'sent' }
    outcome.keys = [foundKey(there.found)]
  }
  // An earlier one may have arrived while this one was under way, which is refused for that.
  const isRefused = way.onlyAdds === 'one' && !outcome.ok && !outcome.silence
  const late = isRefused && (await arrived(achieved.tries, way.find))
  return late ? firstCounts(way, fresh, late) : savedAs(record, outcome)
}
