/*
 * Updates the drawn ranges of a point when the point gets a new code. Each range is stored with the code of its point,
 * and only some servers change the code in the ranges, too. So the phone stores a note about each code change that is
 * saved online, and the app tries to update the ranges until the server has responded.
 */
import { toastWhenFree } from '@/common/script/backgroundMessages'
import { hazardToken } from '@/common/script/hazardToken'
import { hazardBasicInfoApi } from './hazardBasicInfoApi'
import { rangeApi } from './rangeApi'
import { refusalReason, isSaved } from '@/common/script/request'
import { session } from '@/common/script/session'
import { createRetrier } from '@/common/script/retryUntilDone'
import { rangeLayers } from '@/core/ranges'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'

/** A change of a point's code, as `kept` stores it. So the names of the fields can't change. */
export interface CodeChange {
  /** The old code. */
  from: string
  /** The new code. */
  to: string
  /** Time of the save. */
  at: number
  /** Whether the server has confirmed the save that gives the point its new code. */
  stored?: true
}
/** If the save of a survey got no response, the survey can still reach the server within this time. */
const ARRIVAL_LIMIT_MS = 10 * 60_000

const storageKeyOf = (from: string) => `recoded:${session.userId()}:${from}`

/**
 * Changes the notes about earlier code changes of the same point that are still pending. Their ranges then get the
 * newest code directly.
 */
async function updateEarlierNotes(from: string, to: string): Promise<void> {
  for (const storageKey of await kept.keys(storageKeyOf(''))) {
    const earlier = await kept.get<CodeChange>(storageKey)
    if (earlier?.to === from) await kept.setShort(storageKey, { ...earlier, to })
  }
}

/**
 * Runs a save that may give a point another code, and then updates the point's ranges. `from`: the code on the server.
 * `to`: the code in the survey that is saved.
 */
export async function saveAndUpdateRangeCodes<O extends { ok: boolean; noResponse?: string }>(
  from: string,
  to: string,
  save: () => Promise<O>,
): Promise<O> {
  if (!from || !to || from === to) return save()
  const change: CodeChange = { from, to, at: Date.now() }
  await kept.setShort(storageKeyOf(from), change)
  const outcome = await save()
  if (!outcome.ok && !outcome.noResponse) {
    await kept.remove(storageKeyOf(from))
    return outcome
  }
  if (outcome.ok) await kept.setShort(storageKeyOf(from), { ...change, stored: true })
  void retrying.runAgain()
  return outcome
}

/**
 * The server has two tables of ranges: the first for records that are not approved yet, the second for approved points.
 */
const TABLES = [
  { read: rangeApi.GetHistoryLayer, save: rangeApi.SaveFormSH, key: 'GUID', names: ['SUBCODE', 'SJLYID'] },
  { read: rangeApi.GetLayer, save: rangeApi.SaveEntity, key: 'SPATIALID', names: ['SUBCODE'] },
] as const

/**
 * Changes the code of the point in all its ranges. If the server refuses to change a range, the user reads a message.
 * Returns `false` if a call got no response.
 */
async function updateRangeCodes({ from, to }: CodeChange, { DISASTERNAME, DISASTERTYPE, SJLY }: Row): Promise<boolean> {
  for (const { read, save, key, names } of TABLES)
    for (const { SPATIALNAME, LAYERID } of rangeLayers) {
      const layer = await read(hazardToken(), LAYERID, from)
      if (!layer) return false
      for (const range of layer.Result?.resultdata ?? []) {
        const fields = { SPATIALNAME, LAYERID, DESCRIBE: DISASTERNAME, SUBTYPE: DISASTERTYPE, BOUNDARY: range.BOUNDARY }
        // `SJLYID` holds either the code of the point, or the key of the report or patrol for which the range was
        // drawn. Change only the code.
        const codes = names.map((name) => [name, (range[name] ?? from) === from ? to : range[name]])
        const source = key === 'GUID' && { SJLY: range.SJLY ?? SJLY }
        const reply = await save(hazardToken(), range[key], { ...fields, ...source, ...Object.fromEntries(codes) })
        if (!reply) return false
        const text = `“${DISASTERNAME}”的${SPATIALNAME}没有转到新编号！${refusalReason(reply)}`
        if (!isSaved(reply)) toastWhenFree(text)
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
  // If the server knows only the new code, it has saved the code change. If it knows both codes, it has not saved the
  // change, and the new code belongs to a different point.
  const hasNewCode = point && !oldCode.Result?.resultdata
  if (hasNewCode) {
    if (!(await updateRangeCodes(change, point))) return true
    // Don't do this earlier: if the server has not saved the new code, it may belong to another point.
    await updateEarlierNotes(from, to)
  }
  const isOver = hasNewCode || from === to || stored || Date.now() - at > ARRIVAL_LIMIT_MS
  if (isOver) await kept.remove(storageKey)
  return !isOver
}

const retrying = createRetrier(async () => {
  if (session.mode !== 'online' || !session.isOpen()) return 'done'
  const storageKeys = await kept.keys(storageKeyOf(''))
  const changes = await Promise.all(storageKeys.map((key) => kept.get<CodeChange>(key)))
  /** Old codes of the changes that need a retry. */
  const pendingCodes = new Set<string>()
  // Begin with the newest change: an earlier change of the same point has to wait until the newest code is known.
  for (const { from, to } of changes.filter((change) => !!change).sort((one, other) => other.at - one.at))
    if (pendingCodes.has(to) || (await retry(storageKeyOf(from)))) pendingCodes.add(from)
  return pendingCodes.size ? 'left' : 'done'
})
/** Tries to update the ranges for all stored code changes. Resolves after this attempt, even if it failed. */
export const updatePendingRangeCodes = retrying.runAgain
