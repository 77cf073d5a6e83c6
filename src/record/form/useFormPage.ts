import { watch } from 'vue'
import { LEFT_UNCONFIRMED_FORM_EVENT, createUserNotifier } from '@/common/script/sessionExpired'
import { askBeforeLeaving } from '@/common/script/askBeforeLeaving'
import { offerToWorkOffline } from '@/common/script/network'
import { usePage } from '@/platform/pages'
import type { Query } from '@/platform/types'
import { closeKeyboard } from '@/platform/viewport'
import {
  BRIEF_TOAST,
  failureText,
  offerToReopen,
  showFailureAfterLeaving,
  type Failure,
  type UserNotifier,
} from './outcomeMessages'
import { trackSave } from './runningSaves'
import type { Outcome } from './store'
import type { RecordForm } from './useRecordForm'

const SAVED = '保存成功！'
const NO_INPUT = '{}'
const ALREADY_SAVED = '这条记录已经保存'
/**
 * Storage keys of the drafts of records that were submitted in the last minute, and of which only one can exist, such as
 * an approval. A list that is still reloading offers them again.
 */
const justSubmitted = new Set<string>()
function noteSubmitted(keys: string[]): void {
  for (const key of keys) justSubmitted.add(key)
  setTimeout(() => keys.forEach((key) => justSubmitted.delete(key)), 60_000)
}
const wasJustSubmitted = (keys: string[]) => keys.some((key) => justSubmitted.has(key))

export type Saved = Extract<Outcome, { ok: true }>
export interface FormPageSettings {
  /** Runs when the form is complete, before anything is sent. `false` cancels the save. */
  confirmSave?: () => Promise<boolean>
  /** Returns how many pages to go back after a save. Default: one page. */
  pagesToGoBack?: (saved: Saved) => number
  /** Runs after a save, instead of leaving the page. */
  afterSave?: (saved: Saved) => unknown
  /**
   * Called if a colleague has saved first and the page needs another query to open the colleague's record. Moves the
   * user's input to the draft of that record, and returns the query. `isMoved`: whether the phone had room for that.
   */
  moveInputToColleaguesRecord?: () => Promise<{ query: Query; isMoved: boolean }>
}

/**
 * Handles the save and exit buttons of a page with one form. Saves only once, and asks the user before input is lost.
 * How a save can end:
 * - The record was saved: `finishSave` closes the page, runs `afterSave`, or lets the user continue.
 * - An earlier attempt has already saved the record (`earlierKeys`): `leaveWithMessage` says so, and closes the page.
 * - The record was not saved, or the server sent no response: `handleFailure` says why, and the form stays open.
 *
 * The user may have left before that. In the second and the third case, they then get a notification.
 */
export function useFormPage(
  form: RecordForm,
  complete: () => boolean,
  { confirmSave, pagesToGoBack = () => 1, afterSave, moveInputToColleaguesRecord }: FormPageSettings = {},
) {
  const page = usePage()
  const { saveMessages } = form

  /** Whether nothing is left to save. A further tap on the save button then only shows a message. */
  let isFinished = false
  /**
   * Whether the user can type. 'blocked': a save is running, or `isFinished`. 'reopened': the phone has gone offline
   * during the save, so the user can type on. The save does not include this input.
   */
  let input: 'open' | 'blocked' | 'reopened' = 'open'
  function setInput(next: typeof input): void {
    input = next
    form.isInputBlocked.value = next === 'blocked'
  }
  page.bus.on('sessionMode', (mode) => {
    // Let the user type on if they continue offline during a save: the running request may need another minute. But some
    // records can't be changed after the save.
    if (mode === 'offline' && input === 'blocked' && !isFinished && !form.appendOnly()) setInput('reopened')
    void form.switchStore(mode === 'online')
  })
  // The user may have left during the save and opened the record again: don't let them fill it in a second time.
  watch(form.state, (state) => {
    if (state !== 'ready' || form.appendOnly() !== 'one' || !wasJustSubmitted(form.saveKeys())) return
    isFinished = true
    setInput('blocked')
    // Don't repeat the success message: the user may have taken this record for the next one in the list.
    page.toast(saveMessages.alreadyDone ?? ALREADY_SAVED, { at: saveMessages.doneAt })
    page.back()
  })

  // ---- saving
  /**
   * Saves the form if it is complete. `isRetry`: the same save continues offline, so `confirmSave` does not run again.
   */
  async function save(isRetry = false): Promise<void> {
    if (isFinished) return page.toast(saveMessages.done || SAVED)
    if (form.state.value !== 'ready') return
    const { readOnlyBecause } = form.opened.value
    if (readOnlyBecause) return page.toast(readOnlyBecause)
    // While a save is running, `Savedata` sends nothing and only tells the user to wait.
    if (form.runningSave()) {
      await form.Savedata()
      return
    }
    // Leave the field first, because some rows correct their text only then. On an iPhone, a tapped button takes no focus.
    closeKeyboard()
    if (!complete()) return
    if (!isRetry && confirmSave && !(await confirmSave())) return
    await sendForm()
  }
  const inputText = () => JSON.stringify(form.unsavedFields())
  /** Sends the form, and tells the user how the save has ended. */
  async function sendForm(): Promise<void> {
    const notifyUser = createUserNotifier()
    const wasUnconfirmed = hasUnfinishedSave()
    const inputBefore = inputText()
    // Read the keys now: they contain the id of the user, and another user may have signed in when the save ends.
    const keys = form.saveKeys()
    setInput('blocked')
    try {
      const outcome = await form.Savedata()
      if (form.appendOnly() === 'one' && (outcome.ok || outcome.earlierKeys)) noteSubmitted(keys)
      // If the user has typed on, the page must stay open.
      const hasTypedOn = input === 'reopened' && inputText() !== (outcome.ok ? NO_INPUT : inputBefore)
      if (outcome.ok) await finishSave(outcome, wasUnconfirmed, hasTypedOn)
      else if (outcome.earlierKeys) await leaveWithMessage(outcome.message, notifyUser)
      else await handleFailure(outcome, notifyUser, hasTypedOn)
    } finally {
      // After a failure, the user may already have tapped the save button again.
      setInput(isFinished || form.runningSave() ? 'blocked' : 'open')
    }
  }

  // ---- after a successful save
  const showSuccess = (text: string) =>
    page.toast(text, {
      at: saveMessages.doneAt,
      icon: saveMessages.withTick && 'success',
      ...(text === SAVED && BRIEF_TOAST),
    })
  let isAnnounced = false
  // The list that opened this page calls `isSaved`, and reloads after a save on the server.
  page.expose({ isSaved: () => isAnnounced && !form.onPhone() })
  /** Tells the page that opened this form, and all other pages, that the record is saved. */
  function announceSave(): void {
    isAnnounced = true
    if (saveMessages.event) page.bus.emit(saveMessages.event, saveMessages.payload ?? { msg: '页面更新' })
    // If the user has left during the save, the list has called `isSaved` too early.
    else if (!page.ref.alive) page.bus.emit(LEFT_UNCONFIRMED_FORM_EVENT)
  }

  /** Returns what the page does after a successful save. */
  function nextAfterSave(hasTypedOn: boolean): 'runAfterSave' | 'leave' | 'continueRecord' | 'nextRecord' | 'stay' {
    if (afterSave) return 'runAfterSave'
    // If there is no page to go back to, the form stays open.
    if (page.pageBelow() && !hasTypedOn) return 'leave'
    const appendOnly = form.appendOnly()
    if (!appendOnly) return 'continueRecord'
    return appendOnly === 'many' ? 'nextRecord' : 'stay'
  }
  /** Tells the user that the record is saved, and then does what `nextAfterSave` says. */
  async function finishSave(outcome: Saved, wasUnconfirmed: boolean, hasTypedOn: boolean): Promise<void> {
    const next = nextAfterSave(hasTypedOn)
    // The user needs a success message if the form stays open, or if an earlier save got no response: they have read
    // that its outcome is unknown.
    const mustConfirm = wasUnconfirmed || (next !== 'runAfterSave' && next !== 'leave')
    const text = (saveMessages.done ?? (mustConfirm ? SAVED : '')) + (outcome.todo ?? '')
    if (text) showSuccess(text)
    announceSave()
    switch (next) {
      case 'runAfterSave':
        await afterSave?.(outcome)
        return
      case 'continueRecord':
        return form.resumeDraft()
      case 'nextRecord':
        return form.startNextRecord()
      case 'stay':
        isFinished = true
        return
      case 'leave':
        isFinished = true
        if (saveMessages.leaveAfter) await new Promise((over) => setTimeout(over, saveMessages.leaveAfter))
        page.back(pagesToGoBack(outcome))
    }
  }

  // ---- after a save that did not succeed
  /** Tells the user that an earlier attempt has saved the record, and closes the page: nothing is left to do. */
  async function leaveWithMessage(text: string, notifyUser: UserNotifier): Promise<void> {
    if (!page.ref.alive) return void (await notifyUser(text))
    announceSave()
    await page.dialog({ title: '提示', text, ok: '知道了', cancel: false })
    if (page.pageBelow()) page.back()
  }

  /** Tells the user why the record was not saved, and offers what may help: the current record, or working offline. */
  async function handleFailure(outcome: Failure, notifyUser: UserNotifier, hasTypedOn: boolean): Promise<void> {
    setInput('open')
    if (outcome.noResponse && !page.ref.alive) page.bus.emit(LEFT_UNCONFIRMED_FORM_EVENT)
    // Move the input first, even if the user has left: they find it later in the colleague's record.
    const colleaguesRecord = outcome.outdated ? await moveInputToColleaguesRecord?.() : undefined
    const isStorageFull = colleaguesRecord ? !colleaguesRecord.isMoved : form.isStorageFull()
    const isDeleted = form.table.drafts === 'returned' && !page.ref.alive
    const name = form.nameForMessages()
    if (showFailureAfterLeaving(page, notifyUser, name, outcome, saveMessages, isStorageFull, isDeleted)) return
    if (outcome.outdated) return offerToReopen(page, outcome.message, isStorageFull, colleaguesRecord?.query)
    if (outcome.withoutPrefix) return page.toast(outcome.message, { at: 'centre' })
    if (outcome.noResponse && !hasTypedOn && (await continuesOffline())) return save(true)
    page.toast(failureText(outcome, saveMessages), { at: saveMessages.failedAt ?? 'bottom' })
  }
  /** Whether the form can now be saved on the phone, because the user has agreed to work offline. */
  const continuesOffline = async () =>
    form.canGoOffline && !form.onPhone() && (await offerToWorkOffline()) && (await form.isOnPhoneAfterSwitch())

  // ---- leaving
  /**
   * Whether an earlier save got no response, or could not be sent. `form.isUnconfirmed` does not include the second case.
   */
  const hasUnfinishedSave = () => form.attempts().length > 0 || form.staysAsDraft()
  page.onUnload(() => void (!isFinished && hasUnfinishedSave() && page.bus.emit(LEFT_UNCONFIRMED_FORM_EVENT)))
  const leave = askBeforeLeaving({ ...form, hasUnsavedInput: () => !isFinished && form.hasUnsavedInput() })
  return { save: () => trackSave(page.ref, form.saveKeys(), save(), form.finishForNextPage), leave }
}
