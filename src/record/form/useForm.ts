/* The form as components use it: the engine, its draft, the files of the record, and the save. */
import { computed, inject, nextTick, provide, reactive, type InjectionKey } from 'vue'
import { isSessionExpired } from '@/common/script/sessionExpired'
import { session } from '@/common/script/session'
import { INPUT_WARNINGS } from '@/components/form/fields'
import { usePage } from '@/platform/pages'
import { selectStore } from '../store'
import { draftTimeText } from './draft'
import { createForm, type Form } from './engine'
import { filesOf, type RecordFiles } from './files'
import type { FormOptions } from './formRecord'
import { refused, stopped, notSent, type FormStores, type FormStore, type Outcome, type SaveMethod } from './store'
import { recordName, type FormTable, type SaveMessages } from './table'
import { useDraft } from './useDraft'

const FORM: InjectionKey<RecordForm> = Symbol('form')
/** For a row component: the form around it. */
export const useForm = () => inject(FORM)!

export const NEEDS_NETWORK_MESSAGE = '没有网络时不能提交，已填写的内容会保留。恢复在线后再提交。'
const ONLINE_ONLY = '此记录只能在联网时保存，已填写的内容会保留'
const SEND_ANOTHER = {
  title: '提示',
  text: '上次提交的内容其实已经保存，不能再修改。要把现在的内容作为新的一条提交吗？',
  ok: '再提交一条',
  cancel: '取消',
}

export interface RecordFormHow extends FormOptions {
  /**
   * Draft keys of the open record, where the record itself determines them. The current key comes first, then earlier
   * ones.
   */
  names?: () => string[]
  /** Called when a file of this record was added to the phone or deleted from it. */
  photographed?: () => void
}

/**
 * `places`: one store, or a function that returns the store for online or offline work. With a function the form
 * changes its store when the network comes or goes.
 */
export function useRecordForm(
  table: FormTable,
  places: FormStores,
  { names, photographed, ...how }: RecordFormHow = {},
) {
  const page = usePage()
  const isOnline = () => session.mode !== 'offline'
  const openedOnline = isOnline()
  let store = selectStore(places, openedOnline)
  const form: Form = createForm(table, store, how)
  const { record, state, opened } = form
  /** Whether the form can't be saved offline, because it has only one store. */
  const needsNetwork = computed(() => !isOnline() && typeof places !== 'function' && !form.locked())
  const words = reactive<SaveMessages>({})
  function takeWords() {
    for (const word in words) delete words[word as keyof SaveMessages]
    Object.assign(words, { busy: '保存中...' }, store.saveMessages?.(!!opened.value.isNew) ?? table.saving)
  }
  takeWords()
  /** Whether the record and its files are stored on the phone. Otherwise they go to the server. */
  const onPhone = () => !!opened.value.onPhone
  const files = filesOf(table, record)
  const typing = useDraft({ page, table, form, files, store: () => store, onPhone, names })
  let loading: Promise<unknown> = Promise.resolve()
  const load = () => (loading = typing.load(takeWords))

  // ---- the network comes or goes while the form is open
  let moving: Promise<unknown> = Promise.resolve()
  /** Continues in the store for online or offline work, with the input and the pending files. */
  function follow(online: boolean): Promise<void> {
    const moved = moving.then(async () => {
      const isOpen = state.value === 'ready'
      if (typeof places !== 'function') {
        // A record that could not be read may be available now.
        if (!isOpen) return online || store.startsWithCopy ? load() : undefined
        return void (online && (await readAnew()))
      }
      // A read-only record is never saved, so it needs no other store.
      if (isOpen && opened.value.readOnlyBecause) return
      const loaded = isOpen && !opened.value.isNew
      // A record of the phone is saved there, and uploaded with the others.
      if (loaded && (opened.value.staysOnPhone || (online && !openedOnline))) return takeWords()
      const next = selectStore(places, online)
      const isAvailable = !loaded || !next.copyToPhone || (await next.copyToPhone(opened.value))
      if (!isAvailable || !(await move(next))) page.toast(ONLINE_ONLY, { at: 'bottom' })
    })
    moving = moved.catch(() => undefined)
    return moved
  }
  async function move(next: FormStore): Promise<boolean> {
    await typing.restored()
    const waiting = files.waitingOnline()
    const isOpen = state.value === 'ready'
    if (!isOpen) form.setStore(next)
    else if (!(await form.moveTo(next))) return false
    store = next
    takeWords()
    if (isOpen) await typing.follow(waiting)
    else await load()
    return true
  }
  /**
   * For a new record that began offline with a copy of the phone's data: reads that data from the server. `false`: no
   * response.
   */
  async function readAnew(): Promise<boolean> {
    if (!form.isCopy()) return true
    await Promise.all(pendingWork)
    return move(store)
  }

  // ---- saving
  let saving: Promise<Outcome> | undefined
  /** Work that a save has to wait for, such as photos that are being made smaller. */
  const pendingWork = new Set<Promise<unknown>>()
  const hasTyped = () => Object.keys(form.changed()).length > 0
  /** Whether the last save got no response, or was impossible offline. */
  let noResponse = false
  /** Whether the input is discarded when the user leaves, even after an unconfirmed save. */
  const discardsInput = table.drafts === 'returned'
  /** Whether an unconfirmed save stays as a draft when the user leaves. On a full phone it can't. */
  const staysDrafted = () =>
    !discardsInput && typing.isKeeping() && !typing.isStorageFull() && (noResponse || form.unanswered())
  /** Whether leaving the form would lose input. */
  const unsaved = () =>
    typing.isKeeping() &&
    !staysDrafted() &&
    (typing.isOverSaved() ??
      (hasTyped() || ((!onPhone() || !!opened.value.isNew) && (files.waiting() > 0 || pendingWork.size > 0))))
  /** Whether leaving the form would lose photos. */
  const losesPhotos = () => pendingWork.size > 0 || typing.hasPhotos() || files.hasPhotos(form.changed())

  let wasSaved = false
  /** Whether the form was saved and nothing has changed since. */
  const isSaved = () => wasSaved && !hasTyped() && (onPhone() || !files.waiting())

  /** Asks whether a record that was started on an earlier day is of today. `undefined`: the user has not answered. */
  async function isOfToday(startedAt: string): Promise<boolean | undefined> {
    const day = draftTimeText(startedAt).split(' ')[0]
    const answer = await page.sheet(['今天的', `${day}的`], `这条记录是${day}开始填写的，是哪天的记录？`)
    return answer === undefined ? undefined : answer === 0
  }
  async function run(wrap?: (own: SaveMethod) => SaveMethod): Promise<Outcome> {
    // Wait for the record key: a host page may set it just before it saves.
    await nextTick()
    await typing.restored()
    await moving
    if (needsNetwork.value) return stopped(NEEDS_NETWORK_MESSAGE)
    if (!(await readAnew())) return notSent
    if ((await Promise.all(pendingWork)).some((result) => !result)) return stopped('上传失败！')
    // Take the current store: the network may have gone since the tap.
    const way = wrap?.(store) ?? store
    const outcome = await form.save({
      way: store.photoTarget ? files.without(way) : way,
      keep: typing.now,
      another: async () => (await page.dialog(SEND_ANOTHER)) === 'ok',
      isOfToday,
      files: files.names,
      parted: (key, names) => files.part(store.photoTarget, key, names),
    })
    const keys = outcome.ok ? outcome.keys : outcome.earlierKeys
    if (keys) {
      await files.sendPhotos(store.photoTarget, keys)
      store.onSaved?.()
      wasSaved = true
      // Note the files with their record before their draft is deleted.
      files.bind(keys, { ...record, ...(outcome.ok && outcome.record) })
      // Keep the input of a form that hands its record to the next page: the user may come back to correct it.
      if (!discardsInput) void typing.end()
    }
    return outcome
  }
  /** The last request was refused if the session has expired. Earlier ones may have arrived. */
  async function checkSession(outcome: Outcome): Promise<Outcome> {
    if (outcome.ok || !outcome.noResponse || !isSessionExpired()) return outcome
    if (outcome.noResponse === 'sent') form.noteRefusal()
    await typing.now()
    return { ...outcome, noResponse: form.unanswered() ? 'sent' : 'unsent' }
  }
  /** `way` wraps the form's own store, for a page that saves several records together. */
  async function Savedata(way?: (own: SaveMethod) => SaveMethod): Promise<Outcome> {
    if (saving) {
      if (words.again) page.toast(words.again)
      return refused()
    }
    if (state.value !== 'ready') return refused()
    const release = words.busy ? page.loading(words.busy) : () => {}
    try {
      const outcome = await (saving = typing.during(run(way).then(checkSession)))
      noResponse = !outcome.ok && (!!outcome.noResponse || needsNetwork.value)
      return outcome
    } finally {
      saving = undefined
      release()
    }
  }

  /** The name of the record in messages. */
  const called = () => recordName(table, record) || '刚才填写的内容'

  const { mediaKey, choosing, keepDraft, isKeeping, restored, addToDraftOf, takeDraftsFor } = typing
  const { moveInputTo, discard, discardDraftsOf, end, markSavedOffline, resumeDraft, isStorageFull } = typing
  const recordForm = {
    ...form,
    ...{ mediaKey, choosing, keepDraft, isKeeping, restored, addToDraftOf, takeDraftsFor },
    ...{ moveInputTo, discard, discardDraftsOf, end, markSavedOffline, resumeDraft, isStorageFull },
    called,
    words,
    needsNetwork,
    onPhone,
    load,
    /** Resolves when the record is open and its drafts are restored. */
    loaded: () => loading,
    openNext: () => typing.openNext(takeWords),
    follow,
    readAnew,
    /** Whether the form can be saved on the phone when the network goes. */
    canGoOffline: typeof places === 'function',
    /** Whether the form is saved on the phone, after a change of store that is under way. */
    isOnPhoneAfterMove: () => moving.then(onPhone),
    /** 'many' or 'one' if a saved record can't be changed any more: whether further records are possible. */
    appendOnly: () => store.appendOnly,
    Savedata,
    unsaved,
    losesPhotos,
    staysDrafted,
    isSaved,
    /** The save that is under way. */
    saving: () => saving,
    /**
     * Makes a save wait for work that adds something to the record. If it resolves to `undefined`, the save is stopped.
     */
    addPendingWork(work: Promise<unknown>) {
      pendingWork.add(work)
      void work.finally(() => pendingWork.delete(work))
    },
    waitForPendingWork: () => Promise.all(pendingWork),
    filesChanged(...photos: Parameters<typeof typing.filesChanged>) {
      const noted = typing.filesChanged(...photos)
      if (onPhone()) photographed?.()
      return noted
    },
    /** Registers a list of files. The component that shows the list calls this. */
    registerFiles: (of: string, list: RecordFiles) => void files.lists.set(of, list),
  }
  provide(FORM, recordForm)
  provide(INPUT_WARNINGS, form.doubts)
  return recordForm
}
export type RecordForm = ReturnType<typeof useRecordForm>
