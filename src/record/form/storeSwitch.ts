/*
 * Switches an open form between its stores for online and offline work when the session goes online or offline. The form
 * keeps its input and its pending files. `useRecordForm.ts` says which changes wait for each other.
 */
import { session } from '@/common/script/session'
import { makeQueue } from '@/platform/queue'
import type { Page } from '@/platform/types'
import { selectStore } from '../store'
import type { Form } from './engine'
import type { FileLists } from './fileLists'
import { correctPromise } from './outcomeMessages'
import type { FormStore, FormStores } from './store'
import type { FormDraft } from './useDraft'

const ONLINE_ONLY_MESSAGE = '此记录只能在联网时保存，已填写的内容会保留'

interface Context {
  page: Page
  /** One store, or a function that returns the store for online or offline work. */
  stores: FormStores
  form: Form
  draft: FormDraft
  fileLists: FileLists
  /** Work that has to end before the store changes, such as photos that are being made smaller. */
  pendingWork: Set<Promise<unknown>>
  /** Called when the messages of the store may have changed. */
  updateMessages(): void
}
/** What a form does when the session goes online or offline. */
type Reaction = 'nothing' | 'load' | 'refreshCopy' | 'keepStore' | 'changeStore' | 'copyAndChangeStore'

export function createStoreSwitch({ page, stores, form, draft, fileLists, pendingWork, updateMessages }: Context) {
  const { state, opened } = form
  const openedOnline = session.mode !== 'offline'
  /** Runs changes of the store and copies to the phone one after the other: two copies would store a record twice. */
  const queueStoreChange = makeQueue()

  /** Keeps the input and the pending files. `false`: the other store can't take over the record. */
  async function continueInStore(nextStore: FormStore): Promise<boolean> {
    await draft.waitForRestore()
    // A photo that the phone is still preparing or copying could not be moved to the other store. The user may add
    // another one meanwhile.
    while (pendingWork.size) await Promise.all(pendingWork)
    const waitingFiles = fileLists.waitingUploads()
    const isOpen = state.value === 'ready'
    if (!isOpen) form.setStore(nextStore)
    // A form whose page was closed keeps its store: no component could take over its files.
    else if (!(await form.reopenInStore(nextStore, () => page.ref.alive))) return false
    updateMessages()
    if (isOpen) await draft.moveToStore(waitingFiles)
    else await draft.load()
    return true
  }
  /**
   * If a new record was started offline with a copy of data from the phone, reads that data again from the server.
   * `false`: the form still has the copy. Don't queue this: a save calls it, and a queued change may wait for the save.
   */
  const refreshCopy = async () => !form.isFromLocalCopy() || continueInStore(form.store())

  /** Decides what to do when the session goes online or offline, and changes nothing itself. */
  function decide(online: boolean): Reaction {
    const isOpen = state.value === 'ready'
    // With a single store there is nothing to switch to. Only read again what did not load, or what was copied from the
    // phone.
    if (typeof stores !== 'function') {
      if (isOpen) return online ? 'refreshCopy' : 'nothing'
      return online || form.store().startsWithCopy ? 'load' : 'nothing'
    }
    if (!isOpen) return 'changeStore'
    const { readOnlyBecause, isNew, staysOnPhone } = opened.value
    // A read-only record is never saved, so it needs no other store.
    if (readOnlyBecause) return 'nothing'
    if (isNew) return 'changeStore'
    // Keep the phone's store for a record that was opened on the phone: it is saved there, and uploaded with the other
    // pending records.
    return staysOnPhone || (online && !openedOnline) ? 'keepStore' : 'copyAndChangeStore'
  }
  /** If the other store can't take over the record, the form keeps its current store and tells the user. */
  async function changeStore(online: boolean, copiesRecord: boolean): Promise<void> {
    const nextStore = selectStore(stores, online)
    const isAvailable = !copiesRecord || !nextStore.copyToPhone || (await nextStore.copyToPhone(opened.value))
    if (!isAvailable || !(await continueInStore(nextStore)))
      page.toast(correctPromise(ONLINE_ONLY_MESSAGE, draft.isStorageFull()), { at: 'bottom' })
  }
  async function switchStoreNow(online: boolean): Promise<void> {
    switch (decide(online)) {
      case 'load':
        return draft.load()
      case 'refreshCopy':
        await refreshCopy()
        return
      case 'keepStore':
        return updateMessages()
      case 'changeStore':
        return changeStore(online, false)
      case 'copyAndChangeStore':
        return changeStore(online, true)
    }
  }

  /**
   * Copies an existing record to the phone, so that the user can open it offline. Call this if the phone goes offline
   * during a save: the form changes its store only after the save, and the phone may close the app before that.
   */
  function copyToPhone(): Promise<unknown> {
    return queueStoreChange(() => {
      const isExisting = state.value === 'ready' && !opened.value.isNew
      return isExisting && !opened.value.onPhone && selectStore(stores, false).copyToPhone?.(opened.value)
    }).catch(() => undefined)
  }

  return {
    copyToPhone,
    refreshCopy,
    /**
     * Switches to the store for online or offline work. Waits for `runningSave`: it still needs the files, and the store
     * that it began with. Later saves wait for this change, so it must not wait for them.
     */
    switchStore(online: boolean, runningSave?: Promise<unknown>): Promise<void> {
      if (!online && runningSave) void copyToPhone()
      return queueStoreChange(async () => {
        await Promise.allSettled([runningSave])
        await switchStoreNow(online)
      })
    },
    /** Resolves when the changes that were requested until now have ended. */
    waitForChanges: () => queueStoreChange(() => {}),
    /** Waits until a change of the store has ended, and returns whether the record is stored on the phone. */
    isOnPhoneAfterSwitch: () => queueStoreChange(() => !!opened.value.onPhone),
  }
}
