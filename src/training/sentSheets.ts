/*
 * Marking sheets that were sent and never answered. Signed by two people, they stay on the phone until it is known
 * whether they have arrived.
 */
import { examiner } from '@/common/script/examiner'
import { typedOn } from '@/common/script/leaving'
import { session } from '@/common/script/session'
import type { MarkingResult } from '@/common/training/assumedTraining'
import { bindWaiting, type WaitingFile } from '@/components/m-video/attachments'
import { dropWaiting } from '@/components/m-video/localMedia'
import { NoRecord, recordIn } from '@/components/useRecord'
import { within } from '@/core/within'
import { kept } from '@/platform/kept'
import { openPages } from '@/platform/pages'
import { makeQueue } from '@/platform/queue'
import type { Messages } from '@/platform/types'
import { refreshLists } from './parts/pages'

const SHEET = 'pages/appraisal/detail/Operat'

/** One try to send a sheet. */
export type SentMarks = Pick<MarkingResult, 'missed' | 'seconds'> & { /** Whose sheet it is. */ of: string }
/** What the page of a sheet keeps. */
interface TypedSheet {
  sent?: SentMarks[]
  files?: WaitingFile[]
}

const marksOf = ({ missed, seconds }: Pick<MarkingResult, 'missed' | 'seconds'>) =>
  `${Number(seconds)}:${[...missed].sort().join()}`
/** Whether a saved sheet came from one of these tries: nobody else marks the same items in the same second. */
export const isAmong = (sent: Pick<MarkingResult, 'missed' | 'seconds'>[], saved: MarkingResult) =>
  sent.some((one) => marksOf(one) === marksOf(saved))

export interface SentSheet {
  id: string
  of: string
}
/** On their way right now. */
export const sending = new Set<string>()

async function unanswered(): Promise<SentSheet[]> {
  const found = await typedOn<TypedSheet>(SHEET)
  return found.flatMap(({ query: { id }, typed: { sent = [] } }) => sent.slice(-1).map(({ of }) => ({ id, of })))
}
/** Those of which nobody knows yet that they have arrived, and which can be sent again. */
export const sentSheets = async () => (await unanswered()).filter(({ id }) => !sending.has(id))

const inTurn = makeQueue()
/** Asks whether they have arrived. Then their photos follow; where a colleague was quicker, they are of no use any more. */
export const lookForSheets = (says: Messages) =>
  inTurn(async () => {
    let settled = false
    for (const { place, query, typed } of await typedOn<TypedSheet>(SHEET)) {
      const { sent = [], files = [] } = typed
      if (!sent.length || sending.has(query.id)) continue
      // Its page looks by itself, also one that was opened meanwhile.
      const isOpen = () => openPages().some((page) => page.route === SHEET && page.query.id === query.id)
      if (isOpen()) continue
      const saved = recordIn(await examiner.getSheet(session.training(), { id: query.id }))
      // Without an answer to one there is none to the next.
      if (!saved) break
      if (saved instanceof NoRecord || !saved.savedTime || isOpen()) continue
      if (isAmong(sent, saved)) void bindWaiting(files, query.id, says)
      else {
        void dropWaiting(files)
        says.toast(`${sent.at(-1)!.of}的评分表已由他人提交`)
      }
      await kept.remove(place)
      settled = true
    }
    return settled
  })

/** Nobody who signs out waits longer for what has arrived. */
const PATIENCE = 3000
/** What a sign-out takes along, to be said before it. */
export async function lostWithMe(says: Messages): Promise<string> {
  await within(PATIENCE, lookForSheets(says))
  const names = (await unanswered()).map(({ of }) => of)
  return names.length ? `${names.join('、')}的评分表还没有确认提交成功，退出后将被删除。` : ''
}

let offering = false
/** The network is back, or somebody has signed in: what has not arrived can be sent again. */
export async function offerSheets(says: Messages, open: (sheet: SentSheet) => void): Promise<void> {
  for (const { route, api } of openPages()) if (route === SHEET) void api.open?.()
  if (await lookForSheets(says)) refreshLists()
  const [first] = await sentSheets()
  // The lists there offer it themselves, and nobody is disturbed while he marks the next person.
  if (!first || offering || openPages().at(-1)?.route.startsWith('pages/appraisal/')) return
  offering = true
  const text = `${first.of}的评分表还没有确认提交成功，是否现在提交？`
  const answer = await says.dialog({ title: '提示', text, ok: '去提交', cancel: '稍后' })
  offering = false
  if (answer === 'ok') open(first)
}
