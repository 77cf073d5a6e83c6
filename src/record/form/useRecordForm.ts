/*
 * The form as components use it: the engine, its draft, the files of the record, and the save. For an overview of these
 * parts, see engine.ts.
 *
 * Who waits for whom? `runningSaves.ts` tracks the saves of other pages. `pendingWork` are photos that are not ready.
 * Changes of the store, and copies to the phone, begin when the phone goes online or offline (`storeSwitch.ts`).
 *
 * | what waits            | other pages' saves | own save | earlier changes, copies | drafts          | `pendingWork` |
 * | --------------------- | ------------------ | -------- | ----------------------- | --------------- | ------------- |
 * | a record that opens   | yes                | -        | -                       | -               | -             |
 * | a save                | -                  | -        | yes                     | found, restored | yes           |
 * | a change of the store | -                  | yes      | yes                     | restored        | yes           |
 * | a copy to the phone   | -                  | -        | yes                     | -               | -             |
 */
import { computed, inject, nextTick, onBeforeUnmount, provide, reactive, ref, type InjectionKey, type Ref } from 'vue'
import { LOCAL_READ_FAILED_MESSAGE } from '@/common/script/db/db'
import { isSessionExpired, signedInUserId } from '@/common/script/sessionExpired'
import { session } from '@/common/script/session'
import { FIELD_PROBLEMS_INJECTION_KEY, INPUT_WARNINGS_INJECTION_KEY } from '@/components/form/fields'
import { bus } from '@/platform/bus'
import { usePage } from '@/platform/pages'
import type { Row } from '@/platform/types'
import { reloadObstacles } from '@/platform/update'
import { selectStore } from '../store'
import { createForm, type Form } from './engine'
import { createFileLists } from './fileLists'
import type { FormOptions } from './formRecord'
import { correctPromise } from './outcomeMessages'
import { createPhotoFields } from './photoFields'
import { draftTimeText } from './restoreQuestion'
import { refusedOutcome, stoppedOutcome, notSentOutcome, type FormStores, type Outcome, type SaveMethod } from './store'
import { createStoreSwitch } from './storeSwitch'
import { recordName, type FormTable, type SaveMessages } from './table'
import { useDraft, type DraftOptions } from './useDraft'

const FORM: InjectionKey<RecordForm> = Symbol('form')
/** For the component of a row: returns the form that contains the row. */
export const useContainingForm = () => inject(FORM)!

const INPUT_BLOCK: InjectionKey<Ref<boolean>> = Symbol('input block')
/**
 * For a page that saves several forms together: returns a ref that replaces `isInputBlocked` of all its forms, including
 * those that load later.
 */
export function provideInputBlock(): Ref<boolean> {
  const isInputBlocked = ref(false)
  provide(INPUT_BLOCK, isInputBlocked)
  return isInputBlocked
}

export const NEEDS_NETWORK_MESSAGE = '没有网络时不能提交，已填写的内容会保留。恢复在线后再提交。'
const NOT_OPEN_MESSAGE = '内容没有加载完成，请重试'
const SECOND_RECORD_QUESTION = {
  title: '提示',
  text: '上次提交的内容其实已经保存，不能再修改。要把现在的内容作为新的一条提交吗？',
  ok: '再提交一条',
  cancel: '取消',
}

export interface RecordFormOptions extends FormOptions, DraftOptions {}

/**
 * Creates a form for the current component. `stores`: one store, or a function that returns the store for online or
 * offline work. If it is a function, the form switches to the other store when the phone goes online or offline.
 */
export function useRecordForm(
  table: FormTable,
  stores: FormStores,
  { draftKeys, onPhoneFilesChanged, ...options }: RecordFormOptions = {},
) {
  const page = usePage()
  const isOnline = () => session.mode !== 'offline'
  const form: Form = createForm(table, selectStore(stores, isOnline()), options)
  const { record, state, opened } = form
  // Components get no `save`: it skips drafts and photos. They call `Savedata`.
  const { save: saveRecord, store, ...formWithoutSave } = form
  /** Whether the form can't be saved now, because the phone is offline and the form has only an online store. */
  const needsNetwork = computed(() => !isOnline() && typeof stores !== 'function' && !form.isLocked())
  /** The page keeps this object, so its content is replaced. */
  const saveMessages = reactive<SaveMessages>({})
  function updateMessages() {
    for (const word in saveMessages) delete saveMessages[word as keyof SaveMessages]
    const messages = store().saveMessages?.(!!opened.value.isNew) ?? table.saveMessages
    Object.assign(saveMessages, { busy: '保存中...' }, messages)
  }
  updateMessages()
  /** Whether the form reads the record from the phone, and stores its files there. */
  const onPhone = () => !!opened.value.onPhone
  const fileLists = createFileLists()
  const photoFields = createPhotoFields(table, record)
  const draft = useDraft(
    { page, table, form, fileLists, photoFields, store, onPhone, onLoaded: updateMessages },
    { draftKeys, onPhoneFilesChanged },
  )
  let runningSave: Promise<Outcome> | undefined
  /** Work that a save has to wait for, such as photos that are being made smaller. */
  const pendingWork = new Set<Promise<unknown>>()

  // ---- unsaved input
  /*
   * | what the user has done              | `hasUnsavedInput` | `staysAsDraft` | `wouldReloadLoseInput` | `isSaved` |
   * | ----------------------------------- | ----------------- | -------------- | ---------------------- | --------- |
   * | typed                               | yes               | -              | -                      | -         |
   * | typed, but the phone can't store it | yes               | -              | yes                    | -         |
   * | typed, and a save got no response   | -                 | yes            | -                      | -         |
   * | deferred the save (`deferSave`)     | -                 | -              | -                      | -         |
   * | saved                               | -                 | -              | -                      | yes       |
   */
  const hasChangedFields = () => Object.keys(form.unsavedFields()).length > 0
  /** Whether the last save got no response, or was impossible offline. */
  let hadNoResponse = false
  /** Whether the form passes its record to another page. Such a form has no draft, so leaving it discards the input. */
  const returnsRecord = table.drafts === 'returned'
  /**
   * Whether the input stays as a draft when the user leaves, because a save got no response or was impossible offline.
   * On a full phone the draft can't be stored.
   */
  const staysAsDraft = () =>
    !returnsRecord && draft.isStoringInput() && !draft.isStorageFull() && (hadNoResponse || form.isUnconfirmed())
  /** Whether files wait for the save of their record. An existing record on the phone already has its photos. */
  function hasWaitingFiles(): boolean {
    if (onPhone() && !opened.value.isNew) return false
    return fileLists.waitingCount() > 0 || pendingWork.size > 0
  }
  /** Whether leaving the form would lose input. */
  function hasUnsavedInput(): boolean {
    if (!draft.isStoringInput() && !draft.isOpening()) return false
    if (staysAsDraft()) return false
    if (draft.hasDeferredSave()) return draft.hasInputSinceDeferredSave()
    return hasChangedFields() || hasWaitingFiles()
  }
  /** Whether leaving the form would lose photos. */
  const hasUnsavedPhotos = () =>
    pendingWork.size > 0 || draft.hasPhotosSinceDeferredSave() || photoFields.hasPhotos(form.unsavedFields())
  /** Whether a reload of the app would lose input: the phone has not stored it yet, or has no room for it. */
  const wouldReloadLoseInput = () =>
    pendingWork.size > 0 || ((draft.isOpening() || draft.isStorageFull()) && hasUnsavedInput())
  reloadObstacles.add(wouldReloadLoseInput)
  onBeforeUnmount(() => reloadObstacles.delete(wouldReloadLoseInput))

  // ---- the phone goes online or offline while the form is open
  const storeSwitch = createStoreSwitch({ page, stores, form, draft, fileLists, pendingWork, updateMessages })
  const { copyToPhone, refreshCopy, isOnPhoneAfterSwitch } = storeSwitch
  /**
   * An open page copies its record itself when the phone goes offline. After the user has left, the save calls this:
   * the phone may close the app before the save ends.
   */
  async function copyAfterLeaving(): Promise<void> {
    if (!page.ref.alive) await copyToPhone()
  }

  // ---- saving
  /** Whether the rows accept no input, because the running save would not include it. The page with the form sets this. */
  const isInputBlocked = inject(INPUT_BLOCK, () => ref(false), true)
  const userIdAtOpening = signedInUserId()
  /** Resolves when the phone has stored which files of the latest save wait for their upload. */
  let storingFiles: Promise<unknown> | undefined
  /** Whether this form has ever saved a record. */
  let wasSaved = false
  /** Whether the form was saved and nothing has changed since. */
  const isSaved = () => wasSaved && !hasChangedFields() && (onPhone() || !fileLists.waitingCount())

  async function runSave(wrapStore?: (own: SaveMethod) => SaveMethod): Promise<Outcome> {
    const outcome = (await waitAndCheck()) ?? (await send(wrapStore))
    // With `earlierKeys` the save has failed, but an earlier attempt has created the record. Handle the files and the
    // draft as after a successful save.
    if (outcome.ok) await finishSavedRecord(outcome.keys, outcome.record)
    else if (outcome.earlierKeys) await finishSavedRecord(outcome.earlierKeys)
    return correctIfSessionExpired(outcome)
  }
  /** Waits for everything that belongs to the save. Returns why the record can't be sent. `undefined`: send it. */
  async function waitAndCheck(): Promise<Outcome | undefined> {
    // Wait only for changes of the store that were requested before this save: a later change waits for the save, and
    // the two would wait for each other forever.
    const earlierStoreChanges = storeSwitch.waitForChanges()
    // Check restored input, too: the user may have stopped in the middle of a field. If there are problems already, the
    // caller saves in spite of them.
    const mustCheckAgain = draft.isOpening() && !form.findInputProblem()
    // Wait for the record key: a host page may set it just before it saves.
    await nextTick()
    await draft.waitForDrafts()
    await earlierStoreChanges
    // The record may be loading again. If the page was left too early, `writeDraft` keeps the input.
    if (state.value !== 'ready' || draft.wasLeftTooEarly()) {
      await draft.writeDraft()
      return refusedOutcome(NOT_OPEN_MESSAGE)
    }
    const problem = mustCheckAgain && form.findInputProblem()
    if (problem) {
      form.showProblems(problem)
      return stoppedOutcome(problem.message)
    }
    if (needsNetwork.value) return stoppedOutcome(NEEDS_NETWORK_MESSAGE)
    if (!(await refreshCopy())) return notSentOutcome
    if (!(await draft.showUnreadPhotos())) return stoppedOutcome(`${LOCAL_READ_FAILED_MESSAGE}，请稍后重试`)
    if ((await Promise.all(pendingWork)).some((result) => !result)) return stoppedOutcome('上传失败！')
    return undefined
  }
  /**
   * Asks the user whether a record that was started on an earlier day gets today's date. `undefined`: the user has not
   * answered.
   */
  async function askIsOfToday(startedAt: string): Promise<boolean | undefined> {
    const day = draftTimeText(startedAt).split(' ')[0]
    const answer = await page.sheet(['今天的', `${day}的`], `这条记录是${day}开始填写的，是哪天的记录？`)
    return answer === undefined ? undefined : answer === 0
  }
  function send(wrapStore?: (own: SaveMethod) => SaveMethod): Promise<Outcome> {
    // Use the store as it is now: `waitAndCheck` may have waited for a change of the store.
    const formStore = store()
    const saveMethod = wrapStore?.(formStore) ?? formStore
    const onlyForThisUser: SaveMethod = {
      ...saveMethod,
      // If another user has signed in since the form was opened, the record would be stored under their name.
      save: async (...args) => (signedInUserId() === userIdAtOpening ? saveMethod.save(...args) : notSentOutcome),
    }
    return saveRecord({
      saveMethod: formStore.photoTarget ? photoFields.withoutPhotos(onlyForThisUser) : onlyForThisUser,
      storeProgress: draft.writeDraft,
      confirmSecondRecord: async () => (await page.dialog(SECOND_RECORD_QUESTION)) === 'ok',
      askIsOfToday,
      fileNames: () => [...fileLists.uploadNames(), ...photoFields.paths()],
      onSeparated(earlierKey, names) {
        fileLists.assignEarlierFiles(earlierKey, names)
        return photoFields.uploadEarlierPhotos(store().photoTarget, earlierKey, names)
      },
    })
  }
  /** Passes the files to the saved record, and deletes the draft. `saved`: fields as the store has saved them. */
  async function finishSavedRecord(recordKeys: string[], saved?: Row): Promise<void> {
    await photoFields.upload(store().photoTarget, recordKeys[0])
    store().onSaved?.()
    wasSaved = true
    // Assign the files to their record before the draft is deleted, because the draft contains them. Don't await
    // anything in between: `assign` soon empties the list of these files, and `finishDraft` still needs it.
    storingFiles = fileLists.assign(recordKeys, { ...record, ...saved })
    // Keep the input if the form passes its record to another page: the user may return to correct it.
    if (returnsRecord) return
    // Don't wait for the draft to be deleted: `finishDraft` stops storing input at once.
    void draft.finishDraft()
    // If the user has continued offline during the save, they may be typing on.
    if (!isInputBlocked.value) draft.resumeDraft()
  }
  /**
   * Corrects the outcome of a save if the session has expired: the server has refused the last request, but earlier
   * requests may have arrived.
   */
  async function correctIfSessionExpired(outcome: Outcome): Promise<Outcome> {
    if (outcome.ok || !outcome.noResponse || !isSessionExpired()) return outcome
    if (outcome.noResponse === 'sent') form.markLastAttemptRefused()
    await draft.writeDraft()
    return { ...outcome, noResponse: form.isUnconfirmed() ? 'sent' : 'unsent' }
  }
  /** Saves the form. `wrapStore` wraps the form's own store, for a page that saves several records together. */
  async function Savedata(wrapStore?: (own: SaveMethod) => SaveMethod): Promise<Outcome> {
    if (runningSave) {
      if (saveMessages.again) page.toast(saveMessages.again)
      return refusedOutcome()
    }
    if (state.value !== 'ready') return refusedOutcome()
    const hideBusyMessage = saveMessages.busy ? page.loading(saveMessages.busy) : () => {}
    const stopListening = bus.on('sessionMode', (mode) => mode === 'offline' && void copyAfterLeaving())
    try {
      const outcome = await (runningSave = runSave(wrapStore))
      hadNoResponse = !outcome.ok && (!!outcome.noResponse || needsNetwork.value)
      return outcome.ok ? outcome : { ...outcome, message: correctPromise(outcome.message, draft.isStorageFull()) }
    } finally {
      runningSave = undefined
      stopListening()
      hideBusyMessage()
    }
  }

  const recordForm = {
    ...formWithoutSave,
    // Keep this after `formWithoutSave`: the draft's `load` replaces that of the engine.
    ...draft,
    /** Returns the name of the record for messages. */
    nameForMessages: () => recordName(table, record) || '刚才填写的内容',
    ...{ saveMessages, needsNetwork, isInputBlocked, onPhone, copyToPhone, refreshCopy, isOnPhoneAfterSwitch },
    ...{ Savedata, hasUnsavedInput, hasUnsavedPhotos, staysAsDraft, isSaved },
    /** Whether the form can be saved on the phone when the phone goes offline. */
    canGoOffline: typeof stores === 'function',
    /** Call this when the session goes online or offline. */
    switchStore: (online: boolean) => storeSwitch.switchStore(online, runningSave),
    /**
     * Set if a saved record can't be changed any more. 'many': the user can send further records. 'one': only one such
     * record can exist.
     */
    appendOnly: () => store().appendOnly,
    /** Returns the save that is running. `undefined`: no save is running. */
    runningSave: () => runningSave,
    /**
     * Call this after a save. Resolves with the record when another page can open it: later input is in the draft, and
     * if the network is lost, the record is on the phone. The files may still be on their way: the other page shows
     * them. `isNetworkLost`: the save got no response.
     */
    async finishForNextPage(isNetworkLost = hadNoResponse): Promise<Row | undefined> {
      // The user may have continued offline during the save, and typed on.
      await draft.writeDraft()
      await storingFiles
      if (isNetworkLost || !isOnline()) await copyAfterLeaving()
      return opened.value.isNew ? undefined : opened.value.record
    },
    /**
     * Makes a save wait for `work`, which adds something to the record. If `work` resolves to `undefined` or `false`,
     * the work has failed, and the save is stopped.
     */
    addPendingWork(work: Promise<unknown>) {
      pendingWork.add(work)
      void work.finally(() => pendingWork.delete(work))
    },
    waitForPendingWork: () => Promise.all(pendingWork),
    /** Registers a list of files. The component that shows the list calls this. */
    registerFileList: fileLists.register,
  }
  provide(FORM, recordForm)
  provide(INPUT_WARNINGS_INJECTION_KEY, form.inputWarnings)
  provide(FIELD_PROBLEMS_INJECTION_KEY, form.fieldProblems)
  return recordForm
}
export type RecordForm = ReturnType<typeof useRecordForm>
