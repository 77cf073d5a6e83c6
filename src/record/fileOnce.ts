import { isCutOff, tellCutOff } from '@/common/script/cutOff'
import { session } from '@/common/script/session'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import { add, nothing, type Achieved } from './form/saving'
import type { Outcome, Sent, Way } from './form/store'

/** Signed out, it belongs to the phone: whoever registers is nobody yet. */
const placeOf = (name: string) => `filing:${session.isOpen() ? session.userId() : ''}:${name}`

/**
 * Files a record by one tap, without a form. What was sent and never answered is looked for by the next tap, also after
 * the app was closed, and counts when it is there.
 */
export async function fileOnce(name: string, record: Row, way: Way): Promise<Outcome> {
  const place = placeOf(name)
  const achieved = (await kept.get<Achieved>(place)) ?? nothing()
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
  const keep = () => kept.set(place, achieved)
  const outcome = await add(
    { ...way, onlyAdds: 'one' },
    { record, typed: {} },
    savingOf,
    achieved,
    keep,
    async () => false,
  )
  if (outcome.ok) await kept.remove(place)
  else if (isCutOff()) void tellCutOff()
  return outcome
}

/** What was sent under this name and never answered. */
export const unheard = async (name: string): Promise<Sent | undefined> =>
  (await kept.get<Achieved>(placeOf(name)))?.tries.at(-1)
/** It was found to have arrived. */
export const settled = (name: string) => kept.remove(placeOf(name))
