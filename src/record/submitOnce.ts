import { isSessionExpired, notifySessionExpired } from '@/common/script/sessionExpired'
import { session } from '@/common/script/session'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import { saveNew, noProgress, type SaveProgress } from './form/saving'
import type { Outcome, UnconfirmedRequest, SaveMethod } from './form/store'

/** A request sent while signed out belongs to the phone, because a user who registers has no id yet. */
const storageKeyOf = (name: string) => `filing:${session.isOpen() ? session.userId() : ''}:${name}`

/**
 * Sends a record that can exist only once, by one tap and without a form. If the response is lost, the next tap looks
 * for the record, even after the app was closed, and counts it as sent if it has arrived.
 */
export async function submitOnce(name: string, record: Row, way: SaveMethod): Promise<Outcome> {
  const storageKey = storageKeyOf(name)
  const achieved = (await kept.get<SaveProgress>(storageKey)) ?? noProgress()
  const savingOf = (existingKey: string, at: string) => ({
    opened: { isNew: true },
    existingKey,
    at,
    unconfirmed: [],
    step: async () => undefined,
    noteSentValues: async () => {},
    setFields: () => {},
    options: () => [],
  })
  const keep = () => kept.set(storageKey, achieved)
  const outcome = await saveNew(
    { ...way, appendOnly: 'one' },
    { record, typed: {} },
    savingOf,
    achieved,
    keep,
    async () => false,
  )
  if (outcome.ok) await kept.remove(storageKey)
  else if (isSessionExpired()) void notifySessionExpired()
  return outcome
}

/** Returns what was sent under this name without a response. */
export const unconfirmedRequest = async (name: string): Promise<UnconfirmedRequest | undefined> =>
  (await kept.get<SaveProgress>(storageKeyOf(name)))?.tries.at(-1)
/** Call this when the record was found on the server. */
export const forgetRequest = (name: string) => kept.remove(storageKeyOf(name))
