/*
 * Moves the drawn ranges of a point to its new code. Ranges are stored under the code of their point, and only some
 * servers move them. The phone notes each code that changes online, and retries until the server has answered.
 */
import { hazardToken } from '@/common/script/hazardToken'
import { hazardBasicInfoApi } from './hazardBasicInfoApi'
import { rangeApi } from './rangeApi'
import { refusalReason, isSaved } from '@/common/script/request'
import { session } from '@/common/script/session'
import { retryUntilDone } from '@/common/script/retryUntilDone'
import { rangeLayers } from '@/core/ranges'
import { kept } from '@/platform/kept'
import { messages } from '@/platform/messages'
import type { Row } from '@/platform/types'

interface CodeChange {
  from: string
  to: string
  at: number
  /** The survey with the new code was saved. */
  stored?: true
}
/** A survey that got no response may still arrive within this time. */
const ARRIVAL_LIMIT_MS = 10 * 60_000

const storageKeyOf = (from: string) => `recoded:${session.userId()}:${from}`

/** Notes that a point gets another code. Call it before the survey is sent. */
async function noteCodeChange(from: string, to: string): Promise<void> {
  // An earlier change may not be finished: its ranges go straight to the newest code.
  for (const storageKey of await kept.keys(storageKeyOf(''))) {
    const earlier = await kept.get<CodeChange>(storageKey)
    if (earlier?.to === from) await kept.set(storageKey, { ...earlier, to })
  }
  await kept.set(storageKeyOf(from), { from, to, at: Date.now() } satisfies CodeChange)
}

/**
 * Runs a save that may give a point another code, and then moves the point's ranges to that code. `from`: the code on
 * the server.
 */
export async function saveAndMoveRanges<O extends { ok: boolean; noResponse?: string }>(
  from: string,
  to: string,
  save: () => Promise<O>,
): Promise<O> {
  if (!from || !to || from === to) return save()
  await noteCodeChange(from, to)
  const outcome = await save()
  if (outcome.ok) await kept.set(storageKeyOf(from), { from, to, at: Date.now(), stored: true } satisfies CodeChange)
  if (outcome.ok || outcome.noResponse) void retrying.next()
  else await kept.remove(storageKeyOf(from))
  return outcome
}

/** The two tables of ranges: those that are under approval together with their record, and those of approved points. */
const TABLES = [
  { read: rangeApi.GetHistoryLayer, save: rangeApi.SaveFormSH, key: 'GUID', names: ['SUBCODE', 'SJLYID'] },
  { read: rangeApi.GetLayer, save: rangeApi.SaveEntity, key: 'SPATIALID', names: ['SUBCODE'] },
] as const

/** Moves all ranges of a point. `false`: a call got no response. */
async function moveRangesOf({ from, to }: CodeChange, { DISASTERNAME, DISASTERTYPE, SJLY }: Row): Promise<boolean> {
  for (const { read, save, key, names } of TABLES)
    for (const { SPATIALNAME, LAYERID } of rangeLayers) {
      const layer = await read(hazardToken(), LAYERID, from)
      if (!layer) return false
      for (const range of layer.Result?.resultdata ?? []) {
        const fields = { SPATIALNAME, LAYERID, DESCRIBE: DISASTERNAME, SUBTYPE: DISASTERTYPE, BOUNDARY: range.BOUNDARY }
        // A range that was drawn for a report or a patrol keeps the key of that record as its source.
        const codes = names.map((name) => [name, (range[name] ?? from) === from ? to : range[name]])
        const source = key === 'GUID' && { SJLY: range.SJLY ?? SJLY }
        const reply = await save(hazardToken(), range[key], { ...fields, ...source, ...Object.fromEntries(codes) })
        if (!reply) return false
        if (!isSaved(reply)) messages.toast(`“${DISASTERNAME}”的${SPATIALNAME}没有转到新编号！${refusalReason(reply)}`)
      }
    }
  return true
}

/** Moves the ranges for one noted change. Returns whether it needs another try. */
async function retry(storageKey: string): Promise<boolean> {
  const change = await kept.get<CodeChange>(storageKey)
  if (!change) return false
  const { from, to, at, stored } = change
  const [oldCode, newCode] = await Promise.all(
    [from, to].map((code) => hazardBasicInfoApi.GetEntityByUNIFIEDCODE(hazardToken(), code)),
  )
  if (!oldCode?.Success || !newCode?.Success) return true
  const point: Row | undefined = newCode.Result?.resultdata
  // The point has moved if only its new code is in use. If the old code still is, the save has not arrived, and a point
  // with the new code is another one.
  const isMoved = point && !oldCode.Result?.resultdata
  if (isMoved && !(await moveRangesOf(change, point))) return true
  const isOver = isMoved || from === to || stored || Date.now() - at > ARRIVAL_LIMIT_MS
  if (isOver) await kept.remove(storageKey)
  return !isOver
}

const retrying = retryUntilDone(async () => {
  if (session.mode !== 'online' || !session.isOpen()) return 'done'
  let needsRetry = false
  for (const storageKey of await kept.keys(storageKeyOf(''))) needsRetry = (await retry(storageKey)) || needsRetry
  return needsRetry ? 'left' : 'done'
})
/** Resolves after one try for each change that is noted now. */
export const moveRanges = retrying.next
