/* Messages that tell the user the outcome of a save, for pages with one form and for pages that save in another way. */
import { isSessionExpired, type createUserNotifier } from '@/common/script/sessionExpired'
import { NETWORK_ERROR_MESSAGE } from '@/common/script/submit'
import { NO_RESPONSE_TEXT } from '@/core/unconfirmed'
import { addressAsRoute } from '@/platform/pages'
import type { Page, Query } from '@/platform/types'
import type { Outcome } from './store'
import type { SaveMessages } from './table'

/**
 * Short display time for messages at the bottom of the page, because they cover the button that the user needs next.
 */
export const BRIEF_TOAST = { ms: 1000 } as const

export type Failure = Extract<Outcome, { ok: false }>
export type UserNotifier = ReturnType<typeof createUserNotifier>

/**
 * Returns the message for a save that did not succeed. If the record may have arrived, the message does not say that
 * the save failed, except with `failedAlways`.
 */
export function failureText({ message, noResponse }: Failure, messages: SaveMessages = {}): string {
  const failed = messages.failed ?? '保存失败！'
  if (noResponse === 'sent') return (messages.failedAlways ? failed : '') + (message || NO_RESPONSE_TEXT)
  return `${failed}${message || (noResponse ? NETWORK_ERROR_MESSAGE : '')}` || '保存失败！'
}

/** Returns the message for a save that did not succeed, for a user who has left the page. */
export function failureTextAfterLeaving(name: string, outcome: Failure, words?: SaveMessages): string {
  // Always say that the input is kept, because the user no longer sees the form.
  const why = failureText(outcome, words)
  const end = /[。！!？]$/.test(why) ? '' : '。'
  return `“${name}”${why}${end}${why.includes('会保留') ? '' : '已填写的内容会保留。'}`
}

/**
 * Shows why a save did not succeed to a user who no longer sees the form: they left it, or an expired session closes
 * it. Returns `false`, without a message, if the form is still visible.
 */
export function showFailureAfterLeaving(
  page: Page,
  notifyUser: UserNotifier,
  ...[name, outcome, words]: Parameters<typeof failureTextAfterLeaving>
): boolean {
  const isExpired = isSessionExpired()
  if (page.ref.alive && !isExpired) return false
  const status = outcome.noResponse === 'sent' ? '可能已经提交，没有得到确认' : '没有提交'
  const unsent = `“${name}”${status}：登录已失效。已填写的内容会保留，请重新打开后提交。`
  notifyUser(isExpired && outcome.noResponse ? unsent : failureTextAfterLeaving(name, outcome, words), isExpired)
  return true
}

/**
 * Offers to open the current version of a record, because a colleague has saved first or the record has become
 * read-only. `colleaguesQuery`: the query of the colleague's record. If it is set, the user can't decline.
 */
export async function offerToReopen(page: Page, text: string, colleaguesQuery?: Query): Promise<void> {
  const question = `${text}您填写的内容会保留${colleaguesQuery ? '，打开后可以恢复。' : '。是否打开现在的记录？'}`
  const answer = await page.dialog({ title: '提示', text: question, ok: '打开', cancel: !colleaguesQuery && '取消' })
  if (answer === 'ok' || colleaguesQuery) page.replace(addressAsRoute(page.ref.route), colleaguesQuery ?? page.query)
}
