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
  page.bus.on('sessionMode', (mode) => {
    // If the user continues offline during a save, let them type on: the running request may need another minute. But
    // some records can't be changed after the save.
    if (mode === 'offline' && !finished && !form.appendOnly()) form.isInputBlocked.value = false
    void form.switchStore(mode === 'online')
  })
  const inputText = () => JSON.stringify(form.unsavedFields())
  const NO_INPUT = '{}'

  /** `isRetry`: the same save continues offline, so `confirmSave` does not run again. */
  async function save(isRetry = false): Promise<void> {
    if (finished) return page.toast(saveMessages.done || SAVED)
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
    const notifyUser = createUserNotifier()
    const wasUnconfirmed = mayHaveArrived()
    const inputBefore = inputText()
    // Read the keys now: they contain the id of the user, and another user may have signed in when the save ends.
    const keys = form.saveKeys()
    form.isInputBlocked.value = true
    try {
      const outcome = await form.Savedata()
      if (form.appendOnly() === 'one' && (outcome.ok || outcome.earlierKeys)) noteSubmitted(keys)
      // During a save, only the change to offline work unblocks the input. If the user has typed on since, the page must
      // stay open.
      const hasContinuedOffline = !form.isInputBlocked.value
      const hasTypedOn = hasContinuedOffline && inputText() !== (outcome.ok ? NO_INPUT : inputBefore)
      if (outcome.ok) await finishSave(outcome, wasUnconfirmed, hasTypedOn)
      else if (outcome.earlierKeys) await leaveWithMessage(outcome.message, notifyUser)
      else await handleFailure(outcome, notifyUser, hasTypedOn)
    } finally {
      // After a failure, the user may already have tapped the save button again.
      form.isInputBlocked.value = finished || !!form.runningSave()
    }
  }

  const showSuccess = (text: string) =>
    page.toast(text, {
      at: saveMessages.doneAt,
      icon: saveMessages.withTick && 'success',
      ...(text === SAVED && BRIEF_TOAST),
    })
  // The user may have left during the save and opened the record again: don't let them fill it in a second time.
  watch(form.state, (state) => {
    if (state !== 'ready' || form.appendOnly() !== 'one') return
    if (!form.saveKeys().some((key) => justSubmitted.has(key))) return
    finished = form.isInputBlocked.value = true
    // Don't repeat the success message: the user may have taken this record for the next one in the list.
    page.toast(saveMessages.alreadyDone ?? ALREADY_SAVED, { at: saveMessages.doneAt })
    page.back()
  })

  /** Tells the page that opened this form, and all other pages, that the record is saved. */
  function announceSave(): void {
    saved = true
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
        finished = true
        return
      case 'leave':
        finished = true
        if (saveMessages.leaveAfter) await new Promise((over) => setTimeout(over, saveMessages.leaveAfter))
        page.back(pagesToGoBack(outcome))
    }
  }

  /** Tells the user that an earlier attempt has saved the record, and closes the page: nothing is left to do. */
  async function leaveWithMessage(text: string, notifyUser: UserNotifier): Promise<void> {
    if (!page.ref.alive) return void (await notifyUser(text))
    announceSave()
    await page.dialog({ title: '提示', text, ok: '知道了', cancel: false })
    if (page.pageBelow()) page.back()
  }

  /** Tells the user why the record was not saved, and offers what may help: the current record, or working offline. */
  async function handleFailure(outcome: Failure, notifyUser: UserNotifier, hasTypedOn: boolean): Promise<void> {
    form.isInputBlocked.value = false
    if (outcome.noResponse && !page.ref.alive) page.bus.emit(LEFT_UNCONFIRMED_FORM_EVENT)
    // Move the input first, even if the user has left: they find it later in the colleague's record.
    const colleaguesRecord = outcome.outdated ? await moveInputToColleaguesRecord?.() : undefined
    const isStorageFull = colleaguesRecord ? !colleaguesRecord.isMoved : form.isStorageFull()
    const isDeleted = form.table.drafts === 'returned' && !page.ref.alive
    const failure = [form.nameForMessages(), outcome, saveMessages, isStorageFull, isDeleted] as const
    if (showFailureAfterLeaving(page, notifyUser, ...failure)) return
    if (outcome.outdated) return offerToReopen(page, outcome.message, isStorageFull, colleaguesRecord?.query)
    if (outcome.withoutPrefix) return page.toast(outcome.message, { at: 'centre' })
    if (outcome.noResponse && !hasTypedOn && (await continuesOffline())) return save(true)
    page.toast(failureText(outcome, saveMessages), { at: saveMessages.failedAt ?? 'bottom' })
  }
  /** Whether the form can now be saved on the phone, because the user has agreed to work offline. */
  const continuesOffline = async () =>
    form.canGoOffline && !form.onPhone() && (await offerToWorkOffline()) && (await form.isOnPhoneAfterSwitch())

  /**
   * Whether an earlier save may have stored the record, or failed before it could send the record. `form.isUnconfirmed`
   * does not include the second case.
   */
  const mayHaveArrived = () => form.attempts().length > 0 || form.staysAsDraft()
  page.onUnload(() => void (!finished && mayHaveArrived() && page.bus.emit(LEFT_UNCONFIRMED_FORM_EVENT)))
  const leave = askBeforeLeaving({ ...form, hasUnsavedInput: () => !finished && form.hasUnsavedInput() })
  return { save: () => trackSave(page.ref, form.saveKeys(), save(), form.finishForNextPage), leave }
}
