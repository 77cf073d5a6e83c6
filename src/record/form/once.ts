import { timeText } from '@/core/dates'
import type { Row } from '@/platform/types'
import { refused, type Outcome, type Saving } from './store'

/**
 * A new record whose key the server gives. When the answer to an earlier try was lost, the record is looked for before
 * it is sent again. What was changed since then goes as a record of its own: nothing typed is lost.
 */
export async function addOnce(
  { note, noted }: Pick<Saving, 'note' | 'noted'>,
  record: Row,
  /** The key of what was sent at that time; false: it is not there; nothing: no answer. */
  find: (at: string) => Promise<string | false | undefined>,
  send: (at: string) => Promise<Outcome>,
): Promise<Outcome> {
  const data = JSON.stringify(record)
  const last = noted<{ data: string; at: string }>('sent')
  if (last?.data === data) {
    const made = await find(last.at)
    if (made === undefined) return refused()
    if (made) return { ok: true, added: true, keys: [made] }
  }
  const at = timeText()
  await note('sent', { data, at })
  const outcome = await send(at)
  // Whoever gives a reason has answered.
  if (!outcome.ok && outcome.message) void note('sent', undefined)
  return outcome
}

/** The key of the first row that passes; for a list that was asked for. */
export const keyIn = <T extends Row>(
  rows: T[] | undefined,
  passes: (row: T) => boolean,
  key = 'GUID',
): string | false | undefined => rows && (rows.find(passes)?.[key] ?? false)
