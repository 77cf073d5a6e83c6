/* The question to the user whether to restore drafts. `askOnceToRestore` decides whether to ask: all forms of a page
   share the answer. */
import { parseLocalDate, timeText } from '@/core/dates'
import type { Page, PageRef } from '@/platform/types'

/** Summary of a draft, for the question whether to restore it. */
export interface DraftSummary {
  /** Name of the record; '' if it has none yet. */
  name: string
  at?: string
  /** Whether the draft was sent, but the response was lost: the server may have saved it. */
  unconfirmed: boolean
  /** Whether the draft has photos on the phone. */
  photos: boolean
  /** Whether the draft stays on the phone even if the user does not restore it now. */
  stays?: boolean
}

/** A time as the user reads it: "今天 16:05", "3月17日 16:05". */
export function draftTimeText(at: string): string {
  const [day = '', time = ''] = at.split(' ')
  const date = parseLocalDate(day)
  const named = day === timeText().slice(0, 10) ? '今天' : date && `${date.getMonth() + 1}月${date.getDate()}日`
  return `${named ?? ''} ${time.slice(0, 5)}`.trim()
}

/** The user's answer to the question whether to restore a draft. 'unanswered': the page was closed before. */
export type RestoreAnswer = 'restore' | 'decline' | 'unanswered'

function questionText({ name, at, unconfirmed }: DraftSummary): string {
  const quotedName = name && `“${name}”`
  const time = at ? `（${draftTimeText(at)}）` : ''
  return unconfirmed
    ? `${quotedName || '上次填写的内容'}${time}没有收到服务器的答复，可能已经保存。是否恢复并继续？不会重复保存。`
    : `${quotedName}上次填写的内容没有保存，是否恢复？${time}`
}
function deletionWarning({ unconfirmed, photos }: DraftSummary): string {
  if (!unconfirmed) return `上次填写的内容${photos ? '和照片' : ''}将被删除，无法找回。`
  const onServer = `如果服务器已经保存，记录不受影响${photos ? '，但可能缺少照片' : ''}。`
  return `手机上保留的内容将被删除，无法找回。${onServer}`
}
async function askToRestore(page: Page, summary: DraftSummary): Promise<RestoreAnswer> {
  const title = '提示'
  const answer = await page.dialog({ title, text: questionText(summary), ok: '恢复', cancel: '不恢复' })
  if (answer !== 'cancel') return answer === 'ok' ? 'restore' : 'unanswered'
  if (summary.stays) return 'decline'
  // Ask again before deleting the draft, because it can't be recovered. The back key counts as "cancel", so in this
  // second dialog "cancel" restores the draft.
  const secondAnswer = await page.dialog({ title, text: deletionWarning(summary), ok: '删除', cancel: '恢复' })
  if (secondAnswer === 'dismissed') return 'unanswered'
  return secondAnswer === 'cancel' ? 'restore' : 'decline'
}
/**
 * For pages with several forms: one summary of all drafts. The question whether to restore shows this summary instead
 * of the summary of a single draft. Set it before the forms load. `discard` is called if the user does not want the
 * drafts: some of them may belong to forms that are not open.
 */
const pageSummaries = new WeakMap<PageRef, { summary: DraftSummary; discard: () => Promise<unknown> }>()
export const setRestoreQuestionSummary = (page: Page, summary: DraftSummary, discard: () => Promise<unknown>) =>
  void pageSummaries.set(page.ref, { summary, discard })

interface Question {
  answer: Promise<RestoreAnswer>
  /** Time at which the user declined to restore the draft. */
  declinedAt?: string
}
/** For each page, the questions that a form of this page has asked, by their numbers. */
const questionsByPage = new WeakMap<PageRef, Question[]>()
const askedPages = new WeakSet<PageRef>()
/** Whether a form of this page has asked the user about drafts. */
export const hasAskedToRestore = (page: Page): boolean => askedPages.has(page.ref)

/** Asks about the drafts of all forms of the page, if it has a summary of them. Otherwise asks about this draft. */
async function askForPage(page: Page, n: number, summary: DraftSummary): Promise<RestoreAnswer> {
  const ofPage = pageSummaries.get(page.ref)
  const answer = await askToRestore(page, ofPage?.summary ?? summary)
  // Finish this before the forms go on: afterwards they may store new input in the same drafts.
  if (answer === 'decline' && n === 0) await ofPage?.discard()
  return answer
}
/**
 * Asks the user whether to restore a draft, unless a form of this page has already asked question number `n`. New
 * records can have several drafts, and ask about each of them.
 */
export async function askOnceToRestore(page: Page, n: number, summary: DraftSummary): Promise<RestoreAnswer> {
  const questions = questionsByPage.get(page.ref) ?? []
  questionsByPage.set(page.ref, questions)
  const earlier = questions[n]
  if (!earlier) {
    askedPages.add(page.ref)
    const question: Question = { answer: askForPage(page, n, summary) }
    questions[n] = question
    void question.answer.then((answer) => {
      if (answer === 'decline') question.declinedAt = timeText()
    })
    return question.answer
  }
  // The user typed this draft on this page, after they had declined an earlier one. The answer was about the earlier
  // one, so restore this draft without a question.
  const isTypedLater = earlier.declinedAt && summary.at && summary.at >= earlier.declinedAt
  return isTypedLater ? 'restore' : earlier.answer
}
/**
 * Makes a page restore up to two drafts without a question. For a page that continues with the input of another form or
 * page: the user has just typed it.
 */
export const skipRestoreQuestion = (page: PageRef) => {
  const answer = Promise.resolve<RestoreAnswer>('restore')
  questionsByPage.set(page, [{ answer }, { answer }])
}
/**
 * Makes a page ask the user again whether to restore drafts. For a page that starts another record: the answers for the
 * previous record do not apply to it.
 */
export const forgetRestoreAnswers = (page: Page) => void questionsByPage.delete(page.ref)
