import { isSessionExpired, SAVE_UNCONFIRMED_EVENT, createUserNotifier } from '@/common/script/sessionExpired'
import { askBeforeLeaving } from '@/common/script/askBeforeLeaving'
import { offerToWorkOffline } from '@/common/script/network'
import { NETWORK_ERROR_MESSAGE } from '@/common/script/submit'
import { NO_RESPONSE_TEXT } from '@/core/unconfirmed'
import { addressAsRoute, usePage } from '@/platform/pages'
import type { Page, Query } from '@/platform/types'
import type { Outcome } from './store'
import type { SaveMessages } from './table'
import type { RecordForm } from './useForm'

const SAVED = '保存成功！'
/**
 * Short display time for messages at the bottom of the page, because they cover the button that the user needs next.
 */
export const BRIEF_TOAST = { ms: 1000 } as const

export type Saved = Extract<Outcome, { ok: true }>
type Failure = Extract<Outcome, { ok: false }>
type UserNotifier = ReturnType<typeof createUserNotifier>
export interface FormPageSettings {
  /** Runs when the form is complete, before anything is sent. `false` cancels the save. */
  confirmSave?: () => Promise<boolean>
  /** Returns how many pages to go back after a save. Default: one page. */
  pagesToGoBack?: (saved: Saved) => number
  /** Runs after a save, instead of leaving the page. */
  afterSave?: (saved: Saved) => unknown
  /**
   * Called if a colleague has saved first and the page needs another query to open the colleague's record. Moves the
   * user's input to the draft of that record, and returns the query.
   */
  moveInputToColleaguesRecord?: () => Promise<Query>
}

/**
 * Returns the message for a save that did not succeed. If the record may have arrived, the message does not say that
 * the save failed, except with `failedAlways`.
 */
export function failureText({ message, noResponse }: Failure, messages: SaveMessages = {}): string {
  const failed = messages.failed ?? '保存失败！'
  if (noResponse === 'sent') return (messages.failedAlways ? failed : '') + NO_RESPONSE_TEXT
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
 * Shows why a save did not succeed to a user who no longer sees the form: they left it, or an expired session closes it.
 * Returns `false`, without a message, if the form is still visible.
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

/**
 * Handles the save and exit buttons of a page with one form: saves only once, closes the page after the save (or runs
 * `afterSave`), and asks the user before input is lost.
 */
export function useFormPage(
  form: RecordForm,
  complete: () => boolean,
  { confirmSave, pagesToGoBack = () => 1, afterSave, moveInputToColleaguesRecord }: FormPageSettings = {},
) {
  const page = usePage()
  const { saveMessages } = form
  let saved = false
  /** Whether the record was saved and the page is about to close. A further tap on the button then saves nothing. */
  let finished = false
  // The list that opened this page calls `isSaved`, and reloads after a save on the server.
  page.expose({ isSaved: () => saved && !form.onPhone() })
  page.bus.on('sessionMode', (mode) => void form.switchStore(mode === 'online'))

  /** `isRetry`: the same save continues offline, so `confirmSave` does not run again. */
  async function save(isRetry = false): Promise<void> {
    if (finished) return page.toast(saveMessages.done || SAVED)
    if (form.state.value !== 'ready') return
    const { readOnlyBecause } = form.opened.value
    if (readOnlyBecause) return page.toast(readOnlyBecause)
    // While a save is running, `Savedata` sends nothing and only tells the user to wait.
    if (form.runningSave()) return void (await form.Savedata())
    if (!complete()) return
    if (!isRetry && confirmSave && !(await confirmSave())) return
    const notifyUser = createUserNotifier()
    const wasUnconfirmed = mayHaveArrived()
    const outcome = await form.Savedata()
    if (outcome.ok) await finishSave(outcome, wasUnconfirmed)
    else if (outcome.earlierKeys) await leaveWithMessage(outcome.message, notifyUser)
    else await handleFailure(outcome, notifyUser)
  }

  /** Tells the page that opened this form, and all other pages, that the record is saved. */
  function announceSave(): void {
    saved = true
    if (saveMessages.event) page.bus.emit(saveMessages.event, saveMessages.payload ?? { msg: '页面更新' })
  }

  /** Tells the user that the record is saved, and leaves the page, runs `afterSave`, or keeps the form open. */
  async function finishSave(outcome: Saved, wasUnconfirmed: boolean): Promise<void> {
    // If there is no page to go back to, the form stays open, and the user needs a success message.
    const stays = !afterSave && !page.pageBelow()
    // Also show a success message if an earlier save got no response: the user has read that its outcome is unknown.
    const text = (saveMessages.done ?? (stays || wasUnconfirmed ? SAVED : '')) + (outcome.todo ?? '')
    if (text)
      page.toast(text, {
        at: saveMessages.doneAt,
        icon: saveMessages.withTick && 'success',
        ...(text === SAVED && BRIEF_TOAST),
      })
    announceSave()
    if (afterSave) return void (await afterSave(outcome))
    if (stays && form.appendOnly() !== 'one') return form.appendOnly() ? form.startNextRecord() : form.resumeDraft()
    finished = true
    if (stays) return
    if (saveMessages.leaveAfter) await new Promise((over) => setTimeout(over, saveMessages.leaveAfter))
    page.back(pagesToGoBack(outcome))
  }

  /** Tells the user that an earlier attempt has saved the record, and closes the page: nothing is left to do. */
  async function leaveWithMessage(text: string, notifyUser: UserNotifier): Promise<void> {
    if (!page.ref.alive) return void (await notifyUser(text))
    announceSave()
    await page.dialog({ title: '提示', text, ok: '知道了', cancel: false })
    if (page.pageBelow()) page.back()
  }

  /** Tells the user why the record was not saved, and offers what may help: the current record, or working offline. */
  async function handleFailure(outcome: Failure, notifyUser: UserNotifier): Promise<void> {
    if (outcome.noResponse && !page.ref.alive) page.bus.emit(SAVE_UNCONFIRMED_EVENT)
    // Move the input first, even if the user has left: they find it later in the colleague's record.
    const colleaguesQuery = outcome.outdated && (await moveInputToColleaguesRecord?.())
    if (showFailureAfterLeaving(page, notifyUser, form.nameForMessages(), outcome, saveMessages)) return
    if (outcome.outdated) return offerToReopen(page, outcome.message, colleaguesQuery)
    if (outcome.withoutPrefix) return page.toast(outcome.message, { at: 'centre' })
    if (outcome.noResponse && (await continuesOffline())) return save(true)
    page.toast(failureText(outcome, saveMessages), { at: saveMessages.failedAt ?? 'bottom' })
  }
  /** Whether the form can now be saved on the phone, because the user has agreed to work offline. */
  const continuesOffline = async () =>
    form.canGoOffline && !form.onPhone() && (await offerToWorkOffline()) && (await form.isOnPhoneAfterSwitch())

  /** Whether the server may have the record. Wider than `form.isUnconfirmed`: also true if a save was never sent. */
  const mayHaveArrived = () => form.attempts().length > 0 || form.staysAsDraft()
  page.onUnload(() => void (!finished && mayHaveArrived() && page.bus.emit(SAVE_UNCONFIRMED_EVENT)))
  const leave = askBeforeLeaving(
    () => !finished && form.hasUnsavedInput(),
    form.discardInput,
    form.runningSave,
    form.hasUnsavedPhotos,
  )
  return { save: () => save(), leave }
}
