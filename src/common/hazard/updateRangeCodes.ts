/*
 * Updates the drawn ranges of a point when the point gets a new code. Each range is stored with the code of its point,
 * and only some servers change the code in the ranges, too. So the phone stores a note (`CodeChange`) before each
 * online save that changes a code, and `retry` asks the server for both codes until the note can be deleted:
 *
 * | the point on the server                          | the note                                                 |
 * | ------------------------------------------------ | -------------------------------------------------------- |
 * | has the new code                                 | is deleted after the update of the ranges                |
 * | had the new code, and got another one since      | stays until the update for the later note has changed it |
 * | does not have the new code, but may still get it | stays for `ARRIVAL_LIMIT_MS` after the save              |
 * | does not have the new code                       | is deleted                                               |
 *
 * If the code changes twice before the update, the later note comes first, and changes the earlier one:
 *
 * | notes          | update for the later note | the earlier note then | update for the earlier note             |
 * | -------------- | ------------------------- | --------------------- | --------------------------------------- |
 * | a to b, b to c | ranges with b get c       | a to c                | ranges with a get c                     |
 * | a to b, b to a | ranges with b get a       | a to a                | none: the point has its first code back |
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

/** A note about a change of a point's code, as `kept` stores it. So the names of the fields can't change. */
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

/** Changes the earlier notes about the same point. The ranges that still have its earlier codes then get this code. */
async function updateEarlierNotes({ from, to, at }: CodeChange): Promise<void> {
  for (const storageKey of await kept.keys(storageKeyOf(''))) {
    const note = await kept.get<CodeChange>(storageKey)
    // A later note can have the same code, too, if the user gives the point its old code back during the update.
    if (note?.to === from && note.at < at) await kept.setShort(storageKey, { ...note, to })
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
  const note: CodeChange = { from, to, at: Date.now() }
  await kept.setShort(storageKeyOf(from), note)
  const outcome = await save()
  const isRefused = !outcome.ok && !outcome.noResponse
  if (isRefused) {
    await kept.remove(storageKeyOf(from))
    return outcome
  }
  if (outcome.ok) await kept.setShort(storageKeyOf(from), { ...note, stored: true })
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

/** Returns the point if it has the new code on the server. 'absent': it does not have this code, or no longer. */
async function findPointWithNewCode({ from, to }: CodeChange): Promise<Row | 'absent' | 'noResponse'> {
  const [replyForOldCode, replyForNewCode] = await Promise.all(
    [from, to].map((code) => hazardBasicInfoApi.GetEntityByUNIFIEDCODE(hazardToken(), code)),
  )
  if (!replyForOldCode?.Success || !replyForNewCode?.Success) return 'noResponse'
  // If the server still knows the old code, the new code belongs to a different point.
  return (!replyForOldCode.Result?.resultdata && replyForNewCode.Result?.resultdata) || 'absent'
}

/** Whether the code of the point has changed once more since. */
async function hasLaterNote({ to, at }: CodeChange): Promise<boolean> {
  const nextNote = await kept.get<CodeChange>(storageKeyOf(to))
  return !!nextNote && nextNote.at > at
}

/** Updates the ranges for one note. Returns whether to retry later. */
async function retry(storageKey: string): Promise<boolean> {
  const note = await kept.get<CodeChange>(storageKey)
  if (!note) return false
  const point = await findPointWithNewCode(note)
  if (point === 'noResponse') return true
  if (point === 'absent') {
    const { from, to, at, stored } = note
    // `from === to`: the point has got its first code back.
    const mayStillArrive = from !== to && !stored && Date.now() - at <= ARRIVAL_LIMIT_MS
    if (mayStillArrive || (await hasLaterNote(note))) return true
  } else {
    if (!(await updateRangeCodes(note, point))) return true
    // Don't do this earlier: if the server has not saved the new code, it may belong to another point.
    await updateEarlierNotes(note)
  }
  await kept.remove(storageKey)
  return false
}

const retrying = createRetrier(async () => {
  if (session.mode !== 'online' || !session.isOpen()) return 'done'
  const storageKeys = await kept.keys(storageKeyOf(''))
  const notes = await Promise.all(storageKeys.map((key) => kept.get<CodeChange>(key)))
  let needsRetry = false
  // Begin with the newest note. `retry` reads each note again, because the update for a later note may have changed it.
  for (const { from } of notes.filter((note) => !!note).sort((one, other) => other.at - one.at))
    needsRetry = (await retry(storageKeyOf(from))) || needsRetry
  return needsRetry ? 'left' : 'done'
})
/** Tries to update the ranges for all notes. Resolves after this attempt, even if it failed. */
export const updatePendingRangeCodes = retrying.runAgain
