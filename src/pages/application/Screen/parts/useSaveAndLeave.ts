/*
 * The buttons of a patrol: saves its forms together, and leaves the page. For a page with one form, `useFormPage` does
 * this. `patrolSaveSteps.ts` has the steps of a save. The page is always in one of these phases:
 *
 * | phase        | what runs                                | input    | next phase                                       |
 * | ------------ | ---------------------------------------- | -------- | ------------------------------------------------ |
 * | 'editing'    | nothing, or `prepareAndCheck`            | accepted | 'saving' after "保存", 'submitting' after "提交" |
 * | 'saving'     | `savePreparedForms`                      | blocked  | 'closing', or 'typingOn' as below                |
 * | 'typingOn'   | `savePreparedForms`                      | accepted | 'closing', or 'editing' if there is new input    |
 * | 'submitting' | `savePreparedForms`                      | blocked  | 'closing'                                        |
 * | 'closing'    | `deleteDrafts` or `deferDrafts`, `leave` | blocked  | none: the page closes                            |
 *
 * - If a step fails, 'editing' begins again.
 * - If the user goes online or offline, the forms change their stores at once, and a running `prepareAndCheck` begins
 *   again. But while `saveOfForms` runs, the forms wait for its end, and 'saving' becomes 'typingOn'.
 * - If the user leaves the page, `wholeSave` continues, and the next page with this patrol waits for it (`trackSave`).
 */
import { computed, watchEffect } from 'vue'
import { askBeforeLeaving } from '@/common/script/askBeforeLeaving'
import { offerToWorkOffline } from '@/common/script/network'
import { LEFT_UNCONFIRMED_FORM_EVENT, createUserNotifier } from '@/common/script/sessionExpired'
import { useSubmit } from '@/common/script/submit'
import { PATROLS_PLACE } from '@/core/review'
import { SAVED_ON_PHONE_MESSAGE } from '@/hazard/offline/saveOnPhone'
import { UNSAVED_INPUT_MESSAGE } from '@/hazard/review/unsavedPatrolInput'
import { usePage } from '@/platform/pages'
import { closeKeyboard } from '@/platform/viewport'
import type { Failure } from '@/record/form/outcomeMessages'
import { BRIEF_TOAST, failureText, offerToReopen, showFailureAfterLeaving } from '@/record/form/outcomeMessages'
import { hasAskedToRestore } from '@/record/form/restoreQuestion'
import { pointKey, trackSave } from '@/record/form/runningSaves'
import { stoppedOutcome, type Outcome } from '@/record/form/store'
import { discardStoredDraft } from '@/record/form/storedDrafts'
import { provideInputBlock } from '@/record/form/useRecordForm'
import { deferDrafts, deleteDrafts, prepareSave, savePreparedForms, type PreparedSave } from './patrolSaveSteps'
import type { OpenPatrol } from './useOpenPatrol'
import type { PatrolTabs } from './usePatrolTabs'

/** A new point can't be saved offline: the phone stores a patrol under its task, and a new point has no task yet. */
export const NEW_POINT_NEEDS_NETWORK = '新增的隐患点需要联网才能保存。没有网络时，请在“地灾数据采集”中登记。'
const FINISH_AFTER_UPLOAD = `上传后请在${PATROLS_PLACE}中编辑这条任务，补全后提交。`
/** Message if only the record is on the server, such as for a user who went offline after its save. */
const RECORD_ON_SERVER = `巡查记录已保存到服务器，其余内容会保留。有网络后请在${PATROLS_PLACE}中编辑这条任务，补全后提交。`
const PHONE_FULL = '手机存储空间不足，申请表还没有保存。请清理空间后再点“保存”。'

type Phase = 'editing' | 'saving' | 'typingOn' | 'submitting' | 'closing'

export function useSaveAndLeave(patrol: OpenPatrol, patrolTabs: PatrolTabs) {
  const page = usePage()
  const { forms } = patrolTabs
  const { query, addsPoint, draftKey, worksOnline, isReadOnly, progressTracker, findOwnDrafts } = patrol
  const needsNetwork = computed(() => addsPoint && !worksOnline.value)
  /** Whether the phone has no room for the input of a form. */
  const isStorageFull = () => forms().some((form) => form.isStorageFull())

  // ---- phases
  const isInputBlocked = provideInputBlock()
  let phase: Phase = 'editing'
  /** Only this function changes the phase. */
  function enterPhase(next: Phase): void {
    phase = next
    isInputBlocked.value = next !== 'editing' && next !== 'typingOn'
    // Forms that were saved store no more input. Let them store it again as soon as the user can type.
    if (!isInputBlocked.value) for (const form of forms()) form.resumeDraft()
  }
  /** The running save of the forms, without the checks and questions before it. */
  let saveOfForms: Promise<Outcome> | undefined
  /** Resolves when all forms have changed their stores, or failed to. Each change replaces this promise. */
  let latestStoreChange: Promise<unknown> | undefined
  page.bus.on('sessionMode', (mode) => {
    // Such a patrol stays on the phone until its upload.
    if (patrol.isPendingUpload.value) return
    const changeStores = () => Promise.allSettled(forms().map((form) => form.switchStore(mode === 'online')))
    if (!saveOfForms) {
      latestStoreChange = changeStores()
      return
    }
    // During a save no form changes its store: otherwise one part of the patrol would be saved on the server, and
    // another part on the phone. But copy the records at once: the phone may close the app before the save ends.
    latestStoreChange = saveOfForms.then(changeStores, changeStores)
    if (mode === 'offline') for (const form of forms()) void form.copyToPhone()
    // Let the user type on: the request may need another minute. But a submitted patrol can't be changed.
    if (phase === 'saving') enterPhase('typingOn')
  })

  // ---- save
  /** Whether the record needs an upload, because this save or an earlier one on this page stores it on the phone. */
  let needsUpload = false
  /** Whether the last save that failed got no response. The phone then keeps the drafts of all forms. */
  let lastFailureHadNoResponse = false

  async function saveInSteps(wantsSubmit: boolean): Promise<void> {
    const save = await prepareAndCheck(wantsSubmit)
    if (!save) return
    needsUpload ||= save.savesRecordOnPhone
    enterPhase(wantsSubmit ? 'submitting' : 'saving')
    saveOfForms = saveFormsAndEndDrafts(save).finally(page.loading(wantsSubmit ? '提交中...' : '保存中...'))
    const outcome = await saveOfForms.finally(() => (saveOfForms = undefined))
    if (outcome.ok && phase === 'closing') return leave(successText(save, outcome.todo))
    // The next phase begins first: `handleFailure` may take the user offline, and begin the save again.
    enterPhase('editing')
    return outcome.ok ? showMessage(successText(save)) : handleFailure(outcome, wantsSubmit)
  }

  /** Saves the forms. Then begins the phase 'closing' and ends the drafts, unless the page has to stay open. */
  async function saveFormsAndEndDrafts(save: PreparedSave): Promise<Outcome> {
    const savedForms = [save.recordForm, save.declarationForm, save.surveyForm]
    // For example, the user has declared a change, and then chosen another result.
    const formsNoLongerWanted = forms().filter((form) => !savedForms.includes(form) && form.hasUnsavedInput())
    const outcome = await savePreparedForms(patrol, save)
    if (!outcome.ok) return outcome
    // If the user has continued during the save, and added input or photos, the page stays open with them. Forms that
    // were not saved count only if their drafts would be deleted.
    const formsToCheck = save.savesAllOnServer
      ? forms().filter((form) => !formsNoLongerWanted.includes(form))
      : savedForms
    if (phase === 'typingOn' && formsToCheck.some((form) => form?.hasUnsavedInput())) return outcome
    enterPhase('closing')
    if (save.savesAllOnServer) await deleteDrafts(patrol, patrolTabs)
    // Keep the page open if the phone is full: the input would be lost with the page.
    else if (!(await deferDrafts(patrolTabs, save))) return stoppedOutcome(PHONE_FULL)
    return outcome
  }

  /**
   * Prepares the save, and begins again if it depends on something that has changed meanwhile. `undefined`: the save is
   * not possible, because a new point needs the network.
   */
  async function prepareUntilUnchanged(wantsSubmit: boolean): Promise<PreparedSave | undefined> {
    for (;;) {
      await latestStoreChange
      // `prepareSave` needs the answer. This asks the server again only if an earlier question got no response.
      if (query.DECLAREGUID && worksOnline.value) await patrol.checkWhetherNewPoint()
      // Wait until all forms have restored their drafts, so that the save includes this input.
      await Promise.all(forms().map((form) => form.waitForDrafts()))
      // The user may have gone online or offline meanwhile.
      const awaitedStoreChange = latestStoreChange
      await awaitedStoreChange
      if (needsNetwork.value) return undefined
      // Leave the field first, because some rows correct their text only then. On an iPhone, a tapped button takes no
      // focus.
      if (page.ref.alive) closeKeyboard()
      const save = await prepareSave(patrol, patrolTabs, wantsSubmit)
      // With other stores or another result, the save may include other forms.
      const hasSameStores = latestStoreChange === awaitedStoreChange
      const hasSameResult = save.result === String(save.recordForm?.record.ISYHDCHANGE ?? '')
      if (hasSameStores && hasSameResult) return save
    }
  }

  /** Returns `undefined` if the patrol can't be saved now. The user has then read why. */
  async function prepareAndCheck(wantsSubmit: boolean): Promise<PreparedSave | undefined> {
    const save = await prepareUntilUnchanged(wantsSubmit)
    if (!save) return showWhyStopped(NEW_POINT_NEEDS_NETWORK)
    // The survey form still shows the local copy if the server did not respond, if the phone was too full to store the
    // input for the switch to the server, or if the page was closed before. Don't submit the patrol then: its approval
    // would not see this input.
    const leavesSurveyOnPhone = save.toServer && !save.savesAllOnServer
    if (leavesSurveyOnPhone && (wantsSubmit || !page.ref.alive)) return showWhyStopped(UNSAVED_INPUT_MESSAGE)
    const incompleteForm = patrolTabs.findIncompleteForm(save.requiredForms)
    if (!incompleteForm) return save
    if (page.ref.alive) await patrolTabs.showWhatIsMissing(incompleteForm, save.requiredForms)
    // On an open page, the user has read what is missing.
    return page.ref.alive ? undefined : showWhyStopped('')
  }

  async function handleFailure(outcome: Failure, wantsSubmit: boolean): Promise<void> {
    lastFailureHadNoResponse = !!outcome.noResponse
    // Even if the server has refused a part, it may have stored the parts before it, such as a new point.
    if (!page.ref.alive) page.bus.emit(LEFT_UNCONFIRMED_FORM_EVENT)
    if (showAfterLeaving(outcome, wantsSubmit ? { failed: '提交失败！' } : {})) return
    if (outcome.outdated) return offerToReopen(page, outcome.message, isStorageFull())
    if (outcome.noResponse && worksOnline.value && !addsPoint && (await offerToWorkOffline())) {
      // The user has just gone offline. Prepare the save again: offline it includes other forms.
      return saveInSteps(wantsSubmit)
    }
    showMessage(failureText(outcome, { failed: '' }))
  }

  // ---- messages
  const showMessage = (text: string) => page.toast(text, { at: 'bottom' })
  const notifyUser = createUserNotifier()
  /** Shows a failure to a user who has left the page. Returns `false` if the page is still visible. */
  const showAfterLeaving = (outcome: Failure, messages = {}) =>
    showFailureAfterLeaving(page, notifyUser, `${patrol.pointName()}的巡查`, outcome, messages, isStorageFull())
  /** Tells the user why nothing is sent, even after they have left: they have read that the save continues. */
  async function showWhyStopped(text: string): Promise<undefined> {
    // Store the input first: only then it is known whether the phone has room for it.
    await Promise.all(forms().map((form) => form.writeDraft()))
    if (!showAfterLeaving({ ok: false, message: text })) showMessage(text)
  }
  function successText({ savesAllOnServer, submitsNow, needsFinishAfterUpload }: PreparedSave, todo = ''): string {
    if (savesAllOnServer) {
      if (submitsNow) return `提交成功！${todo}`
      return (addsPoint ? '新增成功！' : '保存成功！') + todo
    }
    if (!needsUpload) return RECORD_ON_SERVER
    return needsFinishAfterUpload ? SAVED_ON_PHONE_MESSAGE + FINISH_AFTER_UPLOAD : SAVED_ON_PHONE_MESSAGE
  }
  function leave(text: string): void {
    page.bus.emit('disasterAddSuccess', true)
    page.toast(text, { at: 'bottom', ...(text === '保存成功！' && BRIEF_TOAST) })
    // For a new point, also close the page on which the user chose its kind.
    page.back(addsPoint ? 2 : 1)
  }

  // ---- the buttons
  const { busy, submit } = useSubmit()
  /** The whole save since the user's tap, with its checks and questions. */
  let wholeSave: Promise<void> | undefined
  async function runSave(wantsSubmit: boolean): Promise<void> {
    if (phase === 'closing') return
    const keys = [draftKey, ...forms().map(({ record }) => pointKey(record.UNIFIEDCODE))]
    wholeSave = trackSave(page.ref, keys, saveInSteps(wantsSubmit), async () => {
      const [patrolRecord] = await Promise.all(forms().map((form) => form.finishForNextPage(lastFailureHadNoResponse)))
      return patrolRecord
    })
    try {
      await wholeSave
    } catch (error) {
      // Whatever the phase is, let the user save again.
      enterPhase('editing')
      throw error
    } finally {
      wholeSave = undefined
    }
  }
  const saveData = (wantsSubmit: boolean) =>
    submit(() => runSave(wantsSubmit), wantsSubmit ? '正在提交，请稍候' : '正在保存，请稍候')
  /** Whether the phone keeps the drafts when the user leaves the page. */
  const staysAsDraft = () =>
    phase !== 'closing' && !isStorageFull() && (lastFailureHadNoResponse || forms().some((form) => form.staysAsDraft()))
  const hasUnsavedInput = () =>
    phase !== 'closing' && !isReadOnly.value && !staysAsDraft() && forms().some((form) => form.hasUnsavedInput())
  const cancelData = askBeforeLeaving({
    hasUnsavedInput,
    async discardInput() {
      // Keep stored input that the user can't have seen: of tabs that have not loaded, and of hidden tabs if the app
      // has not asked about drafts. Otherwise the drafts of hidden tabs are input that the user no longer wants.
      const mayHaveUnseen = patrolTabs.lacksForm() || !hasAskedToRestore(page)
      await Promise.all(forms().map((form) => form.discardInput()))
      const drafts = (await findOwnDrafts()).filter((stored) => !mayHaveUnseen || !patrol.isUnseen(stored))
      await Promise.all(drafts.map(discardStoredDraft))
      // A draft that stays still needs the progress of the new point: its other parts may be on the server.
      if (addsPoint && !(await findOwnDrafts()).length) await progressTracker.remove()
    },
    runningSave: () => wholeSave,
    hasUnsavedPhotos: () => forms().some((form) => form.hasUnsavedPhotos()),
  })
  page.onUnload(() => {
    if (staysAsDraft()) page.bus.emit(LEFT_UNCONFIRMED_FORM_EVENT)
  })

  const canSubmit = () => patrol.isReady.value && worksOnline.value && !isReadOnly.value && !patrol.hasFixedResult.value
  watchEffect(() => page.setButtons(canSubmit() ? ['提交'] : []))
  page.onTitleButton(async () => {
    if ((await page.dialog({ title: '提交', text: '是否提交巡排查数据？' })) === 'ok') await saveData(true)
  })
  return { needsNetwork, busy, saveData, cancelData, hasUnsavedInput }
}
