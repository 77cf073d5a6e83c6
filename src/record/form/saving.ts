/*
 * How every save goes: it keeps what others have changed since the record was opened, and it stores once what was sent
 * and never answered. The stores only send.
 */
import { timeText } from '@/core/dates'
import type { Row } from '@/platform/types'
import { overTheirs, type Together } from '../merge'
import { changes } from './changes'
import {
  overtaken,
  refused,
  stopped,
  unsent,
  type OpenedForm,
  type Outcome,
  type Saving,
  type Sent,
  type Way,
} from './store'

/** What tries to save have achieved so far. */
export interface Achieved {
  steps: { [name: string]: { data: string; result: unknown } }
  /** Sent and not answered, by the name of the step. */
  sent: { [name: string]: Sent<never> }
  /** The record itself, and what the person had typed of it. */
  record?: Sent & { typed: Row }
}
export const nothing = (): Achieved => ({ steps: {}, sent: {} })
export const hasAny = ({ steps, sent, record }: Achieved): boolean =>
  !!record || Object.keys(steps).length > 0 || Object.keys(sent).length > 0

/** Notes what was achieved where it outlives the app; what is awaited is known even if the app ends with the request. */
type Keep = () => Promise<unknown>

export const stepsOf =
  (achieved: Achieved, keep: Keep): Saving['step'] =>
  async (name, data, run, find) => {
    const now = JSON.stringify(data ?? null)
    const last = achieved.steps[name]
    if (last?.data === now) return last.result as never
    const asked = achieved.sent[name]
    let result = find && asked ? await find(asked) : false
    if (result === undefined) return undefined
    if (result === false) {
      if (find) {
        achieved.sent[name] = { data, at: timeText() } as Sent<never>
        await keep()
      }
      result = await run(last?.result as never)
      if (result === undefined) return undefined
    }
    delete achieved.sent[name]
    achieved.steps[name] = { data: now, result }
    void keep()
    return result as never
  }

/** The record with what others have changed of it meanwhile; where both did, this person's word stands. */
export async function withTheirs(
  record: Row,
  came: Row,
  again: () => Promise<OpenedForm | undefined>,
  together: Together,
): Promise<{ record: Row } | { stands: Outcome }> {
  const there = await again()
  if (!there) return { stands: unsent }
  if (there.refused) return { stands: refused(there.refused) }
  if (there.held) return { stands: overtaken(there.held) }
  return { record: there.record ? overTheirs(record, came, there.record, together) : record }
}

const same = (a: Row, b: Row) => !Object.keys(changes(a, b)).length && !Object.keys(changes(b, a)).length

/**
 * Sends a new record. An earlier try may have arrived unanswered: then that one is changed. Where it can't be changed any
 * more, `another` asks the person whether to send a second one.
 */
export async function add(
  way: Way,
  { record, typed }: { record: Row; typed: Row },
  savingOf: (made: string, at: string) => Saving,
  achieved: Achieved,
  keep: Keep,
  another: () => Promise<boolean>,
): Promise<Outcome> {
  const last = achieved.record
  const found = last && way.find ? await way.find(last) : false
  if (found === undefined) return unsent
  if (found !== false && way.onlyAdds) {
    if (same(typed, last!.typed)) return { ok: true, keys: [found] }
    if (way.onlyAdds === 'many' && !(await another())) return stopped('')
  }
  const made = way.onlyAdds ? '' : found || ''
  const at = timeText()
  if (way.find) {
    achieved.record = { data: record, typed, at }
    await keep()
  }
  const outcome = await way.save(record, savingOf(made, at))
  // Refused, so not stored: the next try need not look for it. But one that an earlier try has made (`made`) is there.
  if (!outcome.ok && !outcome.silence && !made) {
    delete achieved.record
    void keep()
  }
  return outcome
}
