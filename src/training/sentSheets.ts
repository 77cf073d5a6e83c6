/*
 * Marking sheets that were sent and never answered. Signed by two people, they stay on the phone until it is known
 * whether they have arrived.
 */
import { examiner } from '@/common/script/examiner'
import { afterSignIn, isCovered, tellsAnywhere } from '@/common/script/cutOff'
import { typedOn } from '@/common/script/typed'
import { session } from '@/common/script/session'
import type { MarkingResult, MarkingSheet } from '@/common/training/assumedTraining'
import { bindWaiting, type WaitingFile } from '@/components/m-video/attachments'
import { dropWaiting } from '@/components/m-video/localMedia'
import { NoRecord, recordIn } from '@/components/useRecord'
import { within } from '@/core/within'
import { kept } from '@/platform/kept'
import { openPages } from '@/platform/pages'
import { makeQueue } from '@/platform/queue'
import type { Messages } from '@/platform/types'
import { scoreOf } from './parts/marking'
import { refreshLists } from './parts/pages'

const SHEET = 'pages/appraisal/detail/Operat'

/** It had been saved before. */
export const ARRIVED = '此前已提交成功'
const THEIRS = '评分表已由他人提交'

/** One try to send a sheet. */
export type SentMarks = Pick<MarkingResult, 'missed' | 'seconds'> & { /** Whose sheet it is. */ of: string }
/** What the page of a sheet keeps. */
interface TypedSheet {
  sent?: SentMarks[]
  /** As it stands now, perhaps changed since. */
  missed?: string[]
  files?: WaitingFile[]
}

const itemsOf = (missed: string[]) => [...missed].sort().join()
const marksOf = ({ missed, seconds }: Pick<MarkingResult, 'missed' | 'seconds'>) =>
  `${Number(seconds)}:${itemsOf(missed)}`
/** Whether a saved sheet came from one of these tries: nobody else marks the same items in the same second. */
export const isAmong = (sent: Pick<MarkingResult, 'missed' | 'seconds'>[], saved: MarkingResult) =>
  sent.some((one) => marksOf(one) === marksOf(saved))

/** What is said where other marks count than those on this phone: both scores. '': they are the same. */
export function otherMarks(why: string, of: string, missed: string[], saved: MarkingSheet): string {
  if (itemsOf(missed) === itemsOf(saved.missed)) return ''
  const scores = `${of}得分${saved.score}分，手机上评的${scoreOf(saved.items, missed)}分无效。`
  return `${why}。${scores}如需更正，请联系考试管理人员。`
}

export interface SentSheet {
  id: string
  of: string
}
/** On their way right now. */
export const sending = new Set<string>()
/** Other marks than theirs count, which their person is reading. */
const overruled = new Set<string>()

async function unheard(): Promise<SentSheet[]> {
  const found = await typedOn<TypedSheet>(SHEET)
  return found.flatMap(({ query: { id }, typed: { sent = [] } }) =>
    overruled.has(id) ? [] : sent.slice(-1).map(({ of }) => ({ id, of })),
  )
}
/** Those of which nobody knows yet that they have arrived, and which can be sent again. */
export const sentSheets = async () => (await unheard()).filter(({ id }) => !sending.has(id))

const inTurn = makeQueue()
/**
 * Asks whether they have arrived. Then their photos follow; where a colleague was quicker, they are of no use any more.
 * `absent`: those that the server has not.
 */
export const lookForSheets = (says: Messages) =>
  inTurn(async () => {
    const tell = tellsAnywhere()
    let settled = false
    const absent: SentSheet[] = []
    for (const { place, query, typed } of await typedOn<TypedSheet>(SHEET)) {
      const { sent = [], missed = [], files = [] } = typed
      const last = sent.at(-1)
      if (!last || sending.has(query.id) || overruled.has(query.id)) continue
      // Its page looks by itself, also one that was opened meanwhile.
      const isOpen = () => openPages().some((page) => page.route === SHEET && page.query.id === query.id)
      if (isOpen()) continue
      const saved = recordIn(await examiner.getSheet(session.training(), { id: query.id }))
      // Without an answer to one there is none to the next.
      if (!saved) break
      // What the server refuses stays: two people have signed it.
      if (saved instanceof NoRecord || isOpen()) continue
      if (!saved.savedTime) {
        absent.push({ id: query.id, of: last.of })
        continue
      }
      const own = isAmong(sent, saved)
      if (own) void bindWaiting(files, query.id, says)
      else void dropWaiting(files)
      const differs = otherMarks(own ? ARRIVED : THEIRS, last.of, missed, saved)
      settled = true
      if (differs) {
        // The phone may close the app before he has looked at it: the next start tells him again.
        overruled.add(query.id)
        await kept.set(place, { ...typed, files: [] })
        void tell(differs, true).then(async (read) => {
          if (read) await kept.remove(place)
          overruled.delete(query.id)
        })
        continue
      }
      if (!own) void tell(`${last.of}的${THEIRS}`)
      await kept.remove(place)
    }
    return { settled, absent }
  })

/** Nobody who signs out waits longer for what has arrived. */
const PATIENCE = 3000
/** What a sign-out takes along, to be said before it. */
export async function lostWithMe(says: Messages): Promise<string> {
  await within(PATIENCE, lookForSheets(says))
  const names = (await unheard()).map(({ of }) => of)
  return names.length ? `${names.join('、')}的评分表还没有确认提交成功，退出后将被删除。` : ''
}

/** Asked about since the app was started. After that the lists tell of them. */
const offered = new Set<string>()
let offering = false
/** The network is back, or somebody has signed in: what has not arrived can be sent again. */
export async function offerSheets(says: Messages, open: (sheet: SentSheet) => void): Promise<void> {
  // The sheet that was cut off is still open beneath the sign-in.
  if (isCovered()) await afterSignIn()
  for (const { route, api } of openPages()) if (route === SHEET) void api.open?.()
  const { settled, absent } = await lookForSheets(says)
  if (settled) refreshLists()
  const first = absent.find(({ id }) => !offered.has(id))
  // The lists there offer it themselves, and nobody is disturbed while he marks the next person.
  if (!first || offering || openPages().at(-1)?.route.startsWith('pages/appraisal/')) return
  offering = true
  offered.add(first.id)
  const text = `${first.of}的评分表还没有确认提交成功，是否现在提交？`
  const answer = await says.dialog({ title: '提示', text, ok: '去提交', cancel: '稍后' })
  offering = false
  if (answer === 'ok') open(first)
}
