import { isSessionExpired, notifySessionExpired } from '@/common/script/sessionExpired'
import { session } from '@/common/script/session'
import { UNSTORED_REQUEST_TEXT } from '@/core/unconfirmed'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import { saveNewRecord, emptyProgress, type SaveProgress } from './form/saving'
import type { Outcome, UnconfirmedRequest, SaveMethod } from './form/store'

/**
 * Returns the storage key of a request. It contains the user id, or '' while no user is signed in, as during a
 * registration.
 */
const storageKeyOf = (name: string) => `filing:${session.isOpen() ? session.userId() : ''}:${name}`

/**
 * Saves a record that the server accepts only once, for pages that don't use the form engine. If the response is lost,
 * the next call first looks for the record on the server, even after a restart of the app, and reports success if the
 * record is there.
 */
export async function submitOnce(name: string, record: Row, method: SaveMethod): Promise<Outcome> {
  const storageKey = storageKeyOf(name)
  const progress = (await kept.get<SaveProgress>(storageKey)) ?? emptyProgress()
  const createContext = (existingKey = '', at = '') => ({
    opened: { isNew: true },
    existingKey,
    at,
    unconfirmedRecords: [],
    runStep: async () => undefined,
    noteSentValues: async () => {},
    setFields: () => {},
    options: () => [],
  })
  let isStored = true
  const storeProgress = async () => (isStored = await kept.setShort(storageKey, progress))
  const outcome = await saveNewRecord(
    { method: { ...method, appendOnly: 'one' }, progress, storeProgress, fieldGroups: {}, createContext },
    { record, typed: {} },
    async () => false,
  )
  if (outcome.ok) await kept.remove(storageKey)
  else if (isSessionExpired()) void notifySessionExpired()
  // On a full phone, the next call knows nothing of this request, and may send it twice.
  const isForgotten = !outcome.ok && outcome.noResponse === 'sent' && !isStored
  return isForgotten ? { ...outcome, message: UNSTORED_REQUEST_TEXT } : outcome
}

/** Returns the last request with this name that got no response. */
export const readUnconfirmedRequest = async (name: string): Promise<UnconfirmedRequest | undefined> =>
  (await kept.get<SaveProgress>(storageKeyOf(name)))?.tries.at(-1)
/** Deletes an unconfirmed request from the phone. Call this when the server turns out to have the record. */
export const forgetUnconfirmedRequest = (name: string) => kept.remove(storageKeyOf(name))
