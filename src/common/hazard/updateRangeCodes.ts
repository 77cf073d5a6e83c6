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
async function updateEarlierNotes({ from, to, at }: CodeChange): Promise<void> {
  for (const storageKey of await kept.keys(storageKeyOf(''))) {
    const other = await kept.get<CodeChange>(storageKey)
    // A later change can have the same code if the user gives the point its old code back during the update.
    if (other?.to === from && other.at < at) await kept.setShort(storageKey, { ...other, to })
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
  const isRefused = !outcome.ok && !outcome.noResponse
  if (isRefused) {
    await kept.remove(storageKeyOf(from))
    return outcome
  }
  if (outcome.ok) await kept.setShort(storageKeyOf(from), { ...change, stored: true })
  void retrying.runAgain()
  return outcome
}

/**
 * The server has two tables of ranges: the first for records that are not approved yet, the second for approved points.
 * `codeFields`: the fields that can hold the code of the point.
 */
const TABLES = [
  { read: rangeApi.GetHistoryLayer, save: rangeApi.SaveFormSH, keyName: 'GUID', codeFields: ['SUBCODE', 'SJLYID'] },
  { read: rangeApi.GetLayer, save: rangeApi.SaveEntity, keyName: 'SPATIALID', codeFields: ['SUBCODE'] },
] as const

/**
 * Changes the code of the point in all its ranges. If the server refuses to change a range, the user reads a message.
 * Returns `false` if a call got no response.
 */
async function updateRangeCodes({ from, to }: CodeChange, { DISASTERNAME, DISASTERTYPE, SJLY }: Row): Promise<boolean> {
  for (const { read, save, keyName, codeFields } of TABLES)
    for (const { SPATIALNAME, LAYERID } of rangeLayers) {
      const layer = await read(hazardToken(), LAYERID, from)
      if (!layer) return false
      for (const range of layer.Result?.resultdata ?? []) {
        const fields = { SPATIALNAME, LAYERID, DESCRIBE: DISASTERNAME, SUBTYPE: DISASTERTYPE, BOUNDARY: range.BOUNDARY }
        // Only the first table has the data source of a range.
        const source = keyName === 'GUID' ? { SJLY: range.SJLY ?? SJLY } : {}
        // `SJLYID` holds either the code of the point, or the key of the report or patrol for which the range was
        // drawn. Change only the code.
        const codes = codeFields.map((field) => [field, (range[field] ?? from) === from ? to : range[field]])
        const reply = await save(hazardToken(), range[keyName], { ...fields, ...source, ...Object.fromEntries(codes) })
        if (!reply) return false
        if (!isSaved(reply)) toastWhenFree(`“${DISASTERNAME}”的${SPATIALNAME}没有转到新编号！${refusalReason(reply)}`)
      }
    }
  return true
}

/** Returns the point if the server has changed its code. 'absent': the server has not saved the change. */
async function findPointWithNewCode({ from, to }: CodeChange): Promise<Row | 'absent' | 'noResponse'> {
  const [oldCode, newCode] = await Promise.all(
    [from, to].map((code) => hazardBasicInfoApi.GetEntityByUNIFIEDCODE(hazardToken(), code)),
  )
  if (!oldCode?.Success || !newCode?.Success) return 'noResponse'
  // If the server still knows the old code, the new code belongs to a different point.
  return (!oldCode.Result?.resultdata && newCode.Result?.resultdata) || 'absent'
}

/** Whether the point has changed its code once more since. The update for that change then also changes this note. */
async function hasLaterChange({ to, at }: CodeChange): Promise<boolean> {
  const other = await kept.get<CodeChange>(storageKeyOf(to))
  return !!other && other.at > at
}

/** Updates the ranges for one stored code change. Returns whether to retry later. */
async function retry(storageKey: string): Promise<boolean> {
  const change = await kept.get<CodeChange>(storageKey)
  if (!change) return false
  const point = await findPointWithNewCode(change)
  if (point === 'noResponse') return true
  if (point === 'absent') {
    const { from, to, at, stored } = change
    // `from === to`: the point has got its first code back.
    const mayStillArrive = from !== to && !stored && Date.now() - at <= ARRIVAL_LIMIT_MS
    if (mayStillArrive || (await hasLaterChange(change))) return true
  } else {
    if (!(await updateRangeCodes(change, point))) return true
    // Don't do this earlier: if the server has not saved the new code, it may belong to another point.
    await updateEarlierNotes(change)
  }
  await kept.remove(storageKey)
  return false
}

const retrying = createRetrier(async () => {
  if (session.mode !== 'online' || !session.isOpen()) return 'done'
  const storageKeys = await kept.keys(storageKeyOf(''))
  const changes = await Promise.all(storageKeys.map((key) => kept.get<CodeChange>(key)))
  let needsRetry = false
  // Begin with the newest change: its update also changes the notes about earlier changes of the same point.
  for (const { from } of changes.filter((change) => !!change).sort((one, other) => other.at - one.at))
    needsRetry = (await retry(storageKeyOf(from))) || needsRetry
  return needsRetry ? 'left' : 'done'
})
/** Tries to update the ranges for all stored code changes. Resolves after this attempt, even if it failed. */
export const updatePendingRangeCodes = retrying.runAgain
