/*
 * Marking sheets whose save got no response. The examiner and the examinee have signed them, so the phone keeps each
 * sheet until the server confirms that it is saved, or until the user signs out. Some sheets are left out for now:
 *
 * | sheet                                       | `settleUnconfirmedSheets` | `findSheetsToResend` | sign-out warning |
 * | ------------------------------------------- | ------------------------- | -------------------- | ---------------- |
 * | is being sent (`keysOfSheetsBeingSent`)     | left out                  | left out             | included         |
 * | has an open message (`keysWithOpenMessage`) | left out                  | left out             | left out         |
 * | has an open page (`isPageOpen`)             | left out                  | included             | included         |
 *
 * If `settleUnconfirmedSheets` does not find a sheet on the server, `offerToResendSheet` asks the user about it once.
 */
import { examiner } from '@/common/script/examiner'
import { waitUntilSignInCloses, isSignInOpen, createUserNotifier } from '@/common/script/sessionExpired'
import { findUnfinishedInput } from '@/common/script/keepInput'
import { session } from '@/common/script/session'
import type { MarkingResult, MarkingSheet } from '@/common/training/assumedTraining'
import type { PendingAttachment } from '@/components/m-video/attachments'
import { deletePendingAttachments } from '@/components/m-video/localMedia'
import { assignPendingAttachments } from '@/components/m-video/resumeUploads'
import { NoRecordResult, recordFromTrainingReply } from '@/components/useRecord'
import { withTimeout } from '@/core/withTimeout'
import { kept } from '@/platform/kept'
import { getOpenPages } from '@/platform/pages'
import { makeQueue } from '@/platform/queue'
import type { Messages } from '@/platform/types'
import type { UserNotifier } from '@/record/form/outcomeMessages'
import type { SearchResult } from '@/record/form/store'
import { scoreAfterDeductions } from './parts/marking'
import { refreshListsOfOpenPages } from './parts/listCalls'

const SHEET_ROUTE = 'pages/appraisal/detail/Operat'

/** Message for a sheet that the server has already saved. The app didn't know that, because the response was lost. */
export const ALREADY_SAVED_MESSAGE = '此前已提交成功'
const SAVED_BY_COLLEAGUE = '评分表已由他人提交'

/** The marks that were sent by one attempt to save a sheet. */
export type SentMarks = Pick<MarkingResult, 'missed' | 'seconds'> & { /** Name of the examinee. */ of: string }
/** Unfinished input that the page of a marking sheet stores on the phone. */
export interface TypedSheet {
  sent?: SentMarks[]
  /** Items that are marked as missed now. The user may have changed them since the last attempt. */
  missed?: string[]
  signed?: { examiner: string; examinee: string }
  files?: PendingAttachment[]
}

const itemsOf = (missed: string[]) => [...missed].sort().join()
const marksKeyOf = ({ missed, seconds }: Pick<MarkingResult, 'missed' | 'seconds'>) =>
  `${Number(seconds)}:${itemsOf(missed)}`
/**
 * Whether one of the user's own attempts saved the marking sheet on the server. A sheet of another examiner would
 * hardly have the same missed items and the same number of seconds.
 */
export const isSavedByOwnAttempt = (sent: Pick<MarkingResult, 'missed' | 'seconds'>[], saved: MarkingResult) =>
  sent.some((attempt) => marksKeyOf(attempt) === marksKeyOf(saved))

/** Returns a message with both scores if the server has other marks than the phone; '' if the marks are the same. */
export function differentMarksMessage(reason: string, examinee: string, missed: string[], saved: MarkingSheet): string {
  if (itemsOf(missed) === itemsOf(saved.missed)) return ''
  const scores = `${examinee}得分${saved.score}分，手机上评的${scoreAfterDeductions(saved.items, missed)}分无效。`
  return `${reason}。${scores}如需更正，请联系考试管理人员。`
}

export interface UnconfirmedSheet {
  id: string
  examinee: string
}
/** Keys of the sheets that are being sent now. */
export const keysOfSheetsBeingSent = new Set<string>()
/** Keys of the sheets for which the app is showing a message that the server has other marks than the phone. */
const keysWithOpenMessage = new Set<string>()

async function readUnconfirmedSheets(): Promise<UnconfirmedSheet[]> {
  const found = await findUnfinishedInput<TypedSheet>(SHEET_ROUTE)
  return found.flatMap(({ query: { id }, input: { sent = [] } }) =>
    keysWithOpenMessage.has(id) ? [] : sent.slice(-1).map(({ of: examinee }) => ({ id, examinee })),
  )
}
/** Returns the unconfirmed sheets that the user can send again. */
export const findSheetsToResend = async () =>
  (await readUnconfirmedSheets()).filter(({ id }) => !keysOfSheetsBeingSent.has(id))

/** Reads what the server has of a marking sheet. 'absent': nobody has saved the sheet yet. */
async function readSavedSheet(id: string): Promise<SearchResult<MarkingSheet> | 'refused'> {
  const sheet = recordFromTrainingReply(await examiner.getSheet(session.trainingCredentials(), { id }))
  if (!sheet) return 'noResponse'
  if (sheet instanceof NoRecordResult) return 'refused'
  return sheet.savedTime ? sheet : 'absent'
}

type StoredSheet = Awaited<ReturnType<typeof findUnfinishedInput<TypedSheet>>>[number]
/**
 * Finishes a stored sheet that the server has: tells the user if it is not the sheet that they see on this phone, and
 * deletes it from the phone. If this user has saved the sheet, uploads its photos. If a colleague was quicker, deletes
 * the photos.
 */
async function settleSavedSheet(
  { key, query: { id }, input }: StoredSheet,
  saved: MarkingSheet,
  notify: UserNotifier,
  messages: Messages,
): Promise<void> {
  const { sent = [], missed = [], files = [] } = input
  const examinee = sent.at(-1)!.of
  const isOwn = isSavedByOwnAttempt(sent, saved)
  if (isOwn) void assignPendingAttachments(files, id, messages)
  else void deletePendingAttachments(files)

  const reason = isOwn ? ALREADY_SAVED_MESSAGE : SAVED_BY_COLLEAGUE
  const differenceMessage = differentMarksMessage(reason, examinee, missed, saved)
  if (!differenceMessage) {
    if (!isOwn) void notify(`${examinee}的${SAVED_BY_COLLEAGUE}`)
    await kept.remove(key)
    return
  }
  // Delete the sheet only after the user has read the message. If the phone closes the app before that, the next start
  // shows the message again.
  keysWithOpenMessage.add(id)
  await kept.set(key, { ...input, files: [] })
  void notify(differenceMessage, true).then(async (read) => {
    if (read) await kept.remove(key)
    keysWithOpenMessage.delete(id)
  })
}

const isPageOpen = (id: string) => getOpenPages().some((page) => page.route === SHEET_ROUTE && page.query.id === id)

/** The lists, a sign-out and `offerToResendSheet` may ask for the sheets at the same time. */
const runInTurn = makeQueue()
/**
 * Asks the server for the unconfirmed sheets, and finishes those that it has. `settled`: whether the server has at least
 * one of the sheets. `absent`: the sheets that the server doesn't have.
 */
export const settleUnconfirmedSheets = (messages: Messages) =>
  runInTurn(async () => {
    const notify = createUserNotifier()
    let settled = false
    const absent: UnconfirmedSheet[] = []
    for (const sheet of await findUnfinishedInput<TypedSheet>(SHEET_ROUTE)) {
      const { id } = sheet.query
      const lastAttempt = sheet.input.sent?.at(-1)
      if (!lastAttempt || keysOfSheetsBeingSent.has(id) || keysWithOpenMessage.has(id)) continue
      // Skip a sheet whose page is open, because that page also asks the server. The user may open the page during the
      // request, so look again after it.
      if (isPageOpen(id)) continue
      const saved = await readSavedSheet(id)
      // Stop at the first request without a response: the requests for the other sheets would get none, either.
      if (saved === 'noResponse') break
      // Keep a sheet that the server refuses to return: the examiner and the examinee have signed it.
      if (saved === 'refused' || isPageOpen(id)) continue
      if (saved === 'absent') {
        absent.push({ id, examinee: lastAttempt.of })
        continue
      }
      settled = true
      await settleSavedSheet(sheet, saved, notify, messages)
    }
    return { settled, absent }
  })

/** How long a sign-out waits while `settleUnconfirmedSheets` asks the server for the sheets. */
const LOOKUP_TIMEOUT_MS = 3000
/** Returns a warning that a sign-out will delete unconfirmed sheets, or signed ones; '' if there are none. */
export async function readUnconfirmedSheetsWarning(messages: Messages): Promise<string> {
  await withTimeout(LOOKUP_TIMEOUT_MS, settleUnconfirmedSheets(messages))
  const names = (await readUnconfirmedSheets()).map(({ examinee }) => examinee)
  const unconfirmed = names.length ? `${names.join('、')}的评分表还没有确认提交成功，退出后将被删除。` : ''
  const signedCount = (await findUnfinishedInput<TypedSheet>(SHEET_ROUTE)).filter(
    ({ input: { sent, signed } }) => !sent?.length && (signed?.examiner || signed?.examinee),
  ).length
  return unconfirmed + (signedCount ? `有${signedCount}份已签字的评分表还没有提交，退出后将被删除。` : '')
}

/** Keys of the sheets that the user was asked about since the app started. */
const keysOfOfferedSheets = new Set<string>()
let isAsking = false
/**
 * Asks the user whether to send an unconfirmed sheet again. Called when the phone is online again, and after a sign-in.
 */
export async function offerToResendSheet(messages: Messages, open: (sheet: UnconfirmedSheet) => void): Promise<void> {
  // After an expired session, the page of the sheet is still open below the sign-in page. Wait until the user has
  // signed in.
  if (isSignInOpen()) await waitUntilSignInCloses()
  // `settleUnconfirmedSheets` leaves out sheets whose pages are open: let these pages ask the server themselves.
  for (const { route, api } of getOpenPages()) if (route === SHEET_ROUTE) void api.open?.()
  const { settled, absent } = await settleUnconfirmedSheets(messages)
  if (settled) refreshListsOfOpenPages()
  const sheetToOffer = absent.find(({ id }) => !keysOfOfferedSheets.has(id))
  // Don't ask on the examiner's own pages: their lists already show the unconfirmed sheets, and the user may be marking
  // another examinee.
  if (!sheetToOffer || isAsking || getOpenPages().at(-1)?.route.startsWith('pages/appraisal/')) return
  isAsking = true
  keysOfOfferedSheets.add(sheetToOffer.id)
  const text = `${sheetToOffer.examinee}的评分表还没有确认提交成功，是否现在提交？`
  const answer = await messages.dialog({ title: '提示', text, ok: '去提交', cancel: '稍后' })
  isAsking = false
  if (answer === 'ok') open(sheetToOffer)
}
