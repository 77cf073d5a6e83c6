import { isCutOff, tellCutOff } from '@/common/script/cutOff'
import { session } from '@/common/script/session'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import { add, nothing, type Achieved } from './form/saving'
import type { Outcome, Sent, Way } from './form/store'

/** A request sent while signed out belongs to the phone, because a user who registers has no id yet. */
const storageKeyOf = (name: string) => `filing:${session.isOpen() ? session.userId() : ''}:${name}`

/**
 * Sends a record that can exist only once, by one tap and without a form. If the response is lost, the next tap looks
 * for the record, even after the app was closed, and counts it as sent if it has arrived.
 */
export async function fileOnce(name: string, record: Row, way: Way): Promise<Outcome> {
  const storageKey = storageKeyOf(name)
  const achieved = (await kept.get<Achieved>(storageKey)) ?? nothing()
  const savingOf = (made: string, at: string) => ({
    opened: { isNew: true },
    made,
    at,
    tried: [],
    step: async () => undefined,
    sentAs: async () => {},
    take: () => {},
    options: () => [],
  })
  const keep = () => kept.set(storageKey, achieved)
  const outcome = await add(
    { ...way, onlyAdds: 'one' },
    { record, typed: {} },
    savingOf,
    achieved,
    keep,
    async () => false,
  )
  if (outcome.ok) await kept.remove(storageKey)
  else if (isCutOff()) void tellCutOff()
  return outcome
}

/** Returns what was sent under this name without a response. */
export const unheard = async (name: string): Promise<Sent | undefined> =>
  (await kept.get<Achieved>(storageKeyOf(name)))?.tries.at(-1)
/** Call this when the record was found on the server. */
export const settled = (name: string) => kept.remove(storageKeyOf(name))
