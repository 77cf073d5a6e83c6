/*
 * Drawn ranges lie under the code of their point. When a point gets a new one online, they follow it; some servers see to
 * that themselves. What is still to be done is noted on the phone until the server has answered.
 */
import { hazardToken } from '@/common/script/hazardToken'
import { hazardBasicInfoApi } from './hazardBasicInfoApi'
import { rangeApi } from './rangeApi'
import { reasonOf, saved } from '@/common/script/request'
import { session } from '@/common/script/session'
import { untilDone } from '@/common/script/untilDone'
import { rangeLayers } from '@/core/ranges'
import { kept } from '@/platform/kept'
import { messages } from '@/platform/messages'
import type { Row } from '@/platform/types'

interface Recoded {
  from: string
  to: string
  at: number
  /** The survey with the new code has been stored. */
  stored?: true
}
/** A survey that was sent without an answer may still arrive for so long. */
const LATE = 10 * 60_000

const placeOf = (from: string) => `recoded:${session.userId()}:${from}`

/** Before the survey is sent. */
async function begin(from: string, to: string): Promise<void> {
  // The code before may not have been left by all ranges yet.
  for (const place of await kept.keys(placeOf(''))) {
    const earlier = await kept.get<Recoded>(place)
    if (earlier?.to === from) await kept.set(place, { ...earlier, to })
  }
  await kept.set(placeOf(from), { from, to, at: Date.now() } satisfies Recoded)
}

/** A save that gives a point another code takes its ranges along. `from`: the code that the server has. */
export async function withRanges<O extends { ok: boolean; silence?: string }>(
  from: string,
  to: string,
  save: () => Promise<O>,
): Promise<O> {
  if (!from || !to || from === to) return save()
  await begin(from, to)
  const outcome = await save()
  if (outcome.ok) await kept.set(placeOf(from), { from, to, at: Date.now(), stored: true } satisfies Recoded)
  if (outcome.ok || outcome.silence) void following.next()
  else await kept.remove(placeOf(from))
  return outcome
}

/** Ranges that wait for approval with their record, and the points' own. */
const TABLES = [
  { read: rangeApi.GetHistoryLayer, save: rangeApi.SaveFormSH, key: 'GUID', names: ['SUBCODE', 'SJLYID'] },
  { read: rangeApi.GetLayer, save: rangeApi.SaveEntity, key: 'SPATIALID', names: ['SUBCODE'] },
] as const

/** false: no answer. */
async function move({ from, to }: Recoded, { DISASTERNAME, DISASTERTYPE, SJLY }: Row): Promise<boolean> {
  for (const { read, save, key, names } of TABLES)
    for (const { SPATIALNAME, LAYERID } of rangeLayers) {
      const found = await read(hazardToken(), LAYERID, from)
      if (!found) return false
      for (const range of found.Result?.resultdata ?? []) {
        const about = { SPATIALNAME, LAYERID, DESCRIBE: DISASTERNAME, SUBTYPE: DISASTERTYPE, BOUNDARY: range.BOUNDARY }
        // A range of a report or a patrol has that one's key for its source, and keeps it.
        const codes = names.map((name) => [name, (range[name] ?? from) === from ? to : range[name]])
        const source = key === 'GUID' && { SJLY: range.SJLY ?? SJLY }
        const reply = await save(hazardToken(), range[key], { ...about, ...source, ...Object.fromEntries(codes) })
        if (!reply) return false
        if (!saved(reply)) messages.toast(`“${DISASTERNAME}”的${SPATIALNAME}没有转到新编号！${reasonOf(reply)}`)
      }
    }
  return true
}

/** true: it still waits. */
async function takeUp(place: string): Promise<boolean> {
  const recoded = await kept.get<Recoded>(place)
  if (!recoded) return false
  const { from, to, at, stored } = recoded
  const [before, now] = await Promise.all(
    [from, to].map((code) => hazardBasicInfoApi.GetEntityByUNIFIEDCODE(hazardToken(), code)),
  )
  if (!before?.Success || !now?.Success) return true
  const point: Row | undefined = now.Result?.resultdata
  // A point that still has its code has not got the other one yet, and one that has it by now is another.
  const isMoved = point && !before.Result?.resultdata
  if (isMoved && !(await move(recoded, point))) return true
  const isOver = isMoved || from === to || stored || Date.now() - at > LATE
  if (isOver) await kept.remove(place)
  return !isOver
}

const following = untilDone(async () => {
  if (session.mode !== 'online' || !session.isOpen()) return 'done'
  let left = false
  for (const place of await kept.keys(placeOf(''))) left = (await takeUp(place)) || left
  return left ? 'left' : 'done'
})
/** Ends when all that is noted by now was taken up. */
export const moveRanges = following.next
