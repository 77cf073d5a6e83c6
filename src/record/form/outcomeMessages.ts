/* Messages that tell the user the outcome of a save, for pages with one form and for pages that save in another way. */
import { isSessionExpired, type createUserNotifier } from '@/common/script/sessionExpired'
import { NETWORK_ERROR_MESSAGE } from '@/common/script/submit'
import { NO_RESPONSE_TEXT, UNSTORED_REQUEST_TEXT } from '@/core/unconfirmed'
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
 * What happens to the input of a save that did not succeed, if the user has left.
 * - 'kept': the phone has stored it in the draft.
 * - 'notStored': the phone had no room for it.
 * - 'deleted': the form has no draft, so its input was deleted when the user left.
 */
export type InputFate = 'kept' | 'notStored' | 'deleted'

const INPUT_KEPT = '已填写的内容会保留'
const INPUT_NOT_STORED = '手机存储空间不足，已填写的内容无法保留'
const INPUT_DELETED = '已填写的内容没有保留，请重新填写。'
/** Says what happens to the input. */
const INPUT_FATE_TEXTS: Record<InputFate, string> = {
  kept: `${INPUT_KEPT}。`,
  notStored: `${INPUT_NOT_STORED}。`,
  deleted: INPUT_DELETED,
}
/** Says what happens to the input, and what the user can do next. */
const NEXT_STEP_TEXTS: Record<InputFate, string> = {
  kept: `${INPUT_KEPT}，请重新打开后提交。`,
  notStored: `${INPUT_NOT_STORED}，请重新填写。`,
  deleted: INPUT_DELETED,
}
/** If the phone is too full to store the input, corrects a message that promises to keep it. */
export const correctPromise = (text: string, isStorageFull: boolean): string =>
  isStorageFull ? text.replace(INPUT_KEPT, INPUT_NOT_STORED) : text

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
export function failureTextAfterLeaving(
  name: string,
  outcome: Failure,
  words?: SaveMessages,
  inputFate: InputFate = 'kept',
): string {
  const isStorageFull = inputFate === 'notStored'
  // The full phone could not store the request, either. So a retry may save the record twice.
  const isRequestForgotten = isStorageFull && outcome.noResponse === 'sent'
  const reason = failureText(isRequestForgotten ? { ...outcome, message: UNSTORED_REQUEST_TEXT } : outcome, words)
  const end = /[。！!？]$/.test(reason) ? '' : '。'
  // Always say whether the input is kept, because the user no longer sees the form. Some reasons say it already.
  const inputText = reason.includes('保留') ? '' : INPUT_FATE_TEXTS[inputFate]
  return `“${name}”${correctPromise(reason, isStorageFull)}${end}${inputText}`
}
/** Returns the message for a save that got no response before the session has expired. */
function expiredSessionText(name: string, { noResponse }: Failure, inputFate: InputFate): string {
  const status = noResponse === 'sent' ? '可能已经提交，没有得到确认' : '没有提交'
  return `“${name}”${status}：登录已失效。${NEXT_STEP_TEXTS[inputFate]}`
}

/**
 * Shows why a save did not succeed to a user who no longer sees the form: they left it, or an expired session closes
 * it. Returns `false`, without a message, if the form is still visible. `isStorageFull`: the phone had no room for the
 * input. `isDeleted`: the form has no draft, so its input was deleted when the user left.
 */
export function showFailureAfterLeaving(
  page: Page,
  notifyUser: UserNotifier,
  name: string,
  outcome: Failure,
  words?: SaveMessages,
  isStorageFull = false,
  isDeleted = false,
): boolean {
  const isExpired = isSessionExpired()
  if (page.ref.alive && !isExpired) return false
  const storedOrNot = isStorageFull ? 'notStored' : 'kept'
  const inputFate = isDeleted ? 'deleted' : storedOrNot
  const text =
    isExpired && outcome.noResponse
      ? expiredSessionText(name, outcome, inputFate)
      : failureTextAfterLeaving(name, outcome, words, inputFate)
  void notifyUser(text, isExpired)
  return true
}

/**
 * Offers to open the current version of a record, because a colleague has saved first or the record has become
 * read-only. `isStorageFull`: the phone has no room for the input, which is lost when the user opens the other record.
 * `colleaguesQuery`: the query of the colleague's record. If it is set, the user can't decline, unless they would lose
 * their input.
 */
export async function offerToReopen(
  page: Page,
  text: string,
  isStorageFull: boolean,
  colleaguesQuery?: Query,
): Promise<void> {
  const mustOpen = !!colleaguesQuery && !isStorageFull
  const promise = isStorageFull ? '手机存储空间不足，您填写的内容无法保留' : '您填写的内容会保留'
  const question = `${text}${promise}${mustOpen ? '，打开后可以恢复。' : '。是否打开现在的记录？'}`
  const answer = await page.dialog({ title: '提示', text: question, ok: '打开', cancel: !mustOpen && '取消' })
  if (answer === 'ok' || mustOpen) page.replace(addressAsRoute(page.ref.route), colleaguesQuery ?? page.query)
}
