import { session } from '@/common/script/session'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import { add, nothing, type Achieved } from './form/saving'
import type { Outcome, Way } from './form/store'

const placeOf = (name: string) => `filing:${session.userId()}:${name}`

/**
 * Files a record by one tap, without a form. What was sent and never answered is looked for by the next tap, also after
 * the app was closed, and counts when it is there.
 */
export async function fileOnce(name: string, record: Row, way: Way): Promise<Outcome> {
  const place = placeOf(name)
  const achieved: Achieved = { ...nothing(), ...(await kept.get<Achieved>(place)) }
  const savingOf = (made: string, at: string) => ({
    opened: { isNew: true },
    made,
    at,
    step: async () => undefined,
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
  return outcome
}

/** Whether what was sent and never answered is there after all, as `find` tells. Nothing is sent, and then nothing owed. */
export async function hasArrived(name: string, find: NonNullable<Way['find']>): Promise<boolean> {
  const sent = (await kept.get<Achieved>(placeOf(name)))?.record
  if (!sent || !(await find(sent))) return false
  await kept.remove(placeOf(name))
  return true
}
