/*
 * Updates the drawn ranges of a point when the point gets a new code. Each range is stored with the code of its point,
 * and only some servers update it. So the phone stores a note about each code change that is saved online, and retries
 * until the server has responded.
 */
import { hazardToken } from '@/common/script/hazardToken'
import { hazardBasicInfoApi } from './hazardBasicInfoApi'
import { rangeApi } from './rangeApi'
import { refusalReason, isSaved } from '@/common/script/request'
import { session } from '@/common/script/session'
import { createRetrier } from '@/common/script/retryUntilDone'
import { rangeLayers } from '@/core/ranges'
import { kept } from '@/platform/kept'
import { messages } from '@/platform/messages'
import type { Row } from '@/platform/types'

interface CodeChange {
  from: string
  to: string
  at: number
  /** Whether the server has confirmed the survey with the new code. */
  stored?: true
}
/** A survey whose save got no response can still reach the server within this time. */
const ARRIVAL_LIMIT_MS = 10 * 60_000

const storageKeyOf = (from: string) => `recoded:${session.userId()}:${from}`

/** Stores a note that a point gets another code. Call this before the survey is sent. */
async function noteCodeChange(from: string, to: string): Promise<void> {
  // If the ranges of an earlier code change are not updated yet, they get the newest code directly.
  for (const storageKey of await kept.keys(storageKeyOf(''))) {
    const earlier = await kept.get<CodeChange>(storageKey)
    if (earlier?.to === from) await kept.set(storageKey, { ...earlier, to })
  }
  await kept.set(storageKeyOf(from), { from, to, at: Date.now() } satisfies CodeChange)
}

/**
 * Runs a save that may give a point another code, and then updates the point's ranges. `from`: the code on the server.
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

/**
 * The server has two tables of ranges: the first for records that are not approved yet, the second for approved points.
 */
const TABLES = [
  { read: rangeApi.GetHistoryLayer, save: rangeApi.SaveFormSH, key: 'GUID', names: ['SUBCODE', 'SJLYID'] },
  { read: rangeApi.GetLayer, save: rangeApi.SaveEntity, key: 'SPATIALID', names: ['SUBCODE'] },
] as const

/** Changes the code of the point in all its ranges. Returns `false` if a call got no response. */
async function moveRangesOf({ from, to }: CodeChange, { DISASTERNAME, DISASTERTYPE, SJLY }: Row): Promise<boolean> {
  for (const { read, save, key, names } of TABLES)
    for (const { SPATIALNAME, LAYERID } of rangeLayers) {
      const layer = await read(hazardToken(), LAYERID, from)
      if (!layer) return false
      for (const range of layer.Result?.resultdata ?? []) {
        const fields = { SPATIALNAME, LAYERID, DESCRIBE: DISASTERNAME, SUBTYPE: DISASTERTYPE, BOUNDARY: range.BOUNDARY }
        // `SJLYID` holds the code of the point, or the key of the report or patrol for which the range was drawn. Keep
        // such a key.
        const codes = names.map((name) => [name, (range[name] ?? from) === from ? to : range[name]])
        const source = key === 'GUID' && { SJLY: range.SJLY ?? SJLY }
        const reply = await save(hazardToken(), range[key], { ...fields, ...source, ...Object.fromEntries(codes) })
        if (!reply) return false
        if (!isSaved(reply)) messages.toast(`“${DISASTERNAME}”的${SPATIALNAME}没有转到新编号！${refusalReason(reply)}`)
      }
    }
  return true
}

/** Updates the ranges for one stored code change. Returns whether to retry later. */
async function retry(storageKey: string): Promise<boolean> {
  const change = await kept.get<CodeChange>(storageKey)
  if (!change) return false
  const { from, to, at, stored } = change
  const [oldCode, newCode] = await Promise.all(
    [from, to].map((code) => hazardBasicInfoApi.GetEntityByUNIFIEDCODE(hazardToken(), code)),
  )
  if (!oldCode?.Success || !newCode?.Success) return true
  const point: Row | undefined = newCode.Result?.resultdata
  // The point has its new code if the server knows only the new code. If the server still knows the old code, the save
  // has not arrived, and a point with the new code is a different point.
  const hasNewCode = point && !oldCode.Result?.resultdata
  if (hasNewCode && !(await moveRangesOf(change, point))) return true
  const isOver = hasNewCode || from === to || stored || Date.now() - at > ARRIVAL_LIMIT_MS
  if (isOver) await kept.remove(storageKey)
  return !isOver
}

const retrying = createRetrier(async () => {
  if (session.mode !== 'online' || !session.isOpen()) return 'done'
  let needsRetry = false
  for (const storageKey of await kept.keys(storageKeyOf(''))) needsRetry = (await retry(storageKey)) || needsRetry
  return needsRetry ? 'left' : 'done'
})
/** Tries once to update the ranges for each stored code change, and then resolves. */
export const movePendingRanges = retrying.next
